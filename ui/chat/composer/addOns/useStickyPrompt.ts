import { computed } from 'vue'
import { useStickyPromptStore } from '../../split/stickyPromptStore.ts'
import { useSplitSync } from '../../split/useSplitSync.ts'

/** The sticky prompt as one split sees and changes it. */
export function useStickyPrompt(splitId: string) {
  const store = useStickyPromptStore()
  const { isCurrentlySyncing, isStickyPromptPinned } = useSplitSync(splitId)
  const text = computed(() => store.stickyPromptPayload?.payload.prompt ?? '')

  return {
    text,
    isPinned: isStickyPromptPinned,
    /** A split in sync pins the prompt in all splits in sync, any other only in itself. */
    write: (prompt: string, isEnabled: boolean) =>
      store.setStickyPromptPayload({ payload: { prompt }, isEnabled, originator: splitId, originatorOnly: !isCurrentlySyncing.value }),
  }
}
