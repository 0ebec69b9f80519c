/*
 * Gathers SQLite files that may hold lost workspaces and gives them one shape, whether the desktop
 * process found them or the user picked them in a browser. Their full bytes are handed over only
 * when loadBytes is called. Picked files are inspected by importing each into a scratch database,
 * which is deleted again after use.
 */
import type { DatabaseDescription, LostWorkspaceFile } from '#shared/channels/workspaceArchives.ts'
import type { DatabaseBackend } from '#ui/data/database/databaseBackend.ts'
import type { FoundFile } from './lostWorkspaces.ts'
import { decodeBytes, hasSqliteHeader, hasVornWorkspaceMarkers } from '#shared/sqliteFiles.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { normalizeNativeBinaryPayload } from '#ui/data/database/binaryPayload.ts'
import { openBrowserDatabase } from '#ui/data/database/browserDatabase.ts'
import { describeBrowserDatabase } from '#ui/data/workspaces/archives/browserArchives.ts'
import { fullWorkspaceDbPath } from '#ui/data/workspaces/workspacePaths.ts'

/**
 * Just these first bytes are read to test a picked file, so a large file of another kind is passed
 * over without being loaded. hasVornMarkers likewise speaks of this part alone.
 */
const HEAD = 65_536
/**
 * Every inspection uses this one path, so scanPickedFiles finishes with one file before it turns
 * to the next.
 */
const SCRATCH_PATH = 'lost-found/inspection.db'

/** Where the desktop process searches: in a folder, or where the program keeps its data. What workspaces use is not lost. */
export async function scanOnDesktop(slugs: string[], folder?: string): Promise<FoundFile[]> {
  const { sendAndReceive } = requireDesktopApi()
  const files: LostWorkspaceFile[] = folder ? await sendAndReceive('lostWorkspaces:scanCustom', { root: folder }) : await sendAndReceive('lostWorkspaces:scan')
  const inUse = await Promise.all(slugs.map(slug => sendAndReceive('workspaceStorage:resolvePath', { path: fullWorkspaceDbPath(slug) })))
  return files
    .filter(({ path }) => !inUse.includes(path))
    .map(file => ({ ...file, loadBytes: async () => normalizeNativeBinaryPayload(await sendAndReceive('lostWorkspaces:readFile', { path: file.path })) }))
}

/** The files of a folder that the user has picked in a browser. */
export async function scanPickedFiles(picked: File[]): Promise<FoundFile[]> {
  const found: FoundFile[] = []
  for (const file of picked) {
    const head = new Uint8Array(await file.slice(0, HEAD).arrayBuffer())
    if (!hasSqliteHeader(head))
      continue
    found.push({
      path: file.webkitRelativePath || file.name,
      size: file.size,
      mtimeMs: file.lastModified,
      hasVornMarkers: hasVornWorkspaceMarkers(decodeBytes(head)),
      workspaces: await inCopy(file, async (_, { workspaces }) => workspaces),
      // Hands over an export of the imported copy, not the picked file's own bytes.
      loadBytes: () => inCopy(file, async copy => new Uint8Array(await (await copy.exportFile()).arrayBuffer())),
    })
  }
  return found
}

/** The copy has nothing that its schema would run. */
async function inCopy<T>(file: File, work: (copy: DatabaseBackend, description: DatabaseDescription) => Promise<T>): Promise<T> {
  const copy = openBrowserDatabase(SCRATCH_PATH)
  try {
    await copy.importFile(await file.arrayBuffer())
    // The await matters: without it the copy would be deleted while the work on it is still
    // running.
    return await work(copy, await describeBrowserDatabase(SCRATCH_PATH))
  }
  finally {
    await copy.deleteFile()
  }
}
