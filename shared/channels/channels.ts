/*
 * Joins the channel maps of the program's areas into three: requests, one-way messages and events.
 * The helper types at the end derive names, arguments and answers from them, so a channel added to
 * an area's interface is known here at once, while a new area must be imported and put into the
 * `extends` lists. Two areas that declare one name with different types in the same map do not
 * compile. Nothing here exists at run time.
 */
import type { AgentsEvents, AgentsRequests } from './agents.ts'
import type { AppUpdaterEvents, AppUpdaterMessages } from './appUpdater.ts'
import type { ArtifactsEvents, ArtifactsMessages, ArtifactsRequests } from './artifacts.ts'
import type { CaptureRequests } from './capture.ts'
import type { CLIProxyEvents, CLIProxyMessages, CLIProxyRequests } from './cliProxy.ts'
import type { EditorsRequests } from './editors.ts'
import type { KnowledgeEvents, KnowledgeMessages, KnowledgeRequests } from './knowledge.ts'
import type { LlamaCppEvents, LlamaCppMessages, LlamaCppRequests } from './llamaCpp.ts'
import type { LocalAIEvents, LocalAIMessages, LocalAIRequests } from './localAI.ts'
import type { MenuEvents, MenuRequests } from './menu.ts'
import type { MLXEvents, MLXMessages, MLXRequests } from './mlx.ts'
import type { ModelHubEvents, ModelHubRequests } from './modelHub.ts'
import type { NetworkEvents, NetworkMessages, NetworkRequests } from './network.ts'
import type { PairingRequests } from './pairing.ts'
import type { ReadingMessages, ReadingRequests } from './reading.ts'
import type { ShellEvents, ShellMessages, ShellRequests } from './shell.ts'
import type { SignInEvents, SignInRequests } from './signIn.ts'
import type { SkillsRequests } from './skills.ts'
import type { SystemMessages, SystemRequests } from './systemInfo.ts'
import type { ToolsMessages, ToolsRequests } from './tools.ts'
import type { WebdataMessages, WebdataRequests } from './webdata.ts'
import type { WorkspaceArchiveRequests } from './workspaceArchives.ts'
import type { WorkspaceFilesRequests } from './workspaceFiles.ts'
import type { WorkspaceGitRequests } from './workspaceGit.ts'
import type { WorkspaceStorageEvents, WorkspaceStorageRequests } from './workspaceStorage.ts'

/** Channels that answer: name → the handler's signature, as the page sees it. */
export interface Requests
  extends
  ShellRequests,
  AgentsRequests,
  ArtifactsRequests,
  CaptureRequests,
  CLIProxyRequests,
  EditorsRequests,
  KnowledgeRequests,
  LlamaCppRequests,
  LocalAIRequests,
  MenuRequests,
  MLXRequests,
  ModelHubRequests,
  NetworkRequests,
  PairingRequests,
  ReadingRequests,
  SignInRequests,
  SkillsRequests,
  SystemRequests,
  ToolsRequests,
  WebdataRequests,
  WorkspaceArchiveRequests,
  WorkspaceFilesRequests,
  WorkspaceGitRequests,
  WorkspaceStorageRequests
{}

/** One-way messages from the page: name → the listener's signature. */
export interface Messages extends
  ShellMessages, AppUpdaterMessages, ArtifactsMessages, CLIProxyMessages, KnowledgeMessages, LlamaCppMessages, LocalAIMessages, MLXMessages,
  NetworkMessages, ReadingMessages, SystemMessages, ToolsMessages, WebdataMessages {}

/** Events from the desktop process: name → payload. */
export interface Events
  extends
  ShellEvents,
  AgentsEvents,
  AppUpdaterEvents,
  ArtifactsEvents,
  CLIProxyEvents,
  KnowledgeEvents,
  LlamaCppEvents,
  LocalAIEvents,
  MenuEvents,
  MLXEvents,
  ModelHubEvents,
  NetworkEvents,
  SignInEvents,
  WorkspaceStorageEvents
{}

export type RequestChannel = keyof Requests & string
/**
 * Keys written as constants count by their value: `[APP_UPDATER_IPC_CHANNELS.CHECK]` gives
 * 'appUpdater:checkForUpdates'.
 */
export type MessageChannel = keyof Messages & string
/**
 * Events map to payloads and not to functions, so `Events[C]` is the payload itself and needs no
 * helper like those below.
 */
export type EventChannel = keyof Events & string

/**
 * A tuple, to be spread into a call: for 'agents:stopStart' it is `[request: { startId: string
 * }]`, for 'agents:readAdapters' it is empty.
 */
export type RequestArgs<C extends RequestChannel> = Parameters<Requests[C]>
/**
 * `Awaited` lets a signature name its answer with or without a promise; 'agents:stopStart' gives
 * `IpcStatusResult<void>` either way.
 */
export type RequestAnswer<C extends RequestChannel> = Awaited<ReturnType<Requests[C]>>
/**
 * Optional parameters stay optional: 'appUpdater:checkForUpdates' may be sent with no argument or
 * with its options.
 */
export type MessageArgs<C extends MessageChannel> = Parameters<Messages[C]>
