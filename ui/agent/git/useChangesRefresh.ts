import { useEventListener, useThrottleFn } from '@vueuse/core'
import { computed, watch } from 'vue'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { useAgentModeStore } from '../session/useAgentModeStore.ts'
import { splitsAtWork } from './busyTrees.ts'

const INTERVAL = 1000
/** Calls of these kinds leave the files as they are. */
const HARMLESS = ['read', 'search', 'fetch', 'think']

function countEndedCalls(splitId: string): number {
  const agent = useAgentModeStore(splitId)
  const reply = agent.isStreaming ? useMessageTree(splitId).recursivelyFindLeafNode() : undefined
  return reply ? agent.turnEventsOf(reply.id).filter(({ toolCall }) => toolCall && ['completed', 'failed'].includes(toolCall.status) && !HARMLESS.includes(toolCall.kind ?? '')).length : 0
}

/** Looks again whenever any agent in the working tree begins, has made a call that may have changed files, or ends, and when the user comes back to the window. */
export function useChangesRefresh(tree: () => string | null | undefined, refresh: () => unknown): void {
  const work = computed(() => splitsAtWork(tree() ?? '').map(splitId => `${splitId} ${countEndedCalls(splitId)}`).join())
  const refreshSoon = useThrottleFn(refresh, INTERVAL, true)
  watch(work, () => void refreshSoon())
  useEventListener(window, 'focus', () => void refreshSoon())
}
