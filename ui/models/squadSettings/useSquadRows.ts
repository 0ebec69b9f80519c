/*
 * Holds the editable rows and keeps the store in step with them. Loading must succeed first; after
 * that each real change triggers a save, and a single loop compares a JSON snapshot of the current
 * state with the last one saved until they match.
 */
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { ModelSquadAssignment } from '../squad/modelSquadStore.ts'
import type { SquadRow } from './squadTasks.ts'
import { onScopeDispose, ref } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellError } from '#ui/core/notices/toast.ts'
import { useModelSquadStore } from '../squad/modelSquadStore.ts'
import { assignmentsOf, buildSquadRows, findDormantAssignments } from './squadTasks.ts'

/** The assignments of all tasks; every change is saved at once, one save after the other. */
export function useSquadRows() {
  const store = useModelSquadStore()
  const rows = ref<SquadRow[]>([])
  /** Nothing is saved while this is true. */
  const isLoading = ref(true)
  const hasFailed = ref(false)
  const isSaving = ref(false)
  let lastSaved = '[]'
  let dormant: ModelSquadAssignment[] = []

  // Dormant entries are included because a save writes the whole list, and leaving them out would
  // erase them.
  const current = () => JSON.stringify([...assignmentsOf(rows.value), ...dormant])

  async function load(): Promise<void> {
    const stored = await store.readModelSquadAssignments()
    hasFailed.value = stored.isErr
    if (stored.isErr)
      return
    dormant = findDormantAssignments(stored.value)
    rows.value = buildSquadRows(stored.value, task => t(`modelSquad.tasks.${task}`))
    // Taken from the rebuilt rows and not from the stored list, so entries dropped while loading
    // do not count as a change.
    lastSaved = current()
    isLoading.value = false
  }

  async function save(): Promise<void> {
    if (isLoading.value || isSaving.value)
      return
    isSaving.value = true
    // Changes made during a save are saved next.
    while (current() !== lastSaved) {
      const text = current()
      const assignments = JSON.parse(text) as ReturnType<typeof assignmentsOf>
      const saved = await store.saveModelSquadAssignments(assignments)
      if (saved.isErr) {
        tellError(t('modelSquad.saveFailed', {}, assignments.length === 1 ? 1 : 2))
        break
      }
      // Records the snapshot that was sent, not the present state, so an edit made during the
      // await still differs and causes another round. After a failure it keeps its old value,
      // which is what makes a later retry possible.
      lastSaved = text
    }
    isSaving.value = false
  }

  function assign(row: SquadRow, modelInfo: ModelInfo | null): void {
    // A row without a model may hold null or undefined; both count as null here, so clearing an
    // empty row saves nothing.
    if (JSON.stringify(modelInfo) === JSON.stringify(row.modelInfo ?? null))
      return
    row.modelInfo = modelInfo
    void save()
  }

  // Tries once more to save what failed before.
  onScopeDispose(() => void save())

  return { rows, isLoading, hasFailed, isSaving, load, assign }
}
