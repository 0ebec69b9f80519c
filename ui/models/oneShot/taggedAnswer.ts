/** Models that are asked to put their answer inside tags leave their remarks outside. */
export const USE_TAGS = 'Put your answer inside <output></output> tags.'

/** The first line moves together with the others: else a list would become another one. */
const unindent = (text: string) => text.replaceAll(`\n${/(?:^|\n)([ \t]*)\S/.exec(text)?.[1] ?? ''}`, '\n').trim()

/**
 * Nothing when the model has used no tags, or has only repeated the empty ones. The last may be cut off, or is just being written.
 * One blank behind the first tag is no indentation.
 */
function insideTags(text: string): string | undefined {
  const [, inside] = /<output>(?!\s*<\/output>)(?: (?=\S))?([\s\S]*)/i.exec(text) ?? []
  return inside === undefined ? undefined : unindent(inside.replace(/<\/?(?:output>(?![\s\S]*<\/output>)[\s\S]*|[a-z]*)$/i, ''))
}

const withoutEmptyTags = (text: string) => text.replace(/<output>\s*<\/output>|<\/?[a-z]*$/gi, '').trimEnd()

/** What a model has put inside the tags; all it said when it has used none. */
export const readTagged = (text: string): string => insideTags(text) ?? withoutEmptyTags(text)

/** Signs around the whole line; others are its own. */
const WRAPPED = /^(\*+|`+|["'])((?:(?!\1).)+)\1$|^[“„]([^“”]+)[“”]$|^«([^»]+)»$|^「([^」]+)」$/
/** Frames the answer, or leads to it. */
const BEFORE_ANSWER = /^```\w*$|[:：]\**$|^\p{P}*$/u
const SENTENCE = /[.。।۔]$/

/** An answer of one line, without the signs that models like to put around it. A sentence outside the tags is none: the model refuses, or goes on with the conversation. */
export function readTaggedLine(text: string): string {
  const inside = insideTags(text)
  const lines = (inside ?? withoutEmptyTags(text)).split(/\n|<\/output>/i).map(line => line.trim())
  let line = lines.find(line => !BEFORE_ANSWER.test(line)) ?? ''
  if (inside === undefined && SENTENCE.test(line))
    return ''
  for (let before; before !== line;) {
    before = line
    line = line.replace(WRAPPED, '$2$3$4$5').replace(/^(?:#+\s+|\**title:\**\s*)/i, '').trim()
  }
  return line
}
