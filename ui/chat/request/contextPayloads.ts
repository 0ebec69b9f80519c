import type { KnowledgeStackQuerySettings } from '#ui/data/schema/knowledgeRecords.ts'
import type { RTDSource } from '#ui/data/schema/selections.ts'
import { logDebug, logError } from '#ui/core/log/log.ts'
import { chunksForOthers } from '#ui/data/conversations/chunksForOthers.ts'
import { findConversationTextMessageKnowledgeStackChunksById } from '#ui/data/conversations/messageSideRows.ts'
import { buildKnowledgeStackContextPrompt, buildRTDContextPrompt, buildRTDErrorPrompt } from '#ui/models/prompts/promptBuilders.ts'
import { storedSearches } from '../split/storedSearches.ts'

interface SearchReply {
  isAnswered?: boolean
  /** By which number the messages cite a source, by the source's id. */
  numbers?: ReadonlyMap<string | undefined, number>
}

/** What a page says, and which page says so. */
function quoteSource({ snippet, title, url }: RTDSource): string {
  return `${snippet?.trim() ? snippet : title ?? ''}\n(from: ${[title, url].filter(Boolean).join(', ')})`
}

/** What a web search brought for a turn, as text for the model. Why one failed is told once, in the reply to its prompt. */
export async function makeRTDSourcesPayload(
  rtdId: string | null | undefined,
  { isAnswered = false, numbers = new Map() }: SearchReply = {},
): Promise<string | undefined> {
  if (!rtdId)
    return undefined
  const found = await storedSearches.getRTDById(rtdId)
  if (found.isErr) {
    logError(`makeRTDSourcesPayload: Failed to get RTD sources: ${found.error}`)
    return undefined
  }
  const run = found.value
  if (!run)
    return undefined
  const { status, responseError, searchedAt } = run.extras ?? {}
  if (status === 'error' && responseError) {
    if (isAnswered)
      return undefined
    logDebug('makeRTDSourcesPayload: summarizing rtd error')
    const provider = run.provider ?? ''
    return buildRTDErrorPrompt(provider.charAt(0).toUpperCase() + provider.slice(1), String(responseError))
  }
  if (!run.sources?.length)
    return isAnswered ? undefined : `A search of the web for "${run.synthesizedQuery}" found nothing. Say so where it matters.`
  const sources = run.sources.filter(({ isSelected }) => isSelected !== false)
  if (sources.length === 0)
    return undefined
  let last = Math.max(0, ...numbers.values())
  const texts = sources.map(source => `## SOURCE ${numbers.get(source.id) ?? ++last}:\n${quoteSource(source)}`)
  // Without the date, "tomorrow" has no day.
  return buildRTDContextPrompt([...texts, ...searchedAt ? [`The web was searched on ${String(searchedAt)}.`] : []].join('\n\n'))
}

/** Facts of a document that tell a model nothing. */
const LEFT_OUT = new Set(['fileType', 'mimeType', 'fileSize', 'storagePath', 'opfsPath', 'sourceFolder', 'tokenBudget', 'chatSplitsOrderHash'])

interface StoredChunk {
  knowledgeStackId?: string
  knowledgeStackName?: string
  stackName?: string
  chunkText?: string
  text?: string
  similarity?: number
  metadata?: { itemId?: string }
}

function chunkLines({ knowledgeStackName, stackName, chunkText, text, similarity, metadata }: StoredChunk): string {
  const attributes = [
    ` source="${(knowledgeStackName ?? stackName ?? '').replaceAll('"', '&quot;')}"`,
    similarity ? ` similarity_score="${similarity.toFixed(4)}"` : '',
    metadata ? ` metadata="${JSON.stringify(metadata, (name, fact: unknown) => LEFT_OUT.has(name) ? undefined : fact).replaceAll('"', '&quot;')}"` : '',
  ].join('')
  return `    <CHUNK${attributes}>\n${chunkText ?? text ?? ''}\n    </CHUNK>`
}

/**
 * What the knowledge stacks held for a turn, one block for each stack.
 * `mustBeScrubbed` tells whether to leave out what was found in stacks before personal data were to be taken out. `stackIds` leaves out other stacks.
 */
export async function makeKnowledgeStackChunksPayload(
  chunksId: string | null | undefined,
  { mustBeScrubbed, stackIds }: { mustBeScrubbed: (stackIds: string[]) => Promise<boolean>, stackIds?: string[] },
): Promise<string | undefined> {
  if (!chunksId)
    return undefined
  const found = await findConversationTextMessageKnowledgeStackChunksById(chunksId)
  if (found.isErr) {
    logError(`makeKnowledgeStackChunksPayload: Failed to get knowledge stack chunks: ${found.error}`)
    return undefined
  }
  if (!found.value)
    return undefined
  const chunks = (chunksForOthers(found.value) as StoredChunk[]).filter(({ knowledgeStackId = '' }) => stackIds?.includes(knowledgeStackId) ?? true)
  const settings = found.value.querySettings as KnowledgeStackQuerySettings | null
  if (chunks.length === 0 || (!settings?.enablePiiScrubbing && await mustBeScrubbed(found.value.knowledgeStackIds ?? [])))
    return undefined
  const blocks = [...Map.groupBy(chunks, ({ knowledgeStackId }) => knowledgeStackId ?? 'unknown').values()]
    .map(group => ['<KNOWLEDGE_STACK_CONTEXT>', '<CHUNKS>', ...group.map(chunkLines), '</CHUNKS>', '</KNOWLEDGE_STACK_CONTEXT>'].join('\n'))
  return buildKnowledgeStackContextPrompt(blocks.join('\n\n'), settings?.promptPrefix)
}
