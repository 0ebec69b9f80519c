import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { ModelSquadAssignment, ModelSquadTask } from '../squad/modelSquadStore.ts'
import { MODEL_SQUAD_TASKS } from '../squad/modelSquadStore.ts'

export const SQUAD_TASK_ICONS: Record<ModelSquadTask, string> = {
  autoTitleGeneration: 'tabler:text-recognition',
  skillsStudio: 'tabler:components',
  promptsStudio: 'tabler:message-chatbot',
  personaStudio: 'tabler:user-scan',
  attachmentsImageMetadataProcessing: 'tabler:photo-scan',
  attachmentsDocumentMetadataProcessing: 'tabler:file-text',
  realTimeDataPromptSynthesis: 'tabler:world-search',
  contextShieldSummaryGeneration: 'tabler:shield-check',
  forgeContentGeneration: 'tabler:wand',
  piiScrubbing: 'tabler:shield-lock',
  userPersonaMemoryExtraction: 'tabler:brain',
  iconFinder: 'tabler:icons',
}

export interface SquadRow { task: ModelSquadTask, name: string, modelInfo?: ModelInfo | null }

/** Every task by name, with its model when it has one. */
export function buildSquadRows(assignments: ModelSquadAssignment[], nameOf: (task: ModelSquadTask) => string): SquadRow[] {
  return MODEL_SQUAD_TASKS
    .map(task => ({ task, name: nameOf(task), modelInfo: assignments.find(assignment => assignment.task === task)?.modelInfo }))
    .sort((one, other) => one.name.localeCompare(other.name, undefined, { numeric: true, sensitivity: 'base' }))
}

export const assignmentsOf = (rows: SquadRow[]): ModelSquadAssignment[] => rows.flatMap(({ task, modelInfo }) => modelInfo ? [{ task, modelInfo }] : [])
