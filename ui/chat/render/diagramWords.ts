import { quote, quoteLabels } from './quoteLabels.ts'

/** Icons, whose pictures the page does not have. Where an icon stands alone, its name is left. */
const ICONS = /^[ \t]*::icon\(.*|\bfa[a-z]?:fa-(?:[\w-]+[ \t]+(?=[^\s\])}"|]))?/gm

const MIND_MAP = /^[ \t]*mindmap[ \t]*$/m
/** "Costs (2 million)", of which only the part in brackets would be shown. */
const BRACKETED = /^([ \t]+)((?!%%|::|root\b)[^\s()[\]{}][^()[\]{}\n]*[ \t]\((?!\().*)$/gm

/** Prepares a diagram for its first drawing, so that no words are missing from it. */
export function keepWords(text: string): string {
  const words = text.replace(ICONS, '')
  return MIND_MAP.test(words) ? words.replace(BRACKETED, (_, indentation: string, line: string) => `${indentation}(${quote(line)})`) : words
}

/** The name of an axis, and behind it the names of its values, or their range as in "0 --> 100". */
const AXIS = /(?<=^[ \t]*[xy]-axis[ \t])(.*?)(\[.*|(?<![\d.])[-+]?[\d.]+[ \t]*-->.*|$)/gm

/** Without quotes, only unaccented letters are words of a chart. */
function quoteChart(text: string): string {
  const quoteValues = (values: string) => values.startsWith('[') ? values.replace(/"[^"]*"|[^\s,[\]][^,[\]]*/g, quote) : values
  return text
    .replace(/(?<=^[ \t]*title[ \t]).+/gm, quote)
    .replace(AXIS, (_, name: string, values: string) => `${quote(name)} ${quoteValues(values)}`)
}

/** Signs within words that would end a statement. In a chart, words need quotes. */
const MENDS: [opening: RegExp, mend: (text: string) => string][] = [
  [/^[ \t]*sequenceDiagram\b/m, text => text.replace(/&#?(\w+;)/g, '#$1').replace(/:.*/g, words => words.replace(/(?<!#\w+);/g, '#59;'))],
  [/^[ \t]*timeline\b/m, text => text.replace(/(?<=\d):(?=\d)/g, '#58;')],
  [/^[ \t]*xychart\b/m, quoteChart],
]

/** Writes a diagram that could not be drawn anew for a second try: signs within its words no longer belong to the diagram. */
export function markWords(text: string): string {
  const mend = MENDS.find(([opening]) => opening.test(text))?.[1] ?? quoteLabels
  return mend(text)
}
