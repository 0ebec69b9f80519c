import { supportsCheckpoints } from '#shared/agents/agentIds.ts'
import { walkTree } from '#ui/chat/tree/searchTree.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { dataOfReply } from '../session/storedTurn.ts'
import { useAgentModeStore } from '../session/useAgentModeStore.ts'

/** A warning before a deletion, if the agent will still know the deleted messages. Agents go back to the last reply above, but some keep all that they know. */
export function describeMemory(splitId: string, ids: readonly string[]): string | undefined {
  const tree = useMessageTree(splitId)
  const canGoBack = supportsCheckpoints(useAgentModeStore(splitId).setup.agentId ?? '')
  const isKnown = ids.some((id) => {
    const node = tree.findNodeInTree(id)
    const others = node ? [...canGoBack ? [] : tree.collectLineageMessageNodesInTree(id), ...walkTree(node)] : []
    return others.some(other => !ids.includes(other.id) && dataOfReply(other))
  })
  return isKnown ? t('agentMode.session.stillKnown') : undefined
}
