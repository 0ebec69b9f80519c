import type { InputRule, Mark, PasteRule } from '@tiptap/core'
import { FIELD_NAME } from '#ui/chat/render/standIns.ts'

type Found = Pick<Parameters<PasteRule['handler']>[0], 'state' | 'range' | 'match'>

/** A field of a newsletter, with the blank before it that the rules also find. */
const FIELD = new RegExp(String.raw`^\s*\*\|${FIELD_NAME}\|\*$`)

/** Sums such as "2 * 3 * 4", names such as "_id and user_id", fields of newsletters, and code hold signs that mark nothing. */
function areSignsText({ state: { doc, schema }, range, match }: Found): boolean {
  const [whole] = match
  const text = match.at(-1)!
  // A phrase with code in it may be marked.
  const start = range.from + whole.search(/\S/)
  return text !== text.trim()
    || FIELD.test(whole)
    || (whole.endsWith('_') && /^[\p{L}\p{N}]/u.test(match.input!.slice(match.index! + whole.length)))
    || doc.rangeHasMark(start, start + 1, schema.marks.code!)
}

/** Keeps the rules of the editor from marking a text whose signs belong to it. */
function skipTextSigns<Rule extends InputRule | PasteRule>(rules: Rule[] = []): Rule[] {
  for (const rule of rules) {
    const mark = rule.handler as (found: Found) => void | null
    rule.handler = (found: Found) => {
      if (areSignsText(found))
        return
      const answer = mark(found)
      // Where the marked text ends in code, what is typed next is no code.
      found.state.tr.removeStoredMark(found.state.schema.marks.code!)
      return answer
    }
  }
  return rules
}

/** Bold, italic or struck text is also made of markdown, typed or pasted, but only where its signs mean it. */
export function withTypedSigns(mark: Mark): Mark {
  return mark.extend({
    addInputRules() {
      return skipTextSigns(this.parent?.())
    },
    addPasteRules() {
      return skipTextSigns(this.parent?.())
    },
  })
}
