import type { BranchDraft } from './useBranchDraft.ts'
import { useEventListener } from '@vueuse/core'
import { watch } from 'vue'
import { useAgentModeStore } from '../session/useAgentModeStore.ts'
import { splitsAtWork } from './busyTrees.ts'
import { useBranchDraft } from './useBranchDraft.ts'

/** The branch of the folder in which a split's agent works, read anew whenever an agent there may have changed it. */
export function useWatchedRepository(splitId: string): BranchDraft {
  const agent = useAgentModeStore(splitId)
  const draft = useBranchDraft(splitId)
  const refresh = () => void draft.refresh(agent.setup.workspacePath)
  watch(() => agent.setup.workspacePath, refresh, { immediate: true })
  // The split's own agent is always watched: it may make a repository where there was none.
  watch(() => [agent.isStreaming, ...splitsAtWork(draft.repository?.treeRoot ?? '')].join(), refresh)
  useEventListener(window, 'focus', refresh)
  return draft
}
