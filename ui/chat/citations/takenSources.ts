import type { CitationSource } from '../render/markdownOptions.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { citedNumbers, sourceOf, sourcesIn, withoutCode } from './citedSources.ts'

/** Twenty letters and the citations behind them. */
const CITED_WORDS = /[\p{L}\p{N}]{20}((?:\[\d+\])+)/gu
const OWN_LIST = /^ *(?:- *)?\[\d+\]/m

/** Letters, digits and single citations: all else may change when a text is set in another way. */
const lettersOf = (markdown: string): string => withoutCode(markdown).match(/\[\d+\]|[\p{L}\p{N}]+/gu)?.join('') ?? ''

/**
 * The sources of citations that a reply has taken over from the messages above.
 * A number alone proves nothing, since models number lists of their own: the same words must stand before it as above.
 * But a reply that cites one of its own sources by the program's number keeps to these numbers, which mean the same in a whole branch.
 */
export function takenSources(
  reply: string,
  ownSources: readonly CitationSource[],
  above: readonly Pick<MessageNode, 'content' | 'extras'>[],
): CitationSource[] {
  // A reply that lists its sources itself may number them anew.
  if (OWN_LIST.test(withoutCode(reply)))
    return []
  const cited = citedNumbers(reply)
  const isCited = ({ number }: CitationSource) => number !== undefined && cited.has(number)
  const numbered = ownSources.some(isCited) ? above.flatMap(sourcesIn).filter(isCited).map(source => ({ number: source.number!, source })) : []
  const places = [...lettersOf(reply).matchAll(CITED_WORDS)]
  // Most messages of a long conversation cite nothing.
  const texts = places.length === 0 ? [] : above.map(({ content }) => getMessageContentText(content)).map(text => /\[\d+\]/.test(text) ? lettersOf(text) : '')
  const meanings = places.flatMap(([words, citations]) => {
    const origin = above[texts.findIndex(text => text.includes(words))]
    return origin ? citations!.match(/\d+/g)!.map(Number).map(number => ({ number, source: sourceOf(sourcesIn(origin), number) })) : []
  })
  const byNumber = Map.groupBy([...meanings, ...numbered].sort((a, b) => a.number - b.number), ({ number }) => number)
  return [...byNumber].flatMap(([number, found]) => {
    const source = found[0]!.source
    const isSure = source && !sourceOf(ownSources, number) && found.every(other => other.source?.id === source.id && other.source?.url === source.url)
    return isSure ? [{ ...source, number }] : []
  })
}
