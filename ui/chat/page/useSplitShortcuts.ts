import { useEventListener } from '@vueuse/core'
import { onScopeDispose } from 'vue'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useKeyboardShortcuts } from '#ui/core/shortcuts/useKeyboardShortcuts.ts'
import { useAppToast } from '#ui/core/toast.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'

/** Keys that act on one of the conversation's splits: the one that had the user's attention last. */
export function useSplitShortcuts() {
  const session = useActiveTextConversationSession()
  const { onTrigger } = useKeyboardShortcuts()
  const { confirmDelete } = useConfirmDialogs()
  let attendedId: string | undefined

  useEventListener(document, ['focusin', 'pointerdown'], ({ target }) => {
    const split = target instanceof Element && target.closest('[id^="split-"]:not([role="tab"])')
    if (split)
      attendedId = split.id.slice('split-'.length)
  })
  const attended = () => session.visibleSplits.find(({ id }) => id === attendedId) ?? session.visibleSplits[0]

  // Who types into nothing means the composer. The brackets walk between branches, a space scrolls.
  useEventListener(document, 'keydown', ({ key, ctrlKey, metaKey, altKey, defaultPrevented }) => {
    const isText = key.length === 1 && !/[\s[\]]/.test(key) && !ctrlKey && !metaKey && !altKey && !defaultPrevented
    if (isText && document.activeElement?.matches('body, .overflow-y-thin') && !document.querySelector('[role=dialog], [role=menu]'))
      document.getElementById(attended()?.id ?? '')?.focus()
  })

  async function removeAttended(): Promise<void> {
    const split = attended()
    if (!split)
      return
    const isOnly = session.availableSplits.length === 1
    const remove = async () => {
      await session.removeSplit(split.id)
      if (isOnly)
        useAppToast().add({ severity: 'info', summary: t('chatSplitActions.splitReset'), life: 2000 })
    }
    if (split.renderingProps.isTransient)
      await remove()
    else
      await confirmDelete({ header: t('chatSplitActions.deleteSplit'), message: t('chatSplitActions.deleteSplitMessage'), onConfirm: remove })
  }

  const stops = [
    onTrigger('general.new-split', () => void session.addNewSplit()),
    onTrigger('conversation.remove-split', () => void removeAttended()),
    onTrigger('conversation.hide-split', () => {
      const split = attended()
      if (split && session.visibleSplits.length > 1)
        void session.hideSplit(split.id)
    }),
  ]
  onScopeDispose(() => stops.forEach(stop => stop()))
  return { attended }
}
