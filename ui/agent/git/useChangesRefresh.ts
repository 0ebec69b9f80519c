import { useEventListener, useThrottleFn } from '@vueuse/core'
import { computed, watch } from 'vue'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { useAgentModeStore } from '../session/useAgentModeStore.ts'

const INTERVAL = 1000
/** Calls of these kinds leave the files as they are. */
const HARMLESS = ['read', 'search', 'fetch', 'think']

/** Looks again after each call of the agent that may have changed files, at the end of its turn, and when the user comes back to the window. */
export function useChangesRefresh(splitId: string, refresh: () => unknown): void {
  const agent = useAgentModeStore(splitId)
  const { recursivelyFindLeafNode } = useMessageTree(splitId)
  const endedCalls = computed(() => {
    const reply = agent.isStreaming ? recursivelyFindLeafNode() : undefined
    return reply ? agent.turnEventsOf(reply.id).filter(({ toolCall }) => toolCall && ['completed', 'failed'].includes(toolCall.status) && !HARMLESS.includes(toolCall.kind ?? '')).length : 0
  })
  const refreshSoon = useThrottleFn(refresh, INTERVAL, true)
  watch([() => agent.isStreaming, endedCalls], () => void refreshSoon())
  useEventListener(window, 'focus', () => void refreshSoon())
}
