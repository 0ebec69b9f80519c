import type { KnowledgeStackItem, KnowledgeStackLoadMode, KnowledgeStackWatchMode } from '#ui/data/schema/knowledgeRecords.ts'
import type { ItemList } from '../records/knowledgeStacks.ts'
import type { KnowledgeStackForm } from '../store/stacksState.ts'
import { computed } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { Result } from '#ui/core/result.ts'
import { useAppToast } from '#ui/core/toast.ts'
import { changeKnowledgeStack, stillThere } from '../records/knowledgeStacks.ts'
import { nameOfItem } from '../records/processingErrors.ts'
import { removeStackItems } from '../store/itemActions.ts'
import { useKnowledgeStackV2Store } from '../store/knowledgeStacksStore.ts'
import { mergeSources } from './newSources.ts'
import { useStackActions } from './useStackActions.ts'

/** An item of any list, with what some of them have. */
export type SourceItem = KnowledgeStackItem & {
  title?: string
  content?: string
  conversationId?: string
  projectId?: string
  loadMode?: KnowledgeStackLoadMode
  watchMode?: KnowledgeStackWatchMode
}

/** The sources of one kind in a stack. Those of a stack that has no row yet change in its form alone. */
export function useStackSources(kind: () => ItemList, stack: () => KnowledgeStackForm) {
  const store = useKnowledgeStackV2Store()
  const { take } = useStackActions()

  /** Answers whether it is stored. */
  async function change(list: ItemList, next: (items: SourceItem[]) => SourceItem[]): Promise<boolean> {
    const { id } = stack()
    if (!id) {
      store.currentForm = { ...store.currentForm!, [list]: next((store.currentForm![list] ?? []) as SourceItem[]) }
      return true
    }
    return take(Result.from(async () => stillThere(await changeKnowledgeStack(id, stored => ({ [list]: next((stored[list] ?? []) as SourceItem[]) })))))
  }

  return {
    items: computed(() => (stack()[kind()] ?? []) as SourceItem[]),

    async add(sources: object[], list = kind()): Promise<boolean> {
      let duplicates: SourceItem[] = []
      if (sources.length === 0)
        return true
      const isStored = await change(list, (items) => {
        const merged = mergeSources(list, items, sources as SourceItem[])
        duplicates = merged.duplicates
        return merged.items
      })
      if (duplicates.length)
        useAppToast().add({ severity: 'warn', summary: t('knowledgeStack.add.duplicate'), detail: formatList(duplicates.slice(0, 3).map(nameOfItem)), life: 2500 })
      return isStored
    },

    editAll: (next: (item: SourceItem) => SourceItem) => change(kind(), items => items.map(next)),
    edit: (id: string, changes: Partial<SourceItem>) => change(kind(), items => items.map(item => item.id === id ? { ...item, ...changes } : item)),

    async remove(ids: string[]): Promise<void> {
      const { id } = stack()
      await (id ? take(removeStackItems(id, kind(), ids)) : change(kind(), items => items.filter(item => !ids.includes(item.id))))
    },
  }
}
