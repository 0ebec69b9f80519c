import type { Ref } from 'vue'
import { promiseTimeout, useEventListener } from '@vueuse/core'
import { onScopeDispose } from 'vue'
import { isNavigationFailure, NavigationFailureType, useRouter } from 'vue-router'

type Field = HTMLInputElement | HTMLTextAreaElement
const labelOf = ({ ariaLabel, labels }: Field) => ariaLabel ?? labels?.[0]?.textContent

/** Keeps the focus in its field while a new item is written: the first save leads to a page of its own, and "+" to the page that is open already. */
export function useNewPageFocus(region: Ref<HTMLElement | undefined>): void {
  const fields = () => [...region.value?.querySelectorAll<Field>('input, textarea') ?? []]
  // When nothing else takes the focus, the heading has it.
  const hasNoFocus = () => document.activeElement?.matches('body, h1') === true

  /** Remembered, because some pages are gone before the address changes. */
  let typedIn: { field: Field, label?: string | null } | undefined
  useEventListener(region, 'focusin', ({ target }) => {
    const field = fields().find(field => field === target)
    typedIn = field && { field, label: labelOf(field) }
  })

  const router = useRouter()
  onScopeDispose(router.afterEach((to, from, failure) => {
    const hasStayed = isNavigationFailure(failure, NavigationFailureType.aborted)
    if (!hasStayed && to.path === from.path && to.path.endsWith('/new') && !region.value?.contains(document.activeElement))
      fields()[0]?.focus()
  }))
  onScopeDispose(router.afterEach(async (to, from, failure) => {
    if (failure || !typedIn || !from.path.endsWith('/new') || to.path.endsWith('/new') || !(hasNoFocus() || document.activeElement === typedIn.field))
      return
    const { field: { selectionStart, selectionEnd }, field: left, label } = typedIn
    // The page reads the saved item before it shows its fields.
    for (let tries = 0; tries < 40; tries++) {
      await promiseTimeout(50)
      if (left.isConnected || !hasNoFocus())
        return
      const field = fields().find(field => labelOf(field) === label)
      if (!field)
        continue
      if (selectionStart !== null)
        field.setSelectionRange(selectionStart, selectionEnd)
      field.focus()
      return
    }
  }))
}
