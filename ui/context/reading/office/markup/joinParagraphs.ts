import { hides, readHidingStyles } from './hiddenWordText.ts'
import { valueOf } from './wordLists.ts'

/** The tag of a paragraph, and its properties. */
const HEAD = /^<w:p(?:\s[^<>]*)?(?<!\/)>(?:\s*<w:pPr(?:\s[^<>]*)?(?<!\/)>[\s\S]*?<\/w:pPr>)?/
/** How the end of a paragraph looks. */
const END = /<w:rPr>[\s\S]*?<\/w:rPr>/
const DELETED_END = /^<w:rPr>(?:\s|<\/?w:ins\b[^<>]*>)*<w:(?:del|moveFrom)\s/
const DELETED_TEXT = /<w:(del|moveFrom)\s[^<>]*(?<!\/)>[\s\S]*?<\/w:\1>/g
const SHOWN = /<(?:w:(?:t|tab|br|sym|drawing|pict|object|footnoteReference|endnoteReference)|m:oMath)\b/
/** Word keeps the large first letter of a chapter as a paragraph of its own. */
const INITIAL = /\sw:dropCap=["'](?:drop|margin)/
/** What may stand between two paragraphs without keeping them apart, such as the beginning of a bookmark. */
const BETWEEN = /^(?:\s|<w:(?:bookmark|comment|move|perm|proofErr)[^<>]*>)*$/

/** The package leaves out text that was deleted or moved away with tracked changes, but keeps the ends of such paragraphs. What is left of a paragraph without an end begins the next one. */
export function joinParagraphs(markup: string, styleSheet: string): string {
  if (!/<w:(?:del|moveFrom|vanish)\b/.test(markup + styleSheet) && !INITIAL.test(markup))
    return markup
  const isHiding = readHidingStyles(styleSheet)
  const parts = markup.split(/(?=<w:p[\s>])|(?<=<\/w:p>)/)
  let next = parts.length
  /** What is left for the next paragraph to begin with, the last text first. */
  const carried: string[] = []
  for (let index = next - 1; index >= 0; index--) {
    const part = parts[index]!
    const head = HEAD.exec(part)?.[0] ?? ''
    const [end = ''] = END.exec(head) ?? []
    const isDeleted = DELETED_END.test(end) || INITIAL.test(head)
    const isHidden = hides(end) ?? isHiding(valueOf(head, 'pStyle'))
    if ((isDeleted || isHidden) && part.endsWith('</w:p>')) {
      const text = part.slice(head.length, -'</w:p>'.length).replace(DELETED_TEXT, '')
      const endsSection = head.includes('<w:sectPr')
      if (isDeleted && !SHOWN.test(text) && text.includes('<w:commentReference')) {
        // A comment on a deleted clause is none on the next one, and no list counts its paragraph. What is carried belongs to the text behind.
        parts[index] = `${endsSection ? head : '<w:p>'}${text}</w:p>`
        continue
      }
      if (isDeleted && HEAD.test(parts[next] ?? '') && !endsSection) {
        carried.push(text)
        parts[index] = ''
      }
      else if (!SHOWN.test(text)) {
        // No list counts a hidden paragraph, or a deleted one before a table. The section may have a page header.
        parts[index] = endsSection ? `${head}</w:p>` : ''
      }
    }
    if (!BETWEEN.test(parts[index]!)) {
      if (carried.length > 0)
        parts[next] = parts[next]!.replace(HEAD, nextHead => nextHead + carried.splice(0).reverse().join(''))
      next = index
    }
  }
  return parts.join('')
}
