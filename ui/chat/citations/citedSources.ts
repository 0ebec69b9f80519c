import type { CitationSource } from '../render/markdownOptions.ts'
import { toSafeLinkHref } from '#ui/core/webAddresses.ts'

const ITEM = String.raw`\s*(?:[Ss]ource\s*)?\d+`
/** "[1, Source 2]" */
export const CITATION = new RegExp(String.raw`\[(${ITEM}(?:\s*,${ITEM})*)\s*\]`, 'g')
const CODE = /^ {0,3}```.*\n[\s\S]*?^ {0,3}```|`[^`\n]*`/gm
/** Code, or a line such as "[1]: https://…". */
const CODE_OR_TARGET = new RegExp(String.raw`${CODE.source}|^ {0,3}\[(\d+)\]: .*\n?`, 'gm')

/** Adds a list of the cited sources to a text that leaves the program. */
export function withCitedSources(markdown: string, sources: readonly CitationSource[]): string {
  if (sources.length === 0)
    return markdown
  const text = markdown.replace(CODE_OR_TARGET, (all, number?: string) => sources[Number(number) - 1] ? '' : all)
  const cited = new Set(text.replace(CODE, '').matchAll(CITATION).flatMap(([, items]) => items!.match(/\d+/g)!.map(Number)))
  const links = sources.flatMap(({ url, title, siteName }, index) => {
    const address = cited.has(index + 1) && toSafeLinkHref(url)?.replaceAll('(', '%28').replaceAll(')', '%29')
    const label = (title || siteName || url)?.replace(/\s+/g, ' ').replace(/[[\]\\]/g, String.raw`\$&`)
    return address ? [`- [${index + 1}] [${label}](${address})`] : []
  })
  return links.length > 0 ? `${text.trimEnd()}\n\n${links.join('\n')}` : markdown
}
