import type { CitationSource } from '../render/markdownOptions.ts'
import { inPlainDigits } from '#shared/oneSpelling.ts'
import { toSafeLinkHref } from '#ui/core/texts/webAddresses.ts'

const ITEM = String.raw`\s*(?:[Ss]ources?\s*)?\p{Nd}+`
/** "[1, Source 2]", also with the commas and digits of other scripts. */
export const CITATION = new RegExp(String.raw`\[(${ITEM}(?:\s*[,،，、]${ITEM})*)\s*\]`, 'gu')
const CODE = /^ {0,3}```.*\n[\s\S]*?^ {0,3}```|`[^`\n]*`/gm
/** Code, or a line such as "[1]: https://…". */
const CODE_OR_TARGET = new RegExp(String.raw`${CODE.source}|^ {0,3}\[(\d+)\]: .*\n?`, 'gm')

export const withoutCode = (markdown: string): string => markdown.replace(CODE, '')

/** By which number a text cites a source. Without a number of its own, the place in the list counts. */
export const numberOf = ({ number }: CitationSource, index: number): number => number ?? index + 1

export function sourceOf(sources: readonly CitationSource[], number: number): CitationSource | undefined {
  return sources.find((source, index) => numberOf(source, index) === number)
}

export function sourcesIn({ extras }: { extras?: { sources?: unknown } | null }): readonly CitationSource[] {
  return extras?.sources as CitationSource[] | null | undefined ?? []
}

/** The numbers of all sources that the messages can cite, by the ids of the sources. */
export function numbersById(messages: readonly Parameters<typeof sourcesIn>[0][]): Map<string | undefined, number> {
  return new Map(messages.flatMap(message => sourcesIn(message).map((source, index) => [source.id, numberOf(source, index)] as const)))
}

export function citedNumbers(markdown: string): Set<number> {
  return new Set(withoutCode(markdown).matchAll(CITATION).flatMap(([, items]) => inPlainDigits(items!).match(/\d+/g)!.map(Number)))
}

/** The address of a source as markdown takes it for the target of a link. */
function targetOf({ url }: CitationSource = {}): string | undefined {
  return toSafeLinkHref(url)?.replace(/[()<> ]/g, sign => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`)
}

/** A line of the list below a text. */
export interface CitedSource { number: number, label: string, target: string }

/** The sources that a text cites and that have an address, by their numbers. */
export function citedSources(markdown: string, sources: readonly CitationSource[]): CitedSource[] {
  return [...citedNumbers(markdown)].sort((a, b) => a - b).flatMap((number) => {
    const source = sourceOf(sources, number)
    const target = targetOf(source)
    return target ? [{ number, label: (source!.title || source!.siteName || source!.url)!.replace(/\s+/g, ' '), target }] : []
  })
}

/** Brackets that may stand in a link's text as they are. */
const PAIRED_BRACKETS = /^(?:[^[\]]|\[[^[\]]*\](?![([]))*$/

/** Other brackets are written as characters: behind a backslash they are formulas for many programs. */
function escapeLabel(label: string): string {
  const escaped = label.replaceAll('\\', String.raw`\\`)
  return PAIRED_BRACKETS.test(label) ? escaped : escaped.replaceAll('[', '&#91;').replaceAll(']', '&#93;')
}

/** Adds a list of the cited sources to a text that leaves the program. */
export function withCitedSources(markdown: string, sources: readonly CitationSource[]): string {
  if (sources.length === 0)
    return markdown
  const text = markdown.replace(CODE_OR_TARGET, (all, number?: string) => sourceOf(sources, Number(number)) ? '' : all)
  // With a sign of the text's last list, the sources would go on with it.
  const taken = new Set(text.match(/^[ \t]*[-*+] /gm)?.map(begin => begin.trim()))
  const sign = ['-', '*', '+'].find(sign => !taken.has(sign)) ?? '-'
  const links = citedSources(text, sources).map(({ number, label, target }) => `${sign} [${number}] [${escapeLabel(label)}](${target})`)
  return links.length > 0 ? `${text.trimEnd()}\n\n${links.join('\n')}` : markdown
}

/** A model may end with "[1]: https://…", and makes the address up if it got only the text of the source: that of the source takes its place. */
export function withSourceAddresses(markdown: string, sources: readonly CitationSource[]): string {
  return markdown.replace(CODE_OR_TARGET, (all, number?: string) => {
    const target = targetOf(sourceOf(sources, Number(number)))
    return target ? all.replace(/: .*/, () => `: <${target}>`) : all
  })
}
