import type { InjectionKey, Ref, ShallowRef } from 'vue'
import type { Result } from '#ui/core/result.ts'
import { inject, onScopeDispose, reactive, ref } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { tellDone, tellError } from '#ui/core/notices/toast.ts'

/** What is changed in the open panel, saved and discarded by the bar above it. Its values are reactive. */
export interface EngineForm {
  readonly hasChanges: boolean
  readonly isSaving: boolean
  readonly canSave: boolean
  save: () => unknown
  discard: () => void
}

export const OPEN_FORM: InjectionKey<ShallowRef<EngineForm | undefined>> = Symbol('form of the open engine')

interface OfferedForm {
  /** The engine's name. */
  service: string
  hasChanges: Ref<boolean>
  canSave: Ref<boolean>
  save: () => Promise<Result<unknown>>
  /** Runs before the user is told that the changes are saved. */
  onSaved?: () => Promise<unknown>
  discard: () => void
}

/** The panel's form is in the bar as long as the panel is there. The user is told whether the changes were saved. */
export function offerForm({ service, hasChanges, canSave, save, onSaved, discard }: OfferedForm): void {
  const isSaving = ref(false)

  async function saveChanges(): Promise<void> {
    if (!hasChanges.value || isSaving.value || !canSave.value)
      return
    isSaving.value = true
    const saved = await save()
    isSaving.value = false
    if (saved.isErr) {
      logError(`The settings of ${service} were not saved`, saved.error)
      return tellError(t('sharedService.configs.failed', { service }), 8000)
    }
    await onSaved?.()
    tellDone(t('sharedService.configs.saved', { service }), 5000)
  }

  const open = inject(OPEN_FORM)!
  const form: EngineForm = reactive({ hasChanges, isSaving, canSave, save: saveChanges, discard })
  open.value = form
  onScopeDispose(() => open.value === form && (open.value = undefined))
}
