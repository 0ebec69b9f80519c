import type { ACPPermissionRequest } from '#shared/agents/sessionEvents.ts'
import type { PermissionChoice } from './permissionRequest.ts'
import { useEventListener } from '@vueuse/core'
import { reactive, watch } from 'vue'
import { attendedSplit } from '#ui/chat/session/attendedSplit.ts'
import { useSplitPrompt } from '#ui/chat/session/splitState.ts'
import { selectedAttachments } from '#ui/chat/split/splitChoices.ts'
import { isMacPlatform } from '#ui/core/desktop.ts'
import { isOverlayOpen } from '#ui/core/page/attention.ts'
import { useReadingTime } from '#ui/kit/overlays/useReadingTime.ts'
import { useAgentModeStore } from '../session/useAgentModeStore.ts'
import { permissionKeys } from './permissionRequest.ts'

/** Requests that the user has answered in words: the next Enter does not allow them, also after a look at another conversation. */
const answeredInWords = reactive(new WeakSet<ACPPermissionRequest>())

/** The keys answer a request that is in sight while nothing is written in the composer: with text, Enter belongs to the text. */
export function usePermissionKeys(
  splitId: string,
  request: () => ACPPermissionRequest | null,
  isInSight: () => boolean,
  answer: (keys: NonNullable<PermissionChoice['keys']>) => boolean,
) {
  const prompt = useSplitPrompt(splitId)
  const agent = useAgentModeStore(splitId)
  const isActive = (keys: PermissionChoice['keys']) =>
    prompt.value.trim() === '' && selectedAttachments(splitId).length === 0 && (keys === 'ShiftEscape' || !answeredInWords.has(request()!))
  const hasBeenShown = useReadingTime(() => isInSight() && request())
  watch(() => agent.queuedPrompts.length, (now, before) => {
    const shown = request()
    if (shown && now > before && hasBeenShown())
      answeredInWords.add(shown)
    // The user has taken the words back.
    else if (shown && now === 0)
      answeredInWords.delete(shown)
  }, { flush: 'sync' })

  /** Whether a key is meant for the request: pressed in this split's composer, or outside any field in the split that the user attends to. */
  function isMeant(): boolean {
    const focused = document.activeElement
    return focused?.matches('body, h1, article, .overflow-y-thin')
      ? attendedSplit()?.id === splitId && !isOverlayOpen()
      : Boolean(focused?.closest(`[id="chatSplit-${splitId}"]`) && focused.matches('textarea, [contenteditable=true]'))
  }

  // Runs in the capturing phase, before the composer gets the key.
  useEventListener(document, 'keydown', (event) => {
    const keys = request() && isInSight() && !event.defaultPrevented ? permissionKeys(event, isMacPlatform) : undefined
    if (!keys || !isActive(keys) || !hasBeenShown() || !isMeant() || !answer(keys))
      return
    event.preventDefault()
    event.stopPropagation()
  }, { capture: true })

  return { isActive, hasBeenShown }
}
