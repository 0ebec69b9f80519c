/*
 * Keeps runs and comparisons in memory, by prompt, in step with the database. Every change goes to
 * the database first and reaches the two maps only if that succeeded. A prompt has to be loaded
 * through `loadTestRuns` before its earlier runs show up, and deleted prompts are dropped from
 * both maps.
 */
import type { Result } from '#ui/core/result.ts'
import type { PromptComparisonRow, PromptTestRunRow } from '#ui/data/schema/schema.ts'
import type { NewComparison, NewPromptTestRun, PromptTestRun } from './testRunRows.ts'
import { defineStore } from 'pinia'
import { onScopeDispose, shallowRef } from 'vue'
import { onDeleted } from '#ui/core/deletions.ts'
import { logError } from '#ui/core/log/log.ts'
import { createPromptTestRun, deletePromptTestRuns, fetchPromptComparisons, fetchPromptTestRuns, savePromptComparisons, updatePromptTestRun } from './testRunRows.ts'

/**
 * Read-only on purpose: the refs holding these maps are shallow, so a change inside a map would go
 * unnoticed by the views.
 */
type ByPrompt<T> = ReadonlyMap<string, readonly T[]>

/** The saved runs of the prompts that were opened, and how they were judged. */
export const usePromptTestRunStore = defineStore('promptTestRunStore', () => {
  const testRunsByPrompt = shallowRef<ByPrompt<PromptTestRun>>(new Map())
  const comparisonsByPrompt = shallowRef<ByPrompt<PromptComparisonRow>>(new Map())

  // Copies the map and assigns the copy, since only a new value triggers a shallowRef.
  const put = (promptId: string, runs: readonly PromptTestRun[]) => void (testRunsByPrompt.value = new Map(testRunsByPrompt.value).set(promptId, runs))
  const putComparisons = (promptId: string, rows: readonly PromptComparisonRow[]) =>
    void (comparisonsByPrompt.value = new Map(comparisonsByPrompt.value).set(promptId, rows))
  // A prompt that was never loaded gives an empty list, just like one without runs.
  const runsOf = (promptId: string): readonly PromptTestRun[] => testRunsByPrompt.value.get(promptId) ?? []
  const comparisonsOf = (promptId: string): readonly PromptComparisonRow[] => comparisonsByPrompt.value.get(promptId) ?? []

  // The handler is registered when the store is set up; what onDeleted returns is called when the
  // store's scope ends.
  onScopeDispose(onDeleted('prompt', (ids) => {
    testRunsByPrompt.value = new Map([...testRunsByPrompt.value].filter(([id]) => !ids.includes(id)))
    comparisonsByPrompt.value = new Map([...comparisonsByPrompt.value].filter(([id]) => !ids.includes(id)))
  }))

  async function loadTestRuns(promptId: string): Promise<Result<PromptTestRun[]>> {
    // The two results are handled separately. If the comparisons fail, that is only logged and the
    // runs are still shown; if the runs fail, the earlier list stays and the caller gets the
    // error.
    const [runs, comparisons] = await Promise.all([fetchPromptTestRuns(promptId), fetchPromptComparisons(promptId)])
    if (runs.isOk)
      put(promptId, runs.value)
    comparisons.unwrap(rows => putComparisons(promptId, rows), error => logError('Failed to load the comparisons of a prompt', error))
    return runs
  }

  return {
    runsOf,
    comparisonsOf,
    loadTestRuns,
    async saveTestRun(run: NewPromptTestRun): Promise<Result<PromptTestRunRow>> {
      // Loads the list anew instead of adding the row, because the inserted row comes without its
      // joined version. The caller gets the result of the saving, even if the loading fails.
      const saved = await createPromptTestRun(run)
      if (saved.isOk)
        await loadTestRuns(run.promptId)
      return saved
    },
    async updateNote({ id, promptId }: PromptTestRun, notes: string | null): Promise<Result<PromptTestRunRow>> {
      const updated = await updatePromptTestRun(id, { notes })
      // Patches the run in place, which keeps its version and its position; the row returned by
      // the update has no version.
      if (updated.isOk)
        put(promptId, runsOf(promptId).map(run => run.id === id ? { ...run, notes } : run))
      return updated
    },
    async removeTestRuns(promptId: string, ids: string[]): Promise<Result<{ id: string }[]>> {
      const deleted = await deletePromptTestRuns(ids)
      if (deleted.isOk) {
        put(promptId, runsOf(promptId).filter(({ id }) => !ids.includes(id)))
        // A comparison goes as soon as either of its runs is gone, to match what the database
        // deletes along with the runs.
        putComparisons(promptId, comparisonsOf(promptId).filter(({ firstRunId, secondRunId }) => !ids.includes(firstRunId) && !ids.includes(secondRunId)))
      }
      return deleted
    },
    async saveComparisons(promptId: string, rows: NewComparison[]): Promise<Result<PromptComparisonRow[]>> {
      // The rows that come back are appended, not the ones passed in, so that the list holds
      // complete database rows.
      const saved = await savePromptComparisons(rows)
      if (saved.isOk)
        putComparisons(promptId, [...comparisonsOf(promptId), ...saved.value])
      return saved
    },
  }
})
