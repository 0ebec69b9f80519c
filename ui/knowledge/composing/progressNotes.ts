import type { AdvancedComposeSettings } from '../records/composeSettings.ts'
import type { ItemList, ItemProgress } from '../records/knowledgeStacks.ts'
import { saveComposeProgress } from '../records/knowledgeStacks.ts'

/** What a run has done goes into small rows every few items, so that little is done twice after the program was killed. */
export function createProgressNotes(knowledgeStackId: string, { persistEveryItems, persistEveryMs }: AdvancedComposeSettings, isInWorkspace: () => boolean) {
  const unsaved = new Map<ItemList, Map<string, ItemProgress>>()
  let lastSave = Date.now()

  async function save(): Promise<void> {
    const lists = [...unsaved]
    unsaved.clear()
    lastSave = Date.now()
    if (isInWorkspace()) {
      for (const [list, entries] of lists)
        await saveComposeProgress(knowledgeStackId, list, [...entries.values()])
    }
  }

  return {
    save,
    async note(list: ItemList, entry: ItemProgress, isForced = false): Promise<void> {
      const ofList = unsaved.get(list) ?? new Map<string, ItemProgress>()
      unsaved.set(list, ofList.set(entry.itemId, entry))
      const count = [...unsaved.values()].reduce((sum, { size }) => sum + size, 0)
      if (isForced || count >= persistEveryItems || (persistEveryMs > 0 && Date.now() - lastSave >= persistEveryMs))
        await save()
    },
  }
}
