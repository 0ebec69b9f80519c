/*
 * Edits the sources of a stored web search: the row is read, its list is mapped and the whole list
 * is written back. Both edits share one queue, so each starts from what the one before has
 * written.
 */
import type { Result } from '#ui/core/result.ts'
import type { ConversationTextMessageRTDRow } from '#ui/data/schema/schema.ts'
import type { RTDSource } from '#ui/data/schema/selections.ts'
import { createOrder } from '#shared/createOrder.ts'
import { getConversationTextMessageRTD, updateConversationTextMessageRTD } from '#ui/data/conversations/realTimeDataRows.ts'

const inOrder = createOrder()

/** Changes run one after the other: each writes the whole list. */
function changeSources(runId: string, change: (sources: RTDSource[]) => RTDSource[]): Promise<Result<ConversationTextMessageRTDRow | null>> {
  return inOrder(async () => {
    const run = await getConversationTextMessageRTD(runId)
    return run.isOk && run.value ? updateConversationTextMessageRTD(runId, { sources: change(run.value.sources ?? []) }) : run
  })
}

/** Reads a stored web search and edits which of its sources count. */
export const storedSearches = {
  getRTDById: getConversationTextMessageRTD,
  // The entry stays as a stub with its id and url, so the list keeps its length and order.
  removeRTDSource: (runId: string, sourceId: string) => changeSources(runId, sources => sources.map(source =>
    source.id === sourceId ? { id: sourceId, url: source.url, title: '', isSelected: false, isRemoved: true } : source)),
  // A source without `isSelected` counts as selected: its first toggle gives false, the next true.
  toggleSourceSelection: (runId: string, sourceId: string) =>
    changeSources(runId, sources => sources.map(source => source.id === sourceId ? { ...source, isSelected: source.isSelected === false } : source)),
}
