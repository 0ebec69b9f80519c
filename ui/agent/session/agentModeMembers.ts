import type { ACPErrorInstance } from '#shared/agents/acpError.ts'
import type { ACPAvailableCommand, ACPPermissionRequest } from '#shared/agents/sessionEvents.ts'
import type { ACPSessionMode } from '#shared/agents/sessionModes.ts'
import type { ACPSessionInfo } from '#shared/channels/agents.ts'
import type { ChatSplitExtras } from '#ui/data/schema/chatSplitExtras.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { AgentModeTurnEvent } from './turnEvents.ts'

export interface AgentModePlanEntry {
  content: string
  priority: 'high' | 'medium' | 'low'
  status: 'pending' | 'in_progress' | 'completed'
  startedAt: number | null
  completedAt: number | null
}
export interface AgentModePlan { entries: AgentModePlanEntry[], createdAt: number }
/** A plan whose turn is over. */
export interface AgentModePlanSnapshot { id: string, plan: AgentModePlan, createdAt: number, totalDurationMs: number }

export interface AgentModePrompt { prompt: string, selectableAttachments?: AttachmentReference[] }
/** Waits until the turn that runs is over. */
export interface AgentModeQueuedPrompt extends AgentModePrompt { id: string }

/** Who works for a split, and where. Chosen before the first prompt and kept on the split's row. */
export interface AgentModeSetup {
  agentId: string | null
  /** Nothing: not chosen yet. Empty: the agent works without a folder of the user's. */
  workspacePath: string | null
  modelId: string | null
  reasoning: string | number | null
  modeId: string | null
}

export type AgentModeStartStage = 'preparing_git' | 'starting_session' | 'sending_prompt'

export interface AgentModeRememberedSession { agentId: string, sessionId: string, workspacePath: string, modelId?: string }

/** What the screens see and do of the agent that works for a split. */
export interface AgentModeMembers {
  readonly setup: AgentModeSetup
  /** A folder that came with the conversation. Until the user trusts it, `setup` has no folder, and neither agent nor git looks there. */
  readonly untrustedFolder: string | null
  /** Before the first prompt only keeps the choice. Afterwards also changes the session, one choice after the other, and prompts wait for that. */
  choose: (changes: Partial<AgentModeSetup>) => Promise<boolean>

  /** Brings messages and choices from the split's row, once; with `force` again. The split's body calls it when it shows. */
  open: (force?: boolean) => Promise<void>
  /** There may be messages: the last attempt to read them failed. */
  readonly isUnreadable: boolean

  /** The id of the open session, else of the one that the next prompt resumes. */
  readonly sessionId: string | null
  readonly currentSession: ACPSessionInfo | null
  readonly isCreatingSession: boolean
  readonly availableCommands: ACPAvailableCommand[]
  readonly modeState: { availableModes: ACPSessionMode[], currentModeId: string | null }
  readonly latestUsage: ChatSplitExtras['agentModeLatestUsage']
  readonly lastError: ACPErrorInstance | null
  clearLastError: () => void
  /** What happens between a prompt and the agent's first answer. */
  readonly startStage: AgentModeStartStage | null

  /** Goes on with a session that the agent remembers, and brings what was said in it. */
  loadSession: (session: AgentModeRememberedSession) => Promise<boolean>
  /** The agent's own history takes the place of the messages. */
  reloadFromAgent: () => Promise<boolean>
  /** The saved session could not be resumed. */
  readonly isSessionLost: boolean
  /** Forgets the session; the next prompt begins another one. */
  forgetSession: () => Promise<void>

  /** A turn runs, also while the agent waits for a permission. */
  readonly isStreaming: boolean
  readonly isCancelling: boolean
  /** The events of the turn for which a message stands, in order. There are more while the turn runs. */
  turnEventsOf: (messageId: string) => AgentModeTurnEvent[]
  /** Begins or resumes the session when there is none. Resolves to whether the prompt was taken: then the text may go from the composer. */
  sendPrompt: (prompt: AgentModePrompt) => Promise<boolean>
  cancelGeneration: () => Promise<void>
  /** The same prompt gets another reply, on a branch of its own. */
  resendMessage: (messageId: string) => Promise<boolean>

  /** The next prompt goes on from this reply, on a branch of its own; null takes that back. Until then nothing is changed. */
  rollBackTo: (messageId: string | null) => void
  readonly isRolledBack: boolean
  /** The next prompt leaves this message on another branch. */
  isLeftBehind: (messageId: string) => boolean

  readonly queuedPrompts: AgentModeQueuedPrompt[]
  removeQueuedPrompt: (id: string) => void
  /** Ends the turn and sends this one next. */
  steerQueuedPrompt: (id: string) => Promise<void>

  readonly pendingPermission: ACPPermissionRequest | null
  respondToPermission: (optionId: string) => Promise<void>

  readonly currentPlan: AgentModePlan | null
  readonly planHistory: AgentModePlanSnapshot[]
  readonly planMarkdown: string | null
  forceCompletePlan: () => void
}
