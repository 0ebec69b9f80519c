import type { UnpackedFolder } from '#shared/channels/workspaceArchives.ts'
import { isNativeWorkspaceStorageAvailable } from '../../database/nativeDatabase.ts'
import { browserArchives } from './browserArchives.ts'
import { nativeArchives } from './nativeArchives.ts'

/** An archive whose folders lie unpacked beside the workspaces. */
export interface OpenedArchive {
  folders: UnpackedFolder[]
  /** Nothing when the file is missing. */
  readText: (folder: string, name: string) => Promise<string | undefined>
  /** Makes a folder the one of a new workspace. */
  place: (folder: string, slug: string) => Promise<void>
  /** Puts the folders in the place of all workspaces. */
  replaceAll: (folders: string[], keepsLocations: boolean) => Promise<void>
  close: () => Promise<void>
}

export interface PackRequest {
  /** Under which the archive is offered as a download. */
  fileName: string
  /** All workspaces without it. */
  slugs?: string[]
  /** Workspaces that are left out of all. */
  without?: string[]
  /** Further files by their paths in the archive. */
  added?: Record<string, string>
  signal?: AbortSignal
}

/** How archives are made and read, in each of the two places where workspaces are kept. An aborted signal leaves nothing behind. */
export interface ArchiveStorage {
  /** Answers the files that could not be read and are missing. */
  pack: (request: PackRequest) => Promise<string[]>
  open: (archive: Blob, signal?: AbortSignal) => Promise<OpenedArchive>
  /** Answers why something stays. */
  clear: () => Promise<string[]>
}

export const archiveStorage = (): ArchiveStorage => isNativeWorkspaceStorageAvailable() ? nativeArchives : browserArchives
