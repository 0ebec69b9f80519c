import type { ComputedRef, Ref } from 'vue'
import { computed, ref } from 'vue'
import { useSplitPrompt } from '#ui/chat/session/splitState.ts'
import { selectedAttachments } from '#ui/chat/split/splitChoices.ts'
import { useSplitAttachmentsStore } from '#ui/context/store/splitAttachmentsStore.ts'
import { useAgentModeStore } from '../session/useAgentModeStore.ts'
import { takePrompt } from './returnPrompts.ts'

/** Sends what stands in a split's composer, with what was chosen for it. */
export function usePromptSending(splitId: string): { send: () => Promise<void>, isSending: Ref<boolean>, isReady: ComputedRef<boolean> } {
  const agent = useAgentModeStore(splitId)
  const prompt = useSplitPrompt(splitId)
  const { attachmentsStore } = useSplitAttachmentsStore(splitId)
  const isSending = ref(false)

  /** The field's text at each time that the user has asked for it to be sent, and the files that were chosen or arriving then. */
  let asked: { text: string, files: Promise<string[]> }[] = []
  const chosenFiles = () => attachmentsStore.untilArrived().then(() => selectedAttachments(splitId).map(({ id }) => id))

  /** Whether a prompt was taken. */
  async function sendText(text: string, files: Promise<string[]>): Promise<boolean> {
    if (!text.trim() && selectedAttachments(splitId).length === 0)
      return false
    const ids = await files
    // The prompt before may have taken some of them.
    const selectableAttachments = selectedAttachments(splitId).filter(({ id }) => ids.includes(id))
    const revisions = Object.fromEntries(selectableAttachments.map(({ id }) => [id, attachmentsStore.getAttachmentSelectionRevision({ id })]))
    if (!await agent.sendPrompt({ prompt: text, selectableAttachments }))
      return false
    takePrompt(splitId, text)
    // The texts that the user has asked to send meanwhile still began with this prompt.
    asked = asked.map(later => later.text.startsWith(text) ? { ...later, text: later.text.slice(text.length) } : later)
    if (selectableAttachments.length > 0)
      await attachmentsStore.clearAttachmentsSelection({ attachmentIds: Object.keys(revisions), expectedSelectionRevisions: revisions })
    return true
  }

  /** What is written and sent while a prompt is still on its way follows it. */
  async function send(): Promise<void> {
    asked.push({ text: prompt.value, files: chosenFiles() })
    if (isSending.value)
      return
    isSending.value = true
    while (asked.length > 0) {
      const { text, files } = asked.shift()!
      // A text that the user has changed or deleted since is not sent. An empty one before others comes from a second Enter for the same text.
      const isMeant = prompt.value.startsWith(text) && (text.trim() !== '' || asked.length === 0)
      if (isMeant && !await sendText(text, files))
        break
    }
    asked = []
    isSending.value = false
  }

  return { send, isSending, isReady: computed(() => !isSending.value && (prompt.value.trim() !== '' || selectedAttachments(splitId).length > 0)) }
}
