import type { Room } from '#ui/core/room.ts'
import { CONVERSATION_TEXT_TYPE_AGENT_MODE } from '#ui/core/constants/conversationTypes.ts'

/** Coding agents that work in the user's folders. */
export const agent: Room = {
  name: 'agent',
  conversationKinds: [{
    id: 'agent',
    storedType: CONVERSATION_TEXT_TYPE_AGENT_MODE,
    flag: 'isAgentMode',
    mnemonic: 'cd',
    handoffKind: 'agentMode',
    order: 60,
    icon: 'IconAgentMode',
    label: 'agentMode.newAgentSession',
    isDesktopOnly: true,
    isSyncOff: true,
    body: () => import('./page/AgentModeChatSplit.vue'),
    bar: () => import('./page/AgentModeSplitActions.vue'),
  }],
  answers: {
    endAgentSession: sessionId => import('./agents/requestAgents.ts').then(m => m.endSession(sessionId)),
  },
}
