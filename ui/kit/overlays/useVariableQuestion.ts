import type { AskAboutVariables } from '#ui/data/environments/foreignVariables.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useConfirmDialogs } from './useConfirmDialogs.ts'

/** Asked before imported items are stored. Only the button says yes: after any other way of closing the question, no variable is used. */
export function useVariableQuestion(): AskAboutVariables {
  const { confirmAction } = useConfirmDialogs()
  return async (uses) => {
    let isAllowed = false
    await confirmAction({
      header: t('environment.foreign.title'),
      // Many uses would push the warning out of sight.
      message: [t('environment.foreign.note'), ...uses].join('\n'),
      acceptLabel: t('environment.foreign.allow'),
      rejectLabel: t('environment.foreign.refuse'),
      isAlwaysAsked: true,
      onConfirm: () => isAllowed = true,
    })
    return isAllowed
  }
}
