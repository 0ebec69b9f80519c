import type { LiveContextResultRow, LiveContextRow } from '#ui/data/schema/schema.ts'
import { Result } from '#ui/core/result.ts'
import { findLiveContextResultsByIds } from '#ui/data/conversations/messageSideRows.ts'
import { findLiveContextsByIds } from '#ui/data/tools/liveContexts.ts'

export interface MessageResult { result: LiveContextResultRow, /** Missing if the live context was deleted. */ liveContext?: LiveContextRow }

/** What live contexts brought for a message, in the order of the ids. */
export function findMessageResults(ids: string[]): Promise<Result<MessageResult[]>> {
  return Result.from(async () => {
    const rows = (await findLiveContextResultsByIds(ids)).unwrap()
    const liveContexts = (await findLiveContextsByIds(rows.flatMap(({ liveContextId }) => liveContextId ?? []))).unwrap()
    return ids.flatMap(id => rows.find(row => row.id === id) ?? []).map(result => ({
      result,
      liveContext: liveContexts.find(({ id }) => id === result.liveContextId),
    }))
  })
}
