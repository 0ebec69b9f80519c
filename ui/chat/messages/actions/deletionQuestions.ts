import { t } from '#ui/core/i18n/i18n.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'

/** What is asked before messages are deleted: always, where Shift may be a part of what was pressed. */
export function useDeletionQuestions({ isAlwaysAsked = false } = {}) {
  const { confirmDelete } = useConfirmDialogs()
  return {
    askToDelete: (onConfirm: () => unknown) => confirmDelete({ header: t('message.delete'), message: t('message.deleteConfirm'), isAlwaysAsked, onConfirm }),
    askToDeleteWithDescendants: (onConfirm: () => unknown) => confirmDelete({ header: t('message.deleteWithDescendantsHeader'), message: t('message.deleteWithDescendantsConfirm'), isAlwaysAsked, onConfirm }),
  }
}
