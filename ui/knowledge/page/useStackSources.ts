/*
 * Reads and changes the list of one kind of source in a stack. Each change is a function from the
 * old list to the new one, which the inner change applies either to the unsaved form in the store
 * or to the stored row. Adding, editing and removing from an unsaved stack all pass through it,
 * while removal from a saved stack goes to removeStackItems.
 */
import type { KnowledgeStackItem, KnowledgeStackLoadMode, KnowledgeStackWatchMode } from '#ui/data/schema/knowledgeRecords.ts'
import type { ItemList } from '../records/knowledgeStacks.ts'
import type { KnowledgeStackForm } from '../store/stacksState.ts'
import { computed } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { changeKnowledgeStack, stillThere } from '../records/knowledgeStacks.ts'
import { nameOfItem } from '../records/processingErrors.ts'
import { deleteCachedKnowledgeStackFile } from '../sources/stackFiles.ts'
import { removeStackItems } from '../store/itemActions.ts'
import { useKnowledgeStackV2Store } from '../store/knowledgeStacksStore.ts'
import { mergeSources } from './newSources.ts'
import { useStackActions } from './useStackActions.ts'

/** A source of any kind. Each kind has some of these fields. */
export type SourceItem = KnowledgeStackItem & {
  title?: string
  content?: string
  conversationId?: string
  projectId?: string | null
  projectName?: string
  lastActivityAt?: string | null
  loadMode?: KnowledgeStackLoadMode
  watchMode?: KnowledgeStackWatchMode
  /** The stack's own copy of it. */
  storagePath?: string
}

/** The sources of one kind in a stack. Those of a stack that has no row yet change in its form alone; it may get one while a page is being read for it. */
export function useStackSources(kind: () => ItemList, stack: () => KnowledgeStackForm) {
  const store = useKnowledgeStackV2Store()
  const { take } = useStackActions()
  const items = computed(() => (stack()[kind()] ?? []) as SourceItem[])

  /** Changes a list of sources, and answers whether the change is stored. */
  async function change(list: ItemList, next: (items: SourceItem[]) => SourceItem[]): Promise<boolean> {
    // A form without an id lends its newId as the id of the row, for a stack that was stored in
    // the meantime.
    const { newId, id = newId! } = stack()
    // Asked anew at each change, as the draft may have been saved or replaced while the caller
    // waited.
    if (newId && store.isNewDraft && store.currentForm?.newId === newId) {
      store.currentForm = { ...store.currentForm!, [list]: next((store.currentForm![list] ?? []) as SourceItem[]) }
      return true
    }
    // The function gets the list as stored, not as shown, so sources that came in meanwhile are
    // kept.
    return take(Result.from(async () => stillThere(await changeKnowledgeStack(id, stored => ({ [list]: next((stored[list] ?? []) as SourceItem[]) })))))
  }

  return {
    items,

    async add(sources: object[], list = kind()): Promise<boolean> {
      let duplicates: SourceItem[] = []
      if (sources.length === 0)
        return true
      // The duplicates come out through the outer variable, because change answers only whether
      // the list was stored.
      const isStored = await change(list, (items) => {
        const merged = mergeSources(list, items, sources as SourceItem[])
        duplicates = merged.duplicates
        return merged.items
      })
      // Files left out for lack of room are not among these, so they bring no warning.
      if (duplicates.length) {
        useAppToast().add({
          severity: 'warn',
          summary: t('knowledgeStack.add.duplicate'),
          detail: formatList(duplicates.slice(0, 3).map(nameOfItem)),
          life: 2500,
        })
      }
      return isStored
    },

    editAll: (next: (item: SourceItem) => SourceItem) => change(kind(), items => items.map(next)),
    edit: (id: string, changes: Partial<SourceItem>) => change(kind(), items => items.map(item => item.id === id ? { ...item, ...changes } : item)),

    async remove(ids: string[]): Promise<void> {
      const { id } = stack()
      // With an id the work ends here; the steps below are for a stack that lives in its form.
      if (id)
        return void await take(removeStackItems(id, kind(), ids))
      // Gathered before the change, since items follows the form and would no longer have the
      // removed sources afterwards.
      const copies = items.value.flatMap(({ id, storagePath }) => ids.includes(id) && storagePath ? storagePath : [])
      await change(kind(), items => items.filter(item => !ids.includes(item.id)))
      // Copies go last, once the list no longer refers to them.
      await Promise.all(copies.map(deleteCachedKnowledgeStackFile))
    },
  }
}
