import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { AgentModeMessageData } from '../session/turnEvents.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { findModelLogo } from '#ui/models/avatar/modelLogos.ts'
import { agentLook } from '../agents/agentLooks.ts'

/** Name and picture over an agent's reply: those of its model, if the agent has named one. */
export function authorOfTurn({ extras }: Pick<MessageNode, 'extras'>): { name: string, icon?: string } {
  const { agentId, modelId, modelName } = (extras?.agentModeData ?? {}) as Partial<AgentModeMessageData>
  const look = agentId ? agentLook(agentId) : undefined
  return { name: modelName || modelId || look?.label || t('agentMode.turn.agent'), icon: findModelLogo(modelId ?? '') || look?.icon }
}
