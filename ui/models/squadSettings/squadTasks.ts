/*
 * Turns the stored list of task and model pairs into the rows of a settings page, and back again.
 * Known tasks are split by whether a room has added them: those become rows, while stored entries
 * for the rest are set aside so that saving can write both groups together.
 */
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { ModelSquadAssignment, ModelSquadTask } from '../squad/modelSquadStore.ts'
import { additions } from '#ui/core/room.ts'
import { compareNames } from '#ui/core/texts/compareNames.ts'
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

/** The tasks that a room does, by name, with their models when they have one. */
export function buildSquadRows(assignments: ModelSquadAssignment[], nameOf: (task: ModelSquadTask) => string): SquadRow[] {
  // Stored order does not matter here. A task without an assignment still gets a row, and if a
  // task is stored twice the first entry counts.
  const done = additions('squadTasks')
  return MODEL_SQUAD_TASKS.filter(task => done.includes(task))
    .map(task => ({ task, name: nameOf(task), modelInfo: assignments.find(assignment => assignment.task === task)?.modelInfo }))
    .sort(compareNames)
}

/** What is stored for tasks that no room does yet, and stays for them. */
export function findDormantAssignments(assignments: ModelSquadAssignment[]): ModelSquadAssignment[] {
  // An entry whose task is missing from the known tasks is neither a row nor dormant, so the next
  // save drops it.
  return assignments.filter(({ task }) => MODEL_SQUAD_TASKS.includes(task) && !additions('squadTasks').includes(task))
}

/**
 * A row without a model yields no entry, so clearing a model removes its assignment from what is
 * stored.
 */
export const assignmentsOf = (rows: SquadRow[]): ModelSquadAssignment[] => rows.flatMap(({ task, modelInfo }) => modelInfo ? [{ task, modelInfo }] : [])
