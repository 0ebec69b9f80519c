import type { ContentBlock, Prompt, Resource, Tool } from '@modelcontextprotocol/sdk/types.js'
import type { McpServerConfig } from '../tools/mcpServerConfig.ts'
import type { ToolCommandPath } from '../tools/toolCommandPath.ts'

/** Within one session each id names one server. A chat's are `<tool>:<toolset>`: the same tool may run with two accounts. */
export type SessionServerConfig = McpServerConfig & { toolId: string }

/** A request that names itself can be called off with `tools:stopRequest`. */
interface Stoppable { requestId?: string }

export interface McpListRequest extends Stoppable {
  serverConfigs: SessionServerConfig[]
  commandPaths?: ToolCommandPath[]
  /** Without one a new session begins. */
  sessionId?: string | null
  /** Without this the session's servers that are not listed again are ended. */
  keepsOthers?: boolean
  /** Milliseconds after which it answers without the servers that are not ready. They go on starting. */
  patience?: number
}

export interface McpServerCatalog { toolId: string, tools: Tool[], prompts: Prompt[], resources: Resource[] }

export interface McpServerFailure {
  toolId: string
  message: string
  /** The server wants a login first. */
  needsLogin?: boolean
  /** Only `patience` has run out: the server goes on starting. */
  isStarting?: boolean
}

export interface McpToolsListResult {
  /** 500 only when nothing could be listed at all, with a `message`. */
  status: number
  sessionId: string
  servers: McpServerCatalog[]
  /** Servers that did not start, did not answer or could not be listed; the others work. */
  failures?: McpServerFailure[]
  message?: string
}

export interface McpToolUseRequest extends Stoppable {
  sessionId: string
  toolId: string
  functionName: string
  toolArgs?: Record<string, unknown>
}

/** `body` with status 200, also when the tool itself reports an error, which `isError` tells; else `error`. */
export interface McpToolUseResult { status: number, body?: ContentBlock[], isError?: boolean, error?: string }

interface OAuthRequest { serverConfig: McpServerConfig }

/** "incomplete": a login was begun and given up, or did not open the server. */
export type OAuthState = 'unauthorized' | 'in_flight' | 'incomplete' | 'authorized'

export interface OAuthCheck {
  state: OAuthState
  hasTokens: boolean
  hasVerifier: boolean
  lastAuthUrl?: string
  /** Whether the server takes the login; absent when it could not be asked. */
  verified?: boolean
}

export interface OAuthAnswer { status: number, message: string }

/** How a login has ended, for the user's browser: titles and what stands below them. */
export const LOGIN_TEXTS = ['complete', 'close', 'failed', 'denied', 'more', 'moreHelp', 'unverified', 'unverifiedHelp'] as const
export type LoginTexts = Record<typeof LOGIN_TEXTS[number], string>

/** Runtimes that answered, by the command's name. */
export type ToolFeatures = Record<string, { version: string, path: string }>

export interface RemoteConnectorRequest {
  token: string
  rememberToken: boolean
  enableTunneling: boolean
  /** Where the program is served for browsers: only pages from there are answered. */
  webPage?: string
}

export interface RemoteConnectorStarted { localUrl: string, port: number, token: string, tunnelUrl?: string }

export interface RemoteConnectorFailure { status: 500, message: string, errorType: 'service' | 'tunneling' }
export type RemoteConnectorAnswer = { status: 200, data: RemoteConnectorStarted } | RemoteConnectorFailure

export interface RemoteConnection {
  localUrl: string
  token: string
  enableTunneling: boolean
  /** The next start of the program starts it too, as its token is remembered. */
  autoConnect: boolean
  startedAt: string
  tunnelUrl?: string
  webPage?: string
}

export interface ToolsRequests {
  'tools:listTools': (request: McpListRequest) => McpToolsListResult
  'tools:useTool': (request: McpToolUseRequest) => McpToolUseResult
  'getToolFeatures': (commandPaths?: ToolCommandPath[]) => ToolFeatures

  /** Opens the login in the system's browser. */
  'tools:authorizeTool': (request: OAuthRequest) => OAuthAnswer
  'tools:oauth:status': (request: OAuthRequest) => { status: number, body: Pick<OAuthCheck, 'lastAuthUrl' | 'hasVerifier'> }
  'tools:oauth:reopen': (request: OAuthRequest) => OAuthAnswer
  'tools:oauth:finish': (request: OAuthRequest & { code: string }) => OAuthAnswer & { state: OAuthState }
  'tools:oauth:reset': (request: OAuthRequest) => OAuthAnswer
  'tools:oauth:check': (request: OAuthRequest) => { status: number, body: OAuthCheck }

  /** 404 while the companion server does not run, with the reason if it was to start. */
  'tools:getRemoteConnectionInfo': () => { status: 200, data: RemoteConnection } | { status: 404, failure?: RemoteConnectorFailure }
  'tools:becomeRemoteConnector': (request: RemoteConnectorRequest) => RemoteConnectorAnswer
  'tools:stopBeingRemoteConnector': () => OAuthAnswer
}

export interface ToolsMessages {
  /** Ends a listing or a call by its `requestId`; the server stays open. */
  'tools:stopRequest': (requestId: string) => void
  /** In the program's language. */
  'tools:setLoginTexts': (texts: LoginTexts) => void
  /** Ends all servers of a session. */
  'tools:endSession': (sessionId: string) => void
  /** Ends the servers of deleted tools or toolsets in all chats, each after its last call. */
  'tools:endServersOf': (ids: string[]) => void
}
