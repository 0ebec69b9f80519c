import type { Component } from 'vue'
import type { ModelEngine } from '#shared/engines/modelDownload.ts'
import type { Result } from '#ui/core/result.ts'
import type { Lazy } from '#ui/core/room.ts'
import type { LocalModel } from '#ui/models/localCatalogue/localModelsCatalogue.ts'
import type { InstalledModel } from './installedModel.ts'

export interface ModelToInstall {
  /** What the engine fetches: a repository of the public hub, one of its files, that file's address, or a tag of Ollama's library. */
  reference: string
  label: string
  /** The file that lets the model see pictures, by its path in the repository. */
  projector?: string
  /** In bytes, where it is known. */
  size?: number
}

/** An engine that this program can install and run, and the models that it has. All that answers at once is reactive. */
export interface LocalEngine {
  id: ModelEngine
  /** Its page in the settings. */
  panel: Lazy<Component>
  isRunning: () => boolean
  /** Unknown until the desktop process has answered. */
  isInstalled: () => boolean | undefined
  /** Further models can be requested meanwhile. */
  isBeingInstalled: () => boolean
  /** Asks the desktop process for its state and its models. */
  refresh: () => Promise<Result<unknown>>

  /** What the engine would download for a model of the catalogue; `storage` is its size as text. */
  findFormat: (formats: LocalModel['formats']) => Pick<ModelToInstall, 'reference' | 'projector'> & { storage?: string } | undefined
  /** Which repositories of the public hub it can use: those with files to choose from, or whole ones. */
  hubFormat: 'gguf' | 'mlx'
  listInstalled: () => InstalledModel[]
  /** The id of the installed model that a reference names. */
  findInstalled: (reference: string) => string | undefined
  /**
   * Installs the engine first if it is missing; a job shows the progress. Returns after the download whether
   * the model is there: false if it was cancelled, or if the engine's own setup will tell the end.
   */
  install: (model: ModelToInstall) => Promise<Result<boolean>>
  uninstall: (modelId: string) => Promise<Result<unknown>>
  /** Brings the open workspace in step, so that chats find all models as the user has set them. */
  checkModels: () => Promise<unknown>
  /** The key of a message that explains how templates are written, if not in the usual form. */
  chatTemplateHelp?: string
  /** For an engine that reads and writes templates only while it runs. */
  start?: () => Promise<Result<unknown>>
  readChatTemplate: (modelId: string) => Promise<string>
  writeChatTemplate: (modelId: string, text: string) => Promise<void>
  /** For models that the user has already: a GGUF file, or a folder with safetensors. */
  importFile?: ModelImport
  importFolder?: ModelImport
}

/** What the editor of a model needs of an engine; a server elsewhere offers less. */
export type ModelKeeper = Partial<Pick<LocalEngine, 'checkModels' | 'isRunning' | 'start' | 'readChatTemplate' | 'writeChatTemplate' | 'chatTemplateHelp'>>

/** A file or folder that the user has chosen: by its path, or itself where there is no desktop process to read it. */
export type ModelSource = { name: string, isFolder: boolean } & ({ path: string } | { files: File[] })

/** Without `percent` the end is unknown. With `canCancel` the import heeds its signal. */
export interface ImportProgress { step: string, percent?: number, canCancel?: boolean }

/** Is told what an import is doing. */
export type ImportTeller = (progress: ImportProgress) => void

/** Returns whether the model is new here, or a message for the user; nothing when the engine cannot use the model and another engine is to be asked. */
export type ModelImport = (path: string, tell: ImportTeller, signal: AbortSignal) => Promise<Result<{ isNew: boolean, message?: string } | undefined>>
