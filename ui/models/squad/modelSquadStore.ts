/*
 * Stores which model does which background task, as one list under a single setting, and finds the
 * model for a task. Writers go through a read that reports failure, while lookups take a failed
 * read for an empty list. A lookup with validation also asks the registry whether the assigned
 * model and its provider are there, and gives the provider a chance to get ready before it calls
 * the assignment invalid.
 */
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { defineStore } from 'pinia'
import { Result } from '#ui/core/result.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { fetchSettingList } from '#ui/data/settings/settingRows.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { useLanguageModelsRegistryStore } from '../registry/languageModelsRegistryStore.ts'

/** Work in the background that can have a model of its own. Labels: "modelSquad.tasks.<task>". */
export const MODEL_SQUAD_TASKS = [
  'autoTitleGeneration',
  'skillsStudio',
  'promptsStudio',
  'personaStudio',
  'attachmentsImageMetadataProcessing',
  'attachmentsDocumentMetadataProcessing',
  'realTimeDataPromptSynthesis',
  'contextShieldSummaryGeneration',
  'forgeContentGeneration',
  'piiScrubbing',
  'userPersonaMemoryExtraction',
  'iconFinder',
] as const

/**
 * A union of the names in the list above, so a new task is added there and the type follows.
 */
export type ModelSquadTask = typeof MODEL_SQUAD_TASKS[number]
declare module '#ui/core/room.ts' {
  interface Room {
    /** Background work of the room that can have a model of its own. */
    squadTasks?: ModelSquadTask[]
  }
}

export interface ModelSquadAssignment { task: ModelSquadTask, modelInfo: ModelInfo }

/** Which model does which of the background tasks. */
export const useModelSquadStore = defineStore('modelSquadStore', () => {
  const settings = useSettingsStore()
  const registry = useLanguageModelsRegistryStore()

  const saveModelSquadAssignments = (assignments: ModelSquadAssignment[]) => settings.setSettingAsJson(SETTINGS_KEYS.MODEL_SQUAD_ASSIGNMENTS, assignments)

  /** For callers that write the list back: assignments that could not be read must not be replaced. */
  const readModelSquadAssignments = () => fetchSettingList<ModelSquadAssignment>(SETTINGS_KEYS.MODEL_SQUAD_ASSIGNMENTS)

  // For reading only: after a failure the empty list looks the same as one without assignments.
  const fetchModelSquadAssignments = async (): Promise<ModelSquadAssignment[]> => (await readModelSquadAssignments()).unwrap(undefined, () => [])

  // Reads the whole list, changes one entry and writes it all back. A failed read is returned as
  // it is, before anything is written.
  async function saveModelSquadAssignment(assignment: ModelSquadAssignment): Promise<Result<unknown>> {
    const stored = await readModelSquadAssignments()
    if (stored.isErr)
      return stored
    // A task that is already there is replaced in its place, so the order stays; a new one goes to
    // the end. With tasks A and B stored, saving A again gives A, B and not B, A.
    const isAssigned = stored.value.some(({ task }) => task === assignment.task)
    return saveModelSquadAssignments(
      isAssigned ? stored.value.map(other => other.task === assignment.task ? assignment : other) : [...stored.value, assignment],
    )
  }

  const findModelSquadAssignmentByTask = async (task: ModelSquadTask) => (await fetchModelSquadAssignments()).find(assignment => assignment.task === task)

  // The default lets callers pass undefined for a task without an assignment, which then counts as
  // not valid.
  function isModelAndProviderValid({ id, providerId }: Partial<ModelInfo> = {}): boolean {
    if (!id || !providerId)
      return false
    const { model, provider } = registry.findModelAndProvider({ modelId: id, providerId })
    return Boolean(model && provider)
  }

  /** Tells a task whose model is gone from a task that has none. */
  async function findModelSquadAssignmentWithValidation(task: ModelSquadTask): Promise<{ assignment?: ModelSquadAssignment, hadInvalidAssignment: boolean }> {
    const assignment = await findModelSquadAssignmentByTask(task)
    // The model's provider may still be loading, as after a start.
    if (assignment?.modelInfo && !isModelAndProviderValid(assignment.modelInfo))
      await registry.ensureInferenceProvidersReady(assignment.modelInfo.providerId)
    // Checked again whether or not there was a wait, because the registry may know the model by
    // now.
    const isValid = isModelAndProviderValid(assignment?.modelInfo)
    // There are three outcomes: a valid assignment with false, none with false when nothing was
    // assigned, and none with true when the assigned model cannot be found.
    return { assignment: isValid ? assignment : undefined, hadInvalidAssignment: Boolean(assignment?.modelInfo) && !isValid }
  }

  const findValidModelSquadAssignmentByTask = async (task: ModelSquadTask) => (await findModelSquadAssignmentWithValidation(task)).assignment

  // Turns a missing or invalid assignment into an error result, so the caller has to handle it and
  // cannot go on without a model unnoticed.
  async function findPIIScrubbingModel(): Promise<Result<ModelInfo>> {
    const assignment = await findValidModelSquadAssignmentByTask('piiScrubbing')
    return assignment
      ? Result.ok(assignment.modelInfo)
      : Result.err(new Error('PII scrubbing model is not assigned in ModelSquad. Please assign a model for PII scrubbing in ModelSquad settings.'))
  }

  return {
    saveModelSquadAssignments,
    saveModelSquadAssignment,
    readModelSquadAssignments,
    fetchModelSquadAssignments,
    findModelSquadAssignmentByTask,
    isModelAndProviderValid,
    findValidModelSquadAssignmentByTask,
    findModelSquadAssignmentWithValidation,
    findPIIScrubbingModel,
  }
})
