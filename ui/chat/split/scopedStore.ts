import type { UnwrapNestedRefs } from 'vue'
import { effectScope, reactive } from 'vue'
import { onSplitCleanup } from '../session/splitState.ts'

/**
 * A store that exists once for each scope: a split, or a screen's private copy under an id of its own.
 * It is made on first use and ends when the scope's state is torn down.
 */
export function defineScopedStore<S extends object>(setup: (scopeId: string) => S): (scopeId: string) => UnwrapNestedRefs<S> {
  const stores = new Map<string, UnwrapNestedRefs<S>>()
  return (scopeId) => {
    let store = stores.get(scopeId)
    if (!store) {
      // Detached: otherwise the store would end with the first component that asks for it.
      const scope = effectScope(true)
      store = scope.run(() => reactive(setup(scopeId)))!
      stores.set(scopeId, store)
      onSplitCleanup(scopeId, () => {
        scope.stop()
        stores.delete(scopeId)
      })
    }
    return store
  }
}
