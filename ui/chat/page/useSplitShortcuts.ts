import type { ChatSplit } from '../session/chatSplit.ts'
import { useEventListener } from '@vueuse/core'
import { onScopeDispose, ref, watch } from 'vue'
import { isMacPlatform } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { attendTo, isOverlayOpen } from '#ui/core/page/attention.ts'
import { useUiFlags } from '#ui/core/page/uiFlags.ts'
import { bindingKey, keyOfCode, latinKey, normalizeKeyEvent } from '#ui/core/typing/keyBinding.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { useKeyboardShortcuts } from '#ui/kit/shortcuts/useKeyboardShortcuts.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { attendedSplit } from '../session/attendedSplit.ts'
import { useSplitPrompt } from '../session/splitState.ts'

const TAKES_LETTERS = 'input, textarea, select, [contenteditable=true], [role=combobox], [role=listbox]'
/** All but the open system prompt, which belongs to its split and has no `data-state`. */
const OVERLAYS = '[role=dialog][data-state], [role=menu]'

/** Keys that act on one of the conversation's splits: the one that had the user's attention last. */
export function useSplitShortcuts() {
  const session = useActiveTextConversationSession()
  const { onTrigger } = useKeyboardShortcuts()
  const { confirmDelete } = useConfirmDialogs()

  useEventListener(document, ['focusin', 'pointerdown'], ({ target }) => {
    const split = target instanceof Element && target.closest('[id^="split-"]:not([role="tab"])')
    if (split)
      attendTo(split.id.slice('split-'.length))
  })

  // What is typed or pasted outside of a text field goes to the composer. The brackets walk between branches, a space scrolls.
  useEventListener(document, 'keydown', (event) => {
    const { key, ctrlKey, metaKey, altKey, defaultPrevented } = event
    const isCommand = ctrlKey || metaKey
    const isText = isCommand ? latinKey(event).toLowerCase() === 'v' : key.length === 1 && !/[\s[\]]/.test(key)
    // On a Mac many keyboards type signs such as "@" with Option.
    const isOther = altKey && (isCommand || !isMacPlatform)
    if (isText && !isOther && !defaultPrevented && !document.activeElement?.closest(TAKES_LETTERS) && !isOverlayOpen())
      document.getElementById(attendedSplit()?.id ?? '')?.focus()
  })

  // On the row of the open conversation, a space goes on with the begun prompt. The row would only open the conversation again.
  useEventListener(document, 'keydown', (event) => {
    const id = attendedSplit()?.id
    if (
      id && bindingKey(normalizeKeyEvent(event)) === 'space' && useSplitPrompt(id).value && !isOverlayOpen()
      && document.activeElement?.matches(`[role=treeitem][data-node-key$="${session.activeConversation.id}"]`)
    ) {
      event.stopPropagation()
      document.getElementById(id)?.focus()
    }
  }, { capture: true })

  async function remove({ id }: ChatSplit): Promise<void> {
    const isOnly = session.availableSplits.length === 1
    const onConfirm = async () => {
      if (await session.removeSplit(id) && isOnly)
        useAppToast().add({ severity: 'info', summary: t('chatSplitActions.splitReset'), life: 2000 })
    }
    if (session.activeConversation.isTransient)
      return onConfirm()
    // Asked even with Shift, which some keyboards need for digits.
    await confirmDelete({ header: t('chatSplitActions.deleteSplit'), message: t('chatSplitActions.deleteSplitMessage'), isAlwaysAsked: true, onConfirm })
  }

  /** The user is picking one of several splits, to delete it. */
  const isPicking = ref(false)
  function pick(split: ChatSplit | undefined): void {
    isPicking.value = false
    if (split)
      void remove(split)
  }

  useEventListener(document, 'keydown', (event) => {
    // Digits count without Shift on all keyboards.
    const key = /^\d$/.test(event.key) ? event.key : keyOfCode(event.code) ?? event.key
    if (!isPicking.value || event.ctrlKey || event.metaKey || event.altKey)
      return
    const isElsewhere = document.querySelector(OVERLAYS) !== null
    if (!isElsewhere && /^(?:\d|Escape)$/.test(key)) {
      event.preventDefault()
      event.stopPropagation()
      pick(session.visibleSplits[Number(key) - 1])
    }
    // Typing ends the picking, but for Tab and space, which reach and press the buttons on the splits.
    else if (isElsewhere || event.key === 'Process' || (event.key.length === 1 && event.key !== ' ')) {
      isPicking.value = false
    }
  }, { capture: true })

  const { isPageCovered } = useUiFlags()
  watch([() => session.activeConversation.id, isPageCovered], () => isPicking.value = false)
  const onTriggerHere = (id: string, act: () => unknown) => onTrigger(id, () => isPageCovered.value || void act())
  const stops = [
    onTriggerHere('general.new-split', () => session.mayAddSplit && session.addNewSplit()),
    onTriggerHere('conversation.remove-split', () => {
      if (session.visibleSplits.length > 1)
        isPicking.value = true
      else
        pick(attendedSplit())
    }),
    onTriggerHere('conversation.hide-split', () => {
      const split = attendedSplit()
      if (split && session.visibleSplits.length > 1)
        void session.hideSplit(split.id)
    }),
  ]
  onScopeDispose(() => stops.forEach(stop => stop()))
  return { isPicking, pick }
}
