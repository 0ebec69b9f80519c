import type { LostWorkspaceFile } from '#shared/channels/workspaceArchives.ts'
import type { FoundFile } from './lostWorkspaces.ts'
import { decodeBytes, hasSqliteHeader, hasVornWorkspaceMarkers } from '#shared/sqliteFiles.ts'
import { fullWorkspaceDbPath } from '#ui/core/constants/workspaces.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { normalizeNativeBinaryPayload } from '#ui/data/database/binaryPayload.ts'
import { openBrowserDatabase } from '#ui/data/database/browserDatabase.ts'
import { describeBrowserDatabase } from '#ui/data/workspaces/archives/browserArchives.ts'

const HEAD = 65_536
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
    const scratch = openBrowserDatabase(SCRATCH_PATH)
    try {
      await scratch.importFile(await file.arrayBuffer())
      const { workspaces } = await describeBrowserDatabase(SCRATCH_PATH)
      found.push({
        path: file.webkitRelativePath || file.name,
        size: file.size,
        mtimeMs: file.lastModified,
        hasVornMarkers: hasVornWorkspaceMarkers(decodeBytes(head)),
        workspaces,
        loadBytes: async () => new Uint8Array(await file.arrayBuffer()),
      })
    }
    finally {
      await scratch.deleteFile()
    }
  }
  return found
}
