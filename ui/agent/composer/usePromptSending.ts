import type { ComputedRef, Ref } from 'vue'
import { computed, ref } from 'vue'
import { selectedAttachments } from '#ui/chat/split/splitChoices.ts'
import { useSplitPrompt } from '#ui/chat/split/splitState.ts'
import { useSplitAttachmentsStore } from '#ui/context/store/splitAttachmentsStore.ts'
import { useAgentModeStore } from '../session/useAgentModeStore.ts'
import { takePrompt } from './returnPrompts.ts'

/** Sends what stands in a split's composer, with what was chosen for it. */
export function usePromptSending(splitId: string): { send: () => Promise<void>, isSending: Ref<boolean>, isReady: ComputedRef<boolean> } {
  const agent = useAgentModeStore(splitId)
  const prompt = useSplitPrompt(splitId)
  const { attachmentsStore } = useSplitAttachmentsStore(splitId)
  const isSending = ref(false)

  let isAsked = false

  /** Whether a prompt was taken. */
  async function sendText(): Promise<boolean> {
    const text = prompt.value
    if (!text.trim() && selectedAttachments(splitId).length === 0)
      return false
    await attachmentsStore.untilArrived()
    const selectableAttachments = selectedAttachments(splitId)
    const revisions = Object.fromEntries(selectableAttachments.map(({ id }) => [id, attachmentsStore.getAttachmentSelectionRevision({ id })]))
    if (!await agent.sendPrompt({ prompt: text, selectableAttachments }))
      return false
    takePrompt(splitId, text)
    if (selectableAttachments.length > 0)
      await attachmentsStore.clearAttachmentsSelection({ attachmentIds: Object.keys(revisions), expectedSelectionRevisions: revisions })
    return true
  }

  /** What is written and sent while a prompt is still on its way follows it. */
  async function send(): Promise<void> {
    isAsked = true
    if (isSending.value)
      return
    isSending.value = true
    while (isAsked) {
      isAsked = false
      if (!await sendText())
        break
    }
    isAsked = isSending.value = false
  }

  return { send, isSending, isReady: computed(() => !isSending.value && (prompt.value.trim() !== '' || selectedAttachments(splitId).length > 0)) }
}
