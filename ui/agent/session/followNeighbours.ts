import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { AgentModePrompt } from './agentModeMembers.ts'
import { useEventBus } from '@vueuse/core'
import { onScopeDispose } from 'vue'
import { useSplitPrompt } from '#ui/chat/session/splitState.ts'
import { takesOverFrom } from '#ui/chat/split/syncedNeighbours.ts'
import { useSplitSync } from '#ui/chat/split/useSplitSync.ts'
import { useSplitAttachmentsStore } from '#ui/context/store/splitAttachmentsStore.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { filesOf, returnPrompts, takePrompt } from '../composer/returnPrompts.ts'
import { findReadyFollowers } from './skipBusyFollowers.ts'

/** Joins a split with those in sync: it takes over what is typed and sent there, and `sendPrompt` sends a prompt to their agents, too. `submit` answers whether the split takes a prompt. */
export function followNeighbours(splitId: string, submit: (request: AgentModePrompt, isOfNeighbour?: boolean) => Promise<boolean>) {
  const syncedPrompts = useEventBus(BUS_MESSAGES.SYNC_PROMPT)
  const { isCurrentlySyncing } = useSplitSync(splitId)
  /** The text that this field has last taken over from a split in sync. */
  let mirrored: string | undefined

  /** Takes over what is typed in a split in sync, but keeps a text that was written here. A field with just the beginning of the new text took that over before both were linked. */
  function mirror(text: string): void {
    const field = useSplitPrompt(splitId)
    if (text.startsWith(field.value) || field.value === mirrored)
      field.value = mirrored = text
  }

  /** Removes from the field what it has taken over of a prompt, even when one of the two texts has grown since. Texts that only begin alike are the split's own. */
  function takeMirrored(prompt: string): void {
    const field = useSplitPrompt(splitId)
    const isLonger = field.value === mirrored && field.value.startsWith(prompt)
    // When the prompt cannot be sent, it returns here as this split's own text.
    mirrored = undefined
    if (!isLonger && !prompt.startsWith(field.value))
      return
    takePrompt(splitId, field.value.slice(0, prompt.length))
    mirrored = field.value
  }

  /** A prompt to a split in sync goes to this split's agent, too. */
  onScopeDispose(syncedPrompts.on(async ({ prompt, originId, shouldSubmit, targetSplitIds, selectableAttachments }) => {
    if (!takesOverFrom(splitId, originId) || (targetSplitIds && !targetSplitIds.includes(splitId)))
      return
    if (!shouldSubmit)
      return mirror(prompt)
    takeMirrored(prompt)
    const request = { prompt, selectableAttachments: selectableAttachments as AttachmentReference[] | undefined }
    if (await submit(request, true))
      await useSplitAttachmentsStore(splitId).attachmentsStore.clearAttachmentsSelection({ attachmentIds: filesOf([request]) })
    else
      await returnPrompts(splitId, [request])
  }))

  async function sendPrompt(request: AgentModePrompt): Promise<boolean> {
    if (!isCurrentlySyncing.value)
      return submit(request)
    const followers = await findReadyFollowers(splitId)
    if (!followers || !await submit(request))
      return false
    syncedPrompts.emit({ ...request, originId: splitId, shouldSubmit: true, targetSplitIds: followers.ids })
    followers.tellSkipped()
    return true
  }
  return { sendPrompt }
}
