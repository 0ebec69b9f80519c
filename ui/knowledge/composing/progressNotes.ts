import type { WorkspaceDatabase } from '#ui/data/database/workspaceDatabase.ts'
import type { AdvancedComposeSettings } from '../records/composeSettings.ts'
import type { ItemList, ItemProgress } from '../records/knowledgeStacks.ts'
import { saveComposeProgress } from '../records/knowledgeStacks.ts'

/** What a run has done goes into small rows every few items, so that little is done twice after the program was killed. They go where the run began, whatever is opened meanwhile. */
export function createProgressNotes(knowledgeStackId: string, { persistEveryItems, persistEveryMs }: AdvancedComposeSettings, db: WorkspaceDatabase) {
  const unsaved = new Map<ItemList, Map<string, ItemProgress>>()
  let lastSave = performance.now()

  async function save(): Promise<void> {
    const lists = [...unsaved]
    unsaved.clear()
    lastSave = performance.now()
    for (const [list, entries] of lists)
      await saveComposeProgress(knowledgeStackId, list, [...entries.values()], db)
  }

  return {
    save,
    async note(list: ItemList, entry: ItemProgress, isForced = false): Promise<void> {
      const ofList = unsaved.get(list) ?? new Map<string, ItemProgress>()
      unsaved.set(list, ofList.set(entry.itemId, entry))
      const count = [...unsaved.values()].reduce((sum, { size }) => sum + size, 0)
      if (isForced || count >= persistEveryItems || (persistEveryMs > 0 && performance.now() - lastSave >= persistEveryMs))
        await save()
    },
  }
}
