import { t } from '#ui/core/i18n/i18n.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'

/** Puts a model's text in the place of the one that it has read. What was typed while it was thinking is not in its text, so that is asked about. */
export function useTextReplacement() {
  const { confirmAction } = useConfirmDialogs()
  return async (isUnchanged: boolean, replace: () => void): Promise<void> => {
    if (isUnchanged) {
      replace()
    }
    else {
      await confirmAction({
        header: t('promptStudio.ai.applyChanges'),
        message: t('promptStudio.ai.textHasChanged'),
        acceptLabel: t('promptStudio.ai.applyChanges'),
        onConfirm: replace,
      })
    }
  }
}
