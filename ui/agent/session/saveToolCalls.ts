import type { toToolCallRow } from './storedTurn.ts'
import { Result } from '#ui/core/result.ts'
import { putConversationTextMessageToolCalls } from '#ui/data/conversations/messageSideRows.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'

/** Writes down what an agent did, unless the user wants nothing of it kept. */
export async function saveToolCalls(rows: ReturnType<typeof toToolCallRow>[]): Promise<Result<unknown>> {
  return useSettingsStore().persistToolCalls ? putConversationTextMessageToolCalls(rows) : Result.ok(undefined)
}
