import type { ProviderStatusResult, UsageAgentId } from '../agents/accountUsage.ts'
import type { ACPAdapterRuntimeInfo, ACPAdapterUpdateResult } from '../agents/adapters.ts'
import type { ACPAgentId } from '../agents/agentIds.ts'
import type { ACPConfigOption } from '../agents/configOptions.ts'
import type { ACPAgentModelOption, ACPLocalProvider, ACPLocalProviderState } from '../agents/localProviders.ts'
import type { ACPAvailableCommand, ACPPermissionRequest, ACPStreamUpdate } from '../agents/sessionEvents.ts'
import type { ACPSessionMode } from '../agents/sessionModes.ts'
import type { IpcStatusResult } from './statusResult.ts'

export interface ACPAgentInfo {
  id: ACPAgentId
  name: string
  isInstalled: boolean
  version?: string
  /** What can be chosen before there is a session. Only Claude and local models tell. */
  models?: ACPAgentModelOption[]
  warnings: { type: 'version_detection_failed' | 'adapter_unavailable', message: string }[]
  localProvider?: ACPLocalProvider
}

/** A session as the agent has it now. */
export interface ACPSessionInfo {
  id: string
  agentId: ACPAgentId
  agentName: string
  workspacePath: string
  createdAt: number
  /** The session that was asked for, when another program holds it and a copy goes on in its place. */
  sourceSessionId?: string
  promptCapabilities?: { image?: boolean, audio?: boolean, embeddedContext?: boolean }
  configOptions: ACPConfigOption[]
  modeState: { availableModes: ACPSessionMode[], currentModeId: string | null }
  availableCommands: ACPAvailableCommand[]
  /** Why the wanted mode is not in force. The agent gets no prompt until one is chosen. */
  modeProblem?: string
  /** The agent has the tool for memories. Otherwise no prompt should name it. */
  hasMemoryTool: boolean
}

/** What is known of a session that has not begun. */
export type ACPSessionOffer = Pick<ACPSessionInfo, 'configOptions' | 'modeState' | 'availableCommands' | 'promptCapabilities'>

/** What the user persona remembers, for a tool that the agent gets. */
export interface UserPersonaMemoryPayload { detailsById: Record<string, string>, titlesById?: Record<string, string> }

export interface SessionStart {
  agentId: ACPAgentId
  /** Without one the agent works in a folder of the program's. */
  workspacePath?: string
  conversationId?: string
  model?: string
  reasoning?: string
  /** Without one the agent asks before it acts, if it has such a mode. */
  modeId?: string
  /** Needed for local models. */
  localProvider?: ACPLocalProvider
  userPersonaMemory?: UserPersonaMemoryPayload
  /** Names this wait for a session, so that `agents:stopStart` can end it. */
  startId?: string
}

export type CreateSessionRequest = SessionStart

export interface LoadSessionRequest extends SessionStart {
  sessionId: string
  /** Asks for the history: each of its updates carries this id. */
  replayRequestId?: string
}

export interface RestoreCheckpointRequest extends SessionStart {
  checkpointId: string
  /** The session that the copy takes the place of. */
  sessionId?: string
}

/** A session that an agent remembers by itself. */
export interface ACPSessionListItem {
  sessionId: string
  cwd?: string
  title?: string
  modelId?: string
  /** In ISO 8601. */
  updatedAt?: string
}

export interface ACPSessionListPage { sessions: ACPSessionListItem[], nextCursor: string | null }

export interface SendPromptRequest {
  sessionId: string
  prompt: string
  /** Content blocks of the agents' protocol. */
  attachments?: unknown[]
  /** Takes the place of what the session's tool knew so far. */
  userPersonaMemory?: UserPersonaMemoryPayload
}

/** A turn lasts until this answer. */
export interface SendPromptAnswer { stopReason: string | null, usage?: unknown }

export interface ACPSessionEndedEvent {
  sessionId: string
  /** The agent was ended to make room or because it did not stop, or it has ended by itself. */
  reason: 'pool_eviction' | 'process_exited'
}

/**
 * 401 means that the user is not signed in at the agent, 404 that the session is not open, or that
 * the agent does not know it any more, 499 that the start of the agent was stopped.
 */
export interface AgentsRequests {
  /** The coding agents, and then the local models whose servers answer. */
  'agents:detect': (request: { forceRefresh?: boolean, localProviders?: ACPLocalProvider[] }) => IpcStatusResult<ACPAgentInfo[]>
  'agents:probeLocalProvider': (request: Pick<ACPLocalProvider, 'endpointUrl' | 'apiStyle'>) => IpcStatusResult<ACPLocalProviderState>
  /** What the agent offers in a folder, before there is a session. One that is created soon afterwards starts faster. */
  'agents:readOffer': (request: CreateSessionRequest) => IpcStatusResult<ACPSessionOffer>
  'agents:createSession': (request: CreateSessionRequest) => IpcStatusResult<ACPSessionInfo>
  /**
   * Goes on with a session, also in another folder. Without an id for the history one that is still
   * open answers at once.
   */
  'agents:loadSession': (request: LoadSessionRequest) => IpcStatusResult<ACPSessionInfo>
  /** Stops the opening of a session whose prompt was stopped. An agent without any session is ended, unless other chats wait for it. */
  'agents:stopStart': (request: { startId: string }) => IpcStatusResult<void>
  'agents:listSessions': (request: { agentId: ACPAgentId, workspacePath?: string, cursor?: string }) => IpcStatusResult<ACPSessionListPage>
  'agents:sendPrompt': (request: SendPromptRequest) => IpcStatusResult<SendPromptAnswer>
  'agents:cancelGeneration': (request: { sessionId: string }) => IpcStatusResult<void>
  'agents:respondToPermission': (request: { sessionId: string, requestId: string, optionId: string }) => IpcStatusResult<void>
  'agents:setSessionMode': (request: { sessionId: string, modeId: string }) => IpcStatusResult<ACPSessionInfo>
  /** With an error there may be data, too: some agents take another model than the one that was chosen. */
  'agents:setSessionModel': (request: { sessionId: string, modelId?: string, reasoning?: string }) => IpcStatusResult<ACPSessionInfo>
  /** Remembers the session as it is now. */
  'agents:createCheckpoint': (request: { sessionId: string }) => IpcStatusResult<{ checkpointId: string }>
  /** Goes on from a checkpoint, in a new session. It stays as it is and can be gone back to again. */
  'agents:restoreCheckpoint': (request: RestoreCheckpointRequest) => IpcStatusResult<ACPSessionInfo>
  /** For a page that was reloaded: the session if it is open, the permissions that its agent waits for, and what it has told from `since` on, but not before the last prompt. */
  'agents:takeUpSession': (
    request: { sessionId: string, since?: number },
  ) => IpcStatusResult<(ACPSessionInfo & { permissionRequests: ACPPermissionRequest[], told?: ACPStreamUpdate[] }) | undefined>
  /** The agent keeps the session's history; for a deleted split only the checkpoints are deleted. */
  'agents:terminateSession': (request: { sessionId: string, isSplitDeleted?: boolean }) => IpcStatusResult<void>
  /** The program's own folders in which agents have left files for these conversations. */
  'agents:findFiles': (request: { conversationIds: string[] }) => IpcStatusResult<string[]>
  'agents:deleteFiles': (request: { conversationIds: string[] }) => IpcStatusResult<void>
  /** A plan that Claude has written into its own folder. */
  'agents:readPlanFile': (request: { path: string }) => IpcStatusResult<{ path: string, content: string }>
  'agents:readAdapters': () => IpcStatusResult<ACPAdapterRuntimeInfo[]>
  'agents:updateAdapters': (request: { terminateActiveSessions?: boolean }) => IpcStatusResult<ACPAdapterUpdateResult>
  /** With an error there may be data, too: what could still be found out. */
  'agents:fetchProviderStatus': (request: { agentId: UsageAgentId }) => IpcStatusResult<ProviderStatusResult>
}

export interface AgentsEvents {
  'agents:streamUpdate': ACPStreamUpdate
  'agents:permissionRequest': ACPPermissionRequest
  /** The agent no longer waits for the user's answer. */
  'agents:permissionEnd': { sessionId: string, requestId: string }
  'agents:sessionEnded': ACPSessionEndedEvent
}
