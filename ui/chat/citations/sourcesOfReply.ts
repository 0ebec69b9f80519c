import type { StreamingMessageUpdate } from '#ui/models/call/reply/streamingMessageUpdate.ts'
import type { CitationSource } from '../render/markdownOptions.ts'
import type { ReplyContext } from '../request/requestContext.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import { citesWithoutNumbers } from '#ui/models/adapters/citations.ts'
import { takenSources } from './takenSources.ts'

/** Vendors whose own web search puts no numbers into the text. */
const WITHOUT_NUMBERS = ['anthropic', 'azure', 'googleGenerative', 'openai']

type ModelSources = Partial<Pick<StreamingMessageUpdate<Partial<ReplyContext>>, 'sources' | 'providerMetadata' | 'extras'>>

interface ReplySources {
  text: string
  /** What the program has found for the reply. An empty list means that it has searched. */
  found?: readonly CitationSource[]
  /** What the reply had before it went on. */
  earlier: readonly CitationSource[]
  /** The messages before the reply. */
  above: readonly Pick<MessageNode, 'content' | 'extras'>[]
}

/** What the numbers in a reply mean. Where the program has searched, too, "[1]" is a source of the program unless the vendor numbers its own. */
export function sourcesOfReply({ sources = [], providerMetadata, extras }: ModelSources, { text, found, earlier, above }: ReplySources): CitationSource[] {
  const isBesideText = citesWithoutNumbers({ providerMetadata })
  const isUnnumbered = isBesideText || WITHOUT_NUMBERS.includes(extras?.splitLanguageModelInfoMetadata?.descriptiveProviderId ?? '')
  const named: readonly CitationSource[] = found && isUnnumbered
    ? []
    : sources.filter(({ url }) => !isBesideText || !earlier.some(source => source.url === url))
  const own = named.length > 0
    ? [...earlier.filter(({ id, url }) => !named.some(source => source.id === id || (url && source.url === url))), ...named]
    : found ?? earlier
  return [...own, ...takenSources(text, own, above)]
}
