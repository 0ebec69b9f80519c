import type { UnpackedFolder } from '#shared/channels/workspaceArchives.ts'
import { additions } from '#ui/core/room.ts'
import { isNativeWorkspaceStorageAvailable } from '../../database/nativeDatabase.ts'
import { browserArchives } from './browserArchives.ts'
import { nativeArchives } from './nativeArchives.ts'

declare module '#ui/core/room.ts' {
  interface Room {
    /** Stores what the screen shows and no row has yet, before whole workspaces are packed. */
    beforePacking?: (() => Promise<unknown>)[]
  }
}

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
  /** The name under which the archive is offered as a download. */
  fileName: string
  /** When it is missing, all workspaces are packed. */
  slugs?: string[]
  /** Workspaces that are left out when all are packed. */
  without?: string[]
  /** Further files by their paths in the archive. */
  added?: Record<string, string>
  signal?: AbortSignal
}

/** How archives are made and read, in each of the two places where workspaces are kept. An aborted signal leaves nothing behind. */
export interface ArchiveStorage {
  /** Answers which files could not be read and are missing in the archive. */
  pack: (request: PackRequest) => Promise<string[]>
  open: (archive: Blob, signal?: AbortSignal) => Promise<OpenedArchive>
  /** Deletes all workspaces. Answers why something stays. */
  clear: () => Promise<string[]>
}

export const archiveStorage = (): ArchiveStorage => isNativeWorkspaceStorageAvailable() ? nativeArchives : browserArchives

/** What cannot be stored must not keep anybody from a backup. */
export async function packWorkspaces(request: PackRequest): Promise<string[]> {
  await Promise.allSettled(additions('beforePacking').map(store => store()))
  return archiveStorage().pack(request)
}
