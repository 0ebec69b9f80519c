import type { ArchiveStorage, OpenedArchive } from './archiveStorage.ts'
import { fullWorkspaceDbPath } from '#ui/core/constants/workspaces.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { generateId } from '#ui/core/generateId.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { normalizeNativeBinaryPayload } from '#ui/data/database/binaryPayload.ts'
import { resolveWorkspaceStorageMode } from '#ui/data/database/openDatabaseBackend.ts'
import { writeNativeFileBytes } from '#ui/data/files/nativeFiles.ts'
import { listBrowserWorkspaces, readBrowserWorkspace, removeBrowserWorkspaces } from './browserArchives.ts'

const ask: NonNullable<typeof globalThis.desktopApi>['sendAndReceive'] = (channel, ...args) => requireDesktopApi().sendAndReceive(channel, ...args)

async function discard(id: string): Promise<void> {
  await ask('workspaceArchives:discard', { id }).catch(error => logWarn('Failed to remove temporary restore data', id, error))
}

async function pack(slugs?: string[], added: Record<string, string> = {}): Promise<Blob> {
  const id = generateId()
  const add = (path: string, content: string | Blob) => writeNativeFileBytes(`archives/${id}/added/${path}`, content)
  try {
    for (const [path, text] of Object.entries(added))
      await add(path, text)
    // Workspaces that were never taken over from the browser.
    const left: string[] = []
    for (const slug of await listBrowserWorkspaces()) {
      if ((slugs?.includes(slug) ?? true) && await resolveWorkspaceStorageMode(fullWorkspaceDbPath(slug)) === 'opfs')
        left.push(slug)
    }
    for (const slug of left) {
      for await (const { path, file } of readBrowserWorkspace(slug))
        await add(`${slug}/${path}`, file)
    }
    const size = await ask('workspaceArchives:pack', { id, slugs: slugs?.filter(slug => !left.includes(slug)) })
    const pieces: Blob[] = []
    for (let offset = 0; offset < size; offset += pieces.at(-1)!.size) {
      const piece = new Blob([normalizeNativeBinaryPayload(await ask('workspaceArchives:read', { id, offset }))])
      if (piece.size === 0)
        throw new Error('The archive ends too early')
      pieces.push(piece)
    }
    return new Blob(pieces, { type: 'application/zip' })
  }
  finally {
    await discard(id)
  }
}

async function open(archive: Blob): Promise<OpenedArchive> {
  const id = generateId()
  try {
    const answer = await fetch(await ask('workspaceArchives:upload', { id }), { method: 'PUT', body: archive })
    if (!answer.ok)
      throw new Error(await answer.text())
    return {
      folders: await ask('workspaceArchives:unpack', { id }),
      async readText(folder, name) {
        const path = `archives/${id}/unpacked/${folder}/${name}`
        if (!await ask('workspaceStorage:exists', { path }))
          return undefined
        const file = await ask('workspaceStorage:fileRead', { path, encoding: 'utf8' })
        return 'content' in file ? file.content : undefined
      },
      place: (folder, slug) => ask('workspaceArchives:place', { id, folder, slug }),
      async replaceAll(folders, keepsLocations) {
        await ask('workspaceArchives:replaceAll', { id, folders, keepsLocations })
        await removeBrowserWorkspaces()
      },
      close: () => discard(id),
    }
  }
  catch (error) {
    await discard(id)
    throw error
  }
}

/** Archives are packed and unpacked by the desktop process: the page only hands over the file. */
export const nativeArchives: ArchiveStorage = {
  pack,
  open,
  async clear() {
    // First: it may refuse, and then nothing is gone.
    await ask('workspaceStorage:fileDelete', { path: 'workspaces', recursive: true })
    await removeBrowserWorkspaces()
  },
}
