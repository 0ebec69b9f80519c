/*
 * Keeps the file list of each agent's folder in memory, and the files last mentioned there in
 * local storage. A read marks its folder as being read, keeps showing the old list, and then
 * replaces it with the sorted result or an error.
 */
import type { WorkspaceFileEntry } from '#shared/channels/workspaceFiles.ts'
import { useLocalStorage } from '@vueuse/core'
import { shallowReactive } from 'vue'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { logError } from '#ui/core/log/log.ts'

/** Agents make files all the time: a list this old is shown, and read anew meanwhile. */
const FRESH_FOR_MS = 10_000
const MAX_RECENT_FILES = 5
const MAX_RECENT_FOLDERS = 20

/**
 * A "readAt" of 0 means that there is no successful read to rely on.
 */
export interface Listing { files: WorkspaceFileEntry[], isReading: boolean, error?: string, readAt: number }

/**
 * Only the map's entries are tracked, not the fields within, so a change has to set a new object.
 */
const listings = shallowReactive(new Map<string, Listing>())
const recentFiles = useLocalStorage<Record<string, WorkspaceFileEntry[]>>('agentMode.recentFileMentions', {})

const { compare } = new Intl.Collator(undefined, { sensitivity: 'base' })

/** What an agent's folder holds, as far as it has been read. */
export const listingOf = (folder: string): Listing | undefined => listings.get(folder)

export async function readWorkspaceFiles(folder: string): Promise<void> {
  const known = listings.get(folder) ?? { files: [], isReading: false, readAt: 0 }
  // The absolute difference also lets a list be read anew whose time lies far ahead because the
  // clock was set back.
  if (known.isReading || Math.abs(Date.now() - known.readAt) < FRESH_FOR_MS)
    return
  // Set before the first wait, so that a second call meanwhile returns at once.
  listings.set(folder, { ...known, isReading: true })
  try {
    const files = await requireDesktopApi().sendAndReceive('workspaceFiles:listFiles', { workspacePath: folder })
    files.sort((a, b) => compare(a.fileName, b.fileName) || compare(a.relativePath, b.relativePath))
    listings.set(folder, { files, isReading: false, readAt: Date.now() })
  }
  catch (error) {
    logError('The files of an agent\'s folder could not be listed', error)
    // With 0, the next call tries again without waiting ten seconds.
    listings.set(folder, { files: [], isReading: false, error: (error as Error).message, readAt: 0 })
  }
}

export const recentFilesOf = (folder: string): WorkspaceFileEntry[] => recentFiles.value[folder] ?? []

export function rememberFile(folder: string, file: WorkspaceFileEntry): void {
  const { [folder]: files = [], ...others } = recentFiles.value
  const latest = [file, ...files.filter(({ fullPath }) => fullPath !== file.fullPath)].slice(0, MAX_RECENT_FILES)
  // The folder moves to the end, so the longest unused stand first. slice(-19) keeps the last 19
  // others, which makes 20 with this one.
  recentFiles.value = Object.fromEntries([...Object.entries(others).slice(1 - MAX_RECENT_FOLDERS), [folder, latest]])
}
