import type { ACPAgentId } from '../agents/agentIds.ts'
import type { ACPConfigOption } from '../agents/configOptions.ts'
import type { ACPAvailableCommand, ACPPermissionRequest, ACPStreamUpdate } from '../agents/sessionEvents.ts'
import type { ACPSessionMode } from '../agents/sessionModes.ts'
import type { IpcStatusResult } from './statusResult.ts'

export interface ACPAgentInfo {
  id: ACPAgentId
  name: string
  isInstalled: boolean
  version?: string
  warnings: { type: 'version_detection_failed', message: string }[]
}

/** A session as the agent has it now. */
export interface ACPSessionInfo {
  id: string
  agentId: ACPAgentId
  agentName: string
  workspacePath: string
  createdAt: number
  promptCapabilities?: { image?: boolean, audio?: boolean, embeddedContext?: boolean }
  configOptions: ACPConfigOption[]
  modeState: { availableModes: ACPSessionMode[], currentModeId: string | null }
  availableCommands: ACPAvailableCommand[]
  /** Why the wanted mode is not in force. The agent gets no prompt until one is chosen. */
  modeProblem?: string
}

export interface CreateSessionRequest {
  agentId: ACPAgentId
  /** Without one the agent works in a folder of the program's. */
  workspacePath?: string
  conversationId?: string
  model?: string
  /** Without one the agent asks before it acts, if it has such a mode. */
  initialModeId?: string
}

export interface SendPromptRequest {
  sessionId: string
  prompt: string
  /** Content blocks of the agents' protocol. */
  attachments?: unknown[]
}

/** A turn lasts until this answer. */
export interface SendPromptAnswer { stopReason: string | null, usage?: unknown }

export interface ACPSessionEndedEvent {
  sessionId: string
  /** Its agent was ended to make room or because it did not stop, or ended by itself. */
  reason: 'pool_eviction' | 'process_exited'
}

/** 401 means that the user is not signed in at the agent. */
export interface AgentsRequests {
  'agents:detect': (request: { forceRefresh?: boolean }) => IpcStatusResult<ACPAgentInfo[]>
  'agents:createSession': (request: CreateSessionRequest) => IpcStatusResult<ACPSessionInfo>
  'agents:sendPrompt': (request: SendPromptRequest) => IpcStatusResult<SendPromptAnswer>
  'agents:cancelGeneration': (request: { sessionId: string }) => IpcStatusResult<void>
  'agents:respondToPermission': (request: { sessionId: string, requestId: string, optionId: string }) => IpcStatusResult<void>
  'agents:setSessionMode': (request: { sessionId: string, modeId: string }) => IpcStatusResult<ACPSessionInfo>
  'agents:setSessionModel': (request: { sessionId: string, modelId?: string, reasoning?: string }) => IpcStatusResult<ACPSessionInfo>
  'agents:terminateSession': (request: { sessionId: string }) => IpcStatusResult<void>
}

export interface AgentsEvents {
  'agents:streamUpdate': ACPStreamUpdate
  'agents:permissionRequest': ACPPermissionRequest
  /** Nobody waits for the answer any more. */
  'agents:permissionEnd': { sessionId: string, requestId: string }
  'agents:sessionEnded': ACPSessionEndedEvent
}
