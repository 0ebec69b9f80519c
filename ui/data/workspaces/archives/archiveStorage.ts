import type { UnpackedFolder } from '#shared/channels/workspaceArchives.ts'
import { isNativeWorkspaceStorageAvailable } from '#ui/data/database/nativeDatabase.ts'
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

/** How archives are made and read, in each of the two places where workspaces are kept. */
export interface ArchiveStorage {
  /** The named workspaces or all, with further files by their paths in the archive. */
  pack: (slugs?: string[], added?: Record<string, string>) => Promise<Blob>
  open: (archive: Blob) => Promise<OpenedArchive>
  clear: () => Promise<void>
}

export const archiveStorage = (): ArchiveStorage => isNativeWorkspaceStorageAvailable() ? nativeArchives : browserArchives
