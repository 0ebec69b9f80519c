import type { InjectionKey, ShallowRef } from 'vue'
import { inject, onScopeDispose } from 'vue'

/** What is changed in the open panel, saved and discarded by the bar above it. Its values are reactive. */
export interface EngineForm {
  readonly hasChanges: boolean
  readonly isSaving: boolean
  readonly canSave: boolean
  save: () => unknown
  discard: () => void
}

export const OPEN_FORM: InjectionKey<ShallowRef<EngineForm | undefined>> = Symbol('form of the open engine')

/** The panel's form is in the bar as long as the panel is there. */
export function offerForm(form: EngineForm): void {
  const open = inject(OPEN_FORM)!
  open.value = form
  onScopeDispose(() => open.value === form && (open.value = undefined))
}
