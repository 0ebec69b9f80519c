import { watch } from 'vue'
import { useKeyedState } from '#ui/core/keyedState.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { defineScopedStore } from './scopedStore.ts'
import { useStickyPromptStore } from './stickyPromptStore.ts'

interface SplitSyncDefaults { isSyncing?: boolean, isForgeCanvasSession?: boolean, isOnlyChild?: boolean }

/** One watcher for each split, however many screens ask for its state. */
const useStickyPromptWatch = defineScopedStore((splitId) => {
  const sticky = useStickyPromptStore()
  const isPinned = useKeyedState(`useSplitSync-stickyPromptPinned-${splitId}`, () => false)
  const isSyncing = useKeyedState(`useSplitSync-splitSyncState-${splitId}`, () => false)
  void sticky.ensureLoaded()
  watch(() => sticky.stickyPromptPayload, (sent) => {
    if (!sent || (sent.originator !== splitId && (!isSyncing.value || sent.originatorOnly)))
      return
    isPinned.value = sent.isEnabled && sent.payload.prompt !== ''
  }, { immediate: true })
  return {}
})

/** Whether a split follows the others, and whether the sticky prompt is pinned in it. */
export function useSplitSync(splitId: string, defaults: SplitSyncDefaults = { isForgeCanvasSession: false, isOnlyChild: true }) {
  // If the first caller gives no `isSyncing`, the split itself decides.
  const isSyncOn = () => useActiveTextConversationSession().availableSplits.find(({ id }) => id === splitId)?.renderingProps.isSyncOn
  const state = {
    isCurrentlySyncing: useKeyedState(`useSplitSync-splitSyncState-${splitId}`, () => defaults.isSyncing ?? isSyncOn() ?? false),
    isStickyPromptPinned: useKeyedState(`useSplitSync-stickyPromptPinned-${splitId}`, () => false),
    isForgeCanvas: useKeyedState(`useSplitSync-isForgeCanvas-${splitId}`, () => defaults.isForgeCanvasSession ?? false),
    isOnlyChild: useKeyedState(`useSplitSync-isOnlyChild-${splitId}`, () => defaults.isOnlyChild ?? false),
  }
  useStickyPromptWatch(splitId)
  return state
}
