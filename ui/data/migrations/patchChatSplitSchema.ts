import type { StatementRunner } from '../database/workspaceDatabase.ts'
import { addColumn, readLiveSchema } from './liveSchema.ts'

/** Adds what a save of chat splits may miss in an old file. */
export async function patchChatSplitSchema(database: StatementRunner): Promise<void> {
  const columns = (await readLiveSchema(database)).get('conversationTextChatSplits')
  if (!columns)
    return
  for (const column of ['personaInfo', 'crewInfo', 'userPersonaInfo']) {
    if (!columns.has(column))
      await addColumn(database, 'conversationTextChatSplits', `${column} TEXT`, 'Failed to add conversation split schema column')
  }
}
