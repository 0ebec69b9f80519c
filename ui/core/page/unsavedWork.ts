import { useEventListener } from '@vueuse/core'
import { onScopeDispose } from 'vue'

/** Text that is being written and kept in no draft. */
interface UnsavedWork {
  isDirty: () => boolean
  /** Asks the user whether this work may be lost. */
  mayLeave: () => Promise<boolean>
}

const guarded = new Set<UnsavedWork>()

/** As long as the caller's scope lives, no reload takes this work away without a question. */
export function guardUnsavedWork(work: UnsavedWork): void {
  guarded.add(work)
  onScopeDispose(() => guarded.delete(work))
  useEventListener(window, 'beforeunload', event => guarded.has(work) && work.isDirty() && event.preventDefault())
}

export const unsavedWork = (): UnsavedWork[] => [...guarded].filter(({ isDirty }) => isDirty())

/** Call this before the page reloads with other data: the browser must not offer to stay on the old ones. */
export const forgetUnsavedWork = (): void => guarded.clear()
