import type { InstalledLocalModel, LlamaCppModelConfigs } from '#shared/engines/llamaCpp.ts'

/** What the work on model files needs of the rest of the engine. */
export interface ModelsEngine {
  modelsFolder: () => string
  /** The same, for what adds models. Fails while the folder is away. */
  openModelsFolder: () => Promise<string>
  /** Looks through the folder anew each time. */
  listModels: () => Promise<Pick<InstalledLocalModel, 'id' | 'path' | 'isEmbedding' | 'mmprojPath'>[]>
  /** The template in the model's own header. */
  readChatTemplate: (path: string) => Promise<string | undefined>
  /** Drops what is stored of a model that is gone. */
  forgetModel: (modelId: string) => void
  updateModelConfigs: (configs: LlamaCppModelConfigs) => Promise<unknown>
  /** Writes down anew which models the server offers, and lets it read that. */
  refreshModels: () => Promise<unknown>
  /** Starts the server if it is installed and does not run. */
  startIfStopped: () => Promise<unknown>
}
