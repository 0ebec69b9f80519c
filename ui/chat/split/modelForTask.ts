import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { ModelSquadTask } from '#ui/models/squad/modelSquadStore.ts'
import { logInfo } from '#ui/core/log/log.ts'
import { useModelSquadStore } from '#ui/models/squad/modelSquadStore.ts'
import { useLanguageModelInfoStore } from './languageModelInfoStore.ts'

/** The model that the user assigned to a task, else the split's own. */
export async function modelForTask(splitId: string, task?: ModelSquadTask): Promise<ModelInfo | null> {
  const assigned = task ? (await useModelSquadStore().findValidModelSquadAssignmentByTask(task))?.modelInfo : undefined
  if (assigned)
    logInfo('Using model %o for task %s', assigned.id, task)
  return assigned ?? useLanguageModelInfoStore(splitId).languageModelInfo.modelInfo
}
