/*
 * Carries the tool choices of a project into a form and back into values for its row. Both ways
 * use the split choices under the same formId.
 */
import type { ConversationTextProjectRow } from '#ui/data/schema/schema.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'

export async function loadProjectTools(formId: string, project?: ConversationTextProjectRow): Promise<void> {
  const choices = useSplitChoices(formId)
  await choices.load('toolsetsInfo', project?.toolsetsInfo)
  await choices.load('liveContextsInfo', project?.liveContextsInfo)
}

export async function projectToolValues(formId: string): Promise<Pick<ConversationTextProjectRow, 'toolsetsInfo' | 'liveContextsInfo'>> {
  const { toolsetsInfo, liveContextsInfo } = useSplitChoices(formId).chosen
  // A choice without ids becomes null: { toolsetIds: [] } is stored as null, not as an empty list.
  return {
    toolsetsInfo: toolsetsInfo?.toolsetIds.length ? { ...toolsetsInfo } : null,
    liveContextsInfo: liveContextsInfo?.liveContextIds.length ? { ...liveContextsInfo } : null,
  }
}
