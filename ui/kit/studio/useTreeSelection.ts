import type { Ref } from 'vue'
import type { TreeFlags } from '../tree/treeNodes.ts'
import { onScopeDispose, ref, watch } from 'vue'
import { useRouter } from 'vue-router'

/** What is selected in a studio's tree: the item that the page shows, until one selects others. Who decides to stay on the page finds its item selected again. */
export function useTreeSelection(currentKey: () => string | undefined): Ref<TreeFlags> {
  const selectionKeys = ref<TreeFlags>({})
  function selectCurrent(): void {
    const key = currentKey()
    selectionKeys.value = key === undefined ? {} : { [key]: true }
  }
  watch(currentKey, selectCurrent, { immediate: true })
  onScopeDispose(useRouter().afterEach((_to, _from, failure) => failure && selectCurrent()))
  return selectionKeys
}
