import type { CitationSource } from '#ui/chat/render/markdownOptions.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { RTDSource } from '#ui/data/schema/selections.ts'
import { citedNumbers, numbersById } from '#ui/chat/citations/citedSources.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'

/** As much as the card of a citation shows; the whole text is in the search's own record. */
const CITED_LENGTH = 600

/** Found sources as a reply keeps them. None gets a number that means another source in the branch, or that a message cites from elsewhere. */
export function numberSources(branch: readonly MessageNode[], sources: readonly RTDSource[]): (CitationSource & { number: number })[] {
  const known = numbersById(branch)
  const used = new Set([...known.values(), ...branch.flatMap(({ content }) => [...citedNumbers(getMessageContentText(content))])])
  let next = 1
  function nextNumber(): number {
    while (used.has(next))
      next++
    return next++
  }
  return sources.map(({ id, url, title, siteName, domain, snippet }) => ({
    id,
    number: known.get(id) ?? nextNumber(),
    url,
    title,
    // Most services name no site, and a whole title would tear the sentence apart that cites it.
    siteName: siteName || domain,
    snippet: snippet?.slice(0, CITED_LENGTH),
  }))
}
