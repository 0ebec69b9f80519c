import type { PermissionChoice } from './permissionRequest.ts'
import { useEventListener } from '@vueuse/core'
import { computed, watch } from 'vue'
import { attendedSplit } from '#ui/chat/page/useSplitShortcuts.ts'
import { selectedAttachments } from '#ui/chat/split/splitChoices.ts'
import { useSplitPrompt } from '#ui/chat/split/splitState.ts'
import { isOverlayOpen } from '#ui/core/attention.ts'
import { isMacPlatform } from '#ui/core/desktop.ts'
import { permissionKeys } from './permissionRequest.ts'

/** Whoever was about to press Enter or to click for something else has not read the request. */
const READING_TIME = 500

/** The keys answer a request while nothing is written in the composer: with text, Enter belongs to the text. */
export function usePermissionKeys(splitId: string, requestId: () => string | undefined, answer: (keys: NonNullable<PermissionChoice['keys']>) => boolean) {
  const prompt = useSplitPrompt(splitId)
  const areKeysActive = computed(() => prompt.value.trim() === '' && selectedAttachments(splitId).length === 0)
  let shownAt = 0
  watch(requestId, () => (shownAt = performance.now()), { immediate: true })

  const hasBeenShown = () => performance.now() - shownAt >= READING_TIME

  /** In this split's composer, or aimed at nothing while the split has the user's attention. */
  function isMeant(): boolean {
    const focused = document.activeElement
    return focused?.matches('body, h1, article, .overflow-y-thin')
      ? attendedSplit()?.id === splitId && !isOverlayOpen()
      : Boolean(focused?.closest(`[id="chatSplit-${splitId}"]`) && focused.matches('textarea, [contenteditable=true]'))
  }

  // Before the composer hears of it.
  useEventListener(document, 'keydown', (event) => {
    const keys = requestId() !== undefined && areKeysActive.value && !event.defaultPrevented ? permissionKeys(event, isMacPlatform) : undefined
    if (!keys || !hasBeenShown() || !isMeant() || !answer(keys))
      return
    event.preventDefault()
    event.stopPropagation()
  }, { capture: true })

  return { areKeysActive, hasBeenShown }
}
