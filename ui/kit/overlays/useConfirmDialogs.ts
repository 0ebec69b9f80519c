import type { ButtonSeverity } from '../ButtonCustom.vue'
import { useOverlay } from '@nuxt/ui/composables'
import { t } from '#ui/core/i18n/i18n.ts'
import { beginningOf } from '#ui/core/texts/beginningOf.ts'
import { isShiftHeld } from '#ui/core/typing/isShiftHeld.ts'
import ConfirmDialog from './ConfirmDialog.vue'
import { isTyping } from './isTyping.ts'
import TypedConfirmationDialog from './TypedConfirmationDialog.vue'

interface ConfirmRequest {
  header: string
  message: string
  onConfirm: () => unknown
  /** Asks even when Shift is held: the question says something new, or Shift belongs to the keys that were pressed. */
  isAlwaysAsked?: boolean
}
interface DeletionRequest extends ConfirmRequest {
  /** The names of all that is deleted. Several are listed, and always asked about: the open item may be among them unseen. */
  names?: readonly (string | undefined)[]
}
interface ActionRequest extends ConfirmRequest {
  acceptLabel: string
  rejectLabel?: string
  acceptSeverity?: ButtonSeverity
  /** Enter says no. */
  isRejectDefault?: boolean
  /** The label of a third answer. Such a question is always asked: Shift can only say yes. */
  otherLabel?: string
  onOther?: () => unknown
}

const MOST_NAMES = 10
const LONGEST_NAME = 60

function listNames(names: readonly string[]): string {
  const lines = names.slice(0, MOST_NAMES).map(name => name.length > LONGEST_NAME ? `${beginningOf(name, LONGEST_NAME)}…` : name)
  return [...lines, ...names.length > MOST_NAMES ? ['…'] : []].join('\n')
}

/** Questions before something that cannot be undone. With Shift held, the user is not asked. */
export function useConfirmDialogs() {
  const overlay = useOverlay()

  async function confirmAction({ onConfirm, onOther, isAlwaysAsked = false, ...question }: ActionRequest): Promise<void> {
    let isOther = false
    const isUnasked = isShiftHeld.value && !isTyping.value && !isAlwaysAsked && !question.otherLabel
    if (isUnasked || await overlay.create(ConfirmDialog, { destroyOnClose: true }).open({ ...question, onOther: () => isOther = true }).result)
      await onConfirm()
    else if (isOther)
      await onOther?.()
  }

  /** For what destroys everything: the user types a word first, Shift or not. */
  async function confirmTyped({ onConfirm, ...question }: ActionRequest & { confirmationAction: string }): Promise<void> {
    if (await overlay.create(TypedConfirmationDialog, { destroyOnClose: true }).open(question).result)
      await onConfirm()
  }

  function confirmDelete({ names = [], message, isAlwaysAsked, ...request }: DeletionRequest): Promise<void> {
    const known = names.filter(name => name !== undefined)
    const areSeveral = names.length > 1
    return confirmAction({
      ...request,
      message: areSeveral ? `${message}\n\n${listNames(known)}` : message,
      isAlwaysAsked: isAlwaysAsked || areSeveral,
      acceptLabel: t('deleteIt'),
      acceptSeverity: 'danger',
    })
  }

  return {
    isShiftHeld,
    confirmAction,
    confirmTyped,
    confirmDelete,
    confirmDiscard: (request: ConfirmRequest) => confirmAction({ ...request, acceptLabel: t('discard'), acceptSeverity: 'danger' }),
  }
}
