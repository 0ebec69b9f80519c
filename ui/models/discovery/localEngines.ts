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
  /** Their mean, from 0 to 100. */
  localPercent: number
  remotePercent: number
  /** Those that have failed or broken off, until the user tries again or closes them. */
  localFailed: number
  remoteFailed: number
}

/** An engine of this machine, as those see it who call its models. */
export interface ModelServer {
  /** As users know it. */
  name: string
  /** Where it is started: the message key of a section of the settings. */
  section: string
  /** Ends when it has started, restarted or failed to; at once where nothing of it was going on. Answers whether there was. */
  untilSettled: () => Promise<boolean>
  /** Asked anew. One that is too busy to answer runs as well. */
  isRunning: () => Promise<boolean>
  /** For all its models, where a conversation has none of its own. */
  modelParams?: () => Record<string, unknown> | undefined
  /** So many chats share the context of a model. */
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
  /** The engine to which a provider leads; nothing for all that is elsewhere. */
  findModelServer: (provider: ServedProvider) => Promise<ModelServer | undefined>
}

declare module '#ui/core/room.ts' {
  interface Answers { localEngines: () => LocalEngines }
}

/** Without their room they list nothing. */
export const localEngines = (): LocalEngines | undefined => answerOf('localEngines')?.()
