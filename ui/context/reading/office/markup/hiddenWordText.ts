import { valueOf } from './wordLists.ts'

/** Whether properties hide a text, or show a text that its style hides. With "specVanish" Word only joins a heading and the next paragraph in one line. */
export function hides(properties = ''): boolean | undefined {
  const [tag] = /<w:vanish\b[^<>]*>/.exec(properties) ?? []
  return tag && !properties.includes('<w:specVanish') ? !/["'](?:0|false|off)["']/.test(tag) : undefined
}

/** Tells which styles of a Word file hide their text. */
export function readHidingStyles(styleSheet: string): (id?: string) => boolean {
  const styles = new Map(styleSheet.split(/(?=<w:style\s)/).slice(1).map(part => [valueOf(part, 'style', 'styleId'), part]))
  const find = (id?: string, depth = 0): boolean => {
    const style = id === undefined ? undefined : styles.get(id)
    return style !== undefined && depth < 20 && (hides(style) ?? find(valueOf(style, 'basedOn'), depth + 1))
  }
  return find
}

/** Where a text box begins or ends; where a paragraph begins, and its style; where a run begins, and its properties; and what a run shows. */
const PARTS = /<\/?w:txbxContent(?:\s[^<>]*)?(?<!\/)>|<w:p[\s>]|<w:pStyle\s[^<>]*>|(<w:r(?:\s[^<>]*)?>)(?:\s*<w:rPr>([\s\S]*?)<\/w:rPr>)?|<w:(?:t(?:\s[^<>]*)?>[^<]*<\/w:t|(?:tab|br|cr|sym|noBreakHyphen|footnoteReference|endnoteReference)(?:\s[^<>]*)?\/)>/g

function withoutHiddenRuns(markup: string, isHiding: (style?: string) => boolean): string {
  let inParagraph = false
  let isHidden = false
  /** What held where each text box began. */
  const around: [boolean, boolean][] = []
  return markup.replace(PARTS, (part: string, run?: string, properties = '') => {
    if (run) {
      isHidden = hides(properties) ?? isHiding(valueOf(properties, 'rStyle')) !== inParagraph
    }
    else if (part.startsWith('<w:txbxContent')) {
      around.push([inParagraph, isHidden])
    }
    else if (part.startsWith('</w:txbxContent')) {
      [inParagraph, isHidden] = around.pop() ?? [inParagraph, isHidden]
    }
    else if (part.startsWith('<w:p')) {
      isHidden = false
      inParagraph = isHiding(valueOf(part, 'pStyle'))
    }
    else if (isHidden) {
      return ''
    }
    return part
  })
}

/** Leaves out what the author of a Word file has hidden, such as notes that must not reach the other side. */
export function hideWordText(files: Record<string, string>): Record<string, string> {
  const [, styleSheet = ''] = Object.entries(files).find(([path]) => /^word\/styles\d*\.xml$/.test(path)) ?? []
  const isHiding = readHidingStyles(styleSheet)
  const hasHidden = Object.values(files).some(markup => markup.includes('<w:vanish'))
  return hasHidden ? Object.fromEntries(Object.entries(files).map(([path, markup]) => [path, withoutHiddenRuns(markup, isHiding)])) : files
}
