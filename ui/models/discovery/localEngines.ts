import type { Result } from '#ui/core/result.ts'
import type { ModelPurposes } from '#ui/data/schema/modelInfo.ts'
import type { LanguageModelProvider } from '../providers/languageModelProvider.ts'
import { answerOf } from '#ui/core/room.ts'

/** A model that an engine of this machine has installed. */
export interface InstalledModel {
  id: string
  name: string
  purpose?: ModelPurposes
  details?: Record<string, unknown>
}

/** Downloads of engines and models that go on: to this machine, and to servers elsewhere. */
export interface InstallSummary {
  local: number
  remote: number
  /** The mean progress of the local downloads, from 0 to 100. */
  localPercent: number
  remotePercent: number
  /** Downloads that have failed or broken off, until the user tries again or closes them. */
  localFailed: number
  remoteFailed: number
}

/** An engine of this machine, as the callers of its models see it. */
export interface ModelServer {
  /** The name that users know. */
  name: string
  /** The section of the settings that starts the engine, as a message key. */
  section: string
  /** Ends when the engine has started, restarted or failed to; at once if nothing was under way. Answers whether something has changed: an engine may mend the failure that it is told of. */
  untilSettled: (failure?: unknown) => Promise<boolean>
  /** Asks the engine each time. One that is too busy to answer counts as running. */
  isRunning: () => Promise<boolean>
  /** The parameters of all the engine's models, where a conversation has none of its own. */
  modelParams?: () => Record<string, unknown> | undefined
  /** How many chats share the context of a model. */
  chatsAtOnce?: () => number | undefined
}

/** What tells whether an engine serves a provider. */
export interface ServedProvider { metadata: Pick<LanguageModelProvider['metadata'], 'providerId' | 'extras'> }

/** What the local engines tell about their models, and do for other rooms. */
export interface LocalEngines {
  isLocalAIInstalled: () => Promise<boolean>
  listMlxModels: () => Promise<InstalledModel[]>
  /** Names and aliases of one coding service compare equal afterwards. */
  normalizeZivuServiceName: (name: string) => string
  /** Signs a coding service out of the CLI proxy. */
  disconnectService: (name: string) => Promise<unknown>
  /** Deletes a model from its Ollama server. */
  uninstallModel: (modelId: string, provider: LanguageModelProvider) => Promise<Result<unknown>>
  /** Reactive. */
  activeInstallSummary: () => InstallSummary
  /** The engine of this machine that a provider leads to, if any. */
  findModelServer: (provider: ServedProvider) => Promise<ModelServer | undefined>
}

declare module '#ui/core/room.ts' {
  interface Answers { localEngines: () => LocalEngines }
}

/** Undefined while no room for engines is open. */
export const localEngines = (): LocalEngines | undefined => answerOf('localEngines')?.()
