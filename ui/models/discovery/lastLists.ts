/** What each server listed last, by the id of its record. */
const lists = new Map<string, { endpoint: string, models: unknown[] }>()
const silent = new Set<string>()

/** Whether a provider's server did not answer when it was last asked for its models. */
export const isSilent = (recordId: string): boolean => silent.has(recordId)

function noteAnswer(recordId: string, hasAnswered: boolean): void {
  if (hasAnswered)
    silent.delete(recordId)
  else
    silent.add(recordId)
}

/** The models of a server; while it does not answer, those that it had before. */
export async function listOrRemember<T>(
  { recordId, endpoint, list, stored }: { recordId: string, endpoint: string, list: () => Promise<T[]>, stored: () => T[] },
): Promise<T[]> {
  try {
    const models = await list()
    lists.set(recordId, { endpoint, models })
    noteAnswer(recordId, true)
    return models
  }
  catch {
    noteAnswer(recordId, false)
    const last = lists.get(recordId)
    return last?.endpoint === endpoint ? last.models as T[] : stored()
  }
}
