import { useEventListener, useThrottleFn } from '@vueuse/core'
import { computed, watch } from 'vue'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { useAgentModeStore } from '../session/useAgentModeStore.ts'
import { splitsAtWork } from './busyTrees.ts'

const INTERVAL = 1000
/** Calls of these kinds leave the files as they are. */
const HARMLESS = ['read', 'search', 'fetch', 'think']

/** Differs from one moment to the next when the agent has begun, has made a call that may have changed files, or has ended. */
function progressOf(splitId: string): string {
  const agent = useAgentModeStore(splitId)
  const reply = agent.isStreaming ? useMessageTree(splitId).recursivelyFindLeafNode() : undefined
  if (!reply)
    return ''
  const changes = agent.turnEventsOf(reply.id)
    .filter(({ toolCall }) => toolCall && ['completed', 'failed'].includes(toolCall.status) && !HARMLESS.includes(toolCall.kind ?? ''))
  return `${reply.id} ${changes.length}`
}

/** Looks again whenever the split's agent, or another one in the working tree, may have changed it, and when the user comes back to the window. */
export function useChangesRefresh(splitId: string, tree: () => string | null | undefined, refresh: () => unknown): void {
  // A folder that is no repository yet has no tree, and the split's own agent may make it one.
  const work = computed(() => [splitId, ...splitsAtWork(tree() ?? '')].map(progressOf).join())
  const refreshSoon = useThrottleFn(refresh, INTERVAL, true)
  watch(work, () => void refreshSoon())
  useEventListener(window, 'focus', () => void refreshSoon())
}
