import { computed, shallowRef, watch } from 'vue'
import { useSplitKnowledgeStacksStore } from '#ui/chat/split/splitKnowledgeStacksStore.ts'
import { fetchStackTitles } from './stackOptions.ts'

/** The stacks that a split searches, or that a form has chosen, as far as they exist here. */
export function useChosenStacks(splitId: string) {
  const ofSplit = useSplitKnowledgeStacksStore(splitId)
  const ids = computed(() => ofSplit.knowledgeStacksInfo?.knowledgeStackIds ?? [])
  const titles = shallowRef<string[]>([])
  watch(ids, async (chosen) => {
    const found = await fetchStackTitles(chosen)
    if (chosen === ids.value)
      titles.value = found
  }, { immediate: true })
  return { ids, titles }
}
