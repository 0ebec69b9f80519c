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
  /** Further models come beside it. */
  isBeingInstalled: () => boolean
  /** Asks the desktop process for its state and its models. */
  refresh: () => Promise<Result<unknown>>

  /** What it would fetch for a model of the catalogue; `storage` is its size as text. */
  findFormat: (formats: LocalModel['formats']) => Pick<ModelToInstall, 'reference' | 'projector'> & { storage?: string } | undefined
  /** Which repositories of the public hub it can use: those with files to choose from, or whole ones. */
  hubFormat: 'gguf' | 'mlx'
  listInstalled: () => InstalledModel[]
  /** The id of the installed model that a reference names. */
  findInstalled: (reference: string) => string | undefined
  /**
   * Installs the engine first where it is missing; its job tells how it goes on. Ends with the download and answers
   * whether the model is there. One that was cancelled is not, and neither is one of which the engine's own setup will tell.
   */
  install: (model: ModelToInstall) => Promise<Result<boolean>>
  uninstall: (modelId: string) => Promise<Result<unknown>>
  /** Brings the open workspace in step, so that chats find all models as the user has set them. */
  checkModels: () => Promise<unknown>
  /** The key of a message on how such a template is written, where it is not the usual form. */
  chatTemplateHelp?: string
  /** For an engine that reads and writes templates only while it runs. */
  start?: () => Promise<Result<unknown>>
  readChatTemplate: (modelId: string) => Promise<string>
  writeChatTemplate: (modelId: string, text: string) => Promise<void>
  /** For models that the user has already: a GGUF file, or a folder with safetensors. */
  importFile?: ModelImport
  importFolder?: ModelImport
}

/** As far as the editor of a model asks it: a server elsewhere has less to offer. */
export type ModelKeeper = Partial<Pick<LocalEngine, 'checkModels' | 'isRunning' | 'start' | 'readChatTemplate' | 'writeChatTemplate' | 'chatTemplateHelp'>>

/** A file or folder that the user has chosen: by its path, or itself where there is no desktop process to read it. */
export type ModelSource = { name: string, isFolder: boolean } & ({ path: string } | { files: File[] })

/** Without a percentage nobody knows for how long it goes on. One that can be cancelled heeds its signal. */
export interface ImportProgress { step: string, percent?: number, canCancel?: boolean }

/** Hears what is being done. */
export type ImportTeller = (progress: ImportProgress) => void

/** Tells whether the model is new here, or what else there is to say; nothing when the engine cannot use it and another one is to be asked. */
export type ModelImport = (path: string, tell: ImportTeller, signal: AbortSignal) => Promise<Result<{ isNew: boolean, message?: string } | undefined>>
