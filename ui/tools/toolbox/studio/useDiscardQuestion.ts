import type { Ref } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { guardUnsavedWork } from '#ui/core/page/unsavedWork.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'

/** Asks before something is lost that was written and not saved. */
export function useDiscardQuestion(isDirty: () => boolean) {
  const { confirmDiscard } = useConfirmDialogs()
  const ask = (onConfirm: () => void) => confirmDiscard({ header: t('toolbox.studio.discardHeader'), message: t('toolbox.studio.discardMessage'), onConfirm })

  async function mayLeave(): Promise<boolean> {
    let isAgreed = !isDirty()
    if (!isAgreed)
      await ask(() => void (isAgreed = true))
    return isAgreed
  }
  guardUnsavedWork({ isDirty, mayLeave })

  return {
    mayLeave,
    /** For `onBeforeClose` of a form, which stays open until the user has agreed. */
    mayClose: (visible: Ref<boolean>) => (): boolean => {
      if (isDirty())
        void ask(() => void (visible.value = false))
      return !isDirty()
    },
  }
}
