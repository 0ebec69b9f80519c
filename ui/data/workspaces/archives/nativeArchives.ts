import type { ArchiveStorage, OpenedArchive, PackRequest } from './archiveStorage.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { generateId } from '#ui/core/generateId.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { downloadFromAddress } from '#ui/core/system/downloads.ts'
import { resolveWorkspaceStorageMode } from '../../database/openDatabaseBackend.ts'
import { writeNativeFileBytes } from '../../files/nativeFiles.ts'
import { fullWorkspaceDbPath } from '../workspacePaths.ts'
import { listBrowserWorkspaces, readBrowserWorkspace, removeBrowserWorkspaces } from './browserArchives.ts'

const ask: NonNullable<typeof globalThis.desktopApi>['sendAndReceive'] = (channel, ...args) => requireDesktopApi().sendAndReceive(channel, ...args)

async function discard(id: string): Promise<void> {
  await ask('workspaceArchives:discard', { id }).catch(error => logWarn('Failed to remove temporary restore data', id, error))
}

/** Runs work on an archive. When it is stopped or fails, the desktop process drops the archive, too. */
async function inArchive<T>(work: (id: string) => Promise<T>, signal?: AbortSignal): Promise<T> {
  const id = generateId()
  const stop = () => void discard(id)
  signal?.addEventListener('abort', stop)
  try {
    return await work(id)
  }
  catch (error) {
    await discard(id)
    // An error that the user's stop has caused is reported as that stop.
    signal?.throwIfAborted()
    throw error
  }
  finally {
    signal?.removeEventListener('abort', stop)
  }
}

function pack({ fileName, slugs, without, added = {}, signal }: PackRequest): Promise<string[]> {
  return inArchive(async (id) => {
    const add = (path: string, content: string | Blob) => writeNativeFileBytes(`archives/${id}/added/${path}`, content)
    for (const [path, text] of Object.entries(added))
      await add(path, text)
    // Workspaces that still lie in the browser's storage.
    const left: string[] = []
    for (const slug of await listBrowserWorkspaces()) {
      if ((slugs?.includes(slug) ?? true) && await resolveWorkspaceStorageMode(fullWorkspaceDbPath(slug)) === 'opfs')
        left.push(slug)
    }
    for (const slug of left) {
      for await (const { path, file } of readBrowserWorkspace(slug))
        await add(`${slug}/${path}`, file)
    }
    const address = await ask('workspaceArchives:pack', { id, slugs: slugs?.filter(slug => !left.includes(slug)), without })
    signal?.throwIfAborted()
    // The browser itself writes the file to the disk: the page has no room for a large archive.
    downloadFromAddress(address, fileName)
    const unreadable = await ask('workspaceArchives:fetched', { id })
    await discard(id)
    return unreadable
  }, signal)
}

function open(archive: Blob, signal?: AbortSignal): Promise<OpenedArchive> {
  return inArchive(async (id) => {
    const answer = await fetch(await ask('workspaceArchives:upload', { id, size: archive.size }), { method: 'PUT', body: archive, signal })
    if (!answer.ok)
      throw new Error(await answer.text())
    const folders = await ask('workspaceArchives:unpack', { id })
    signal?.throwIfAborted()
    return {
      folders,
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
  }, signal)
}

/** Archives are packed and unpacked by the desktop process: the page only hands over the file. */
export const nativeArchives: ArchiveStorage = {
  pack,
  open,
  async clear() {
    // The desktop process comes first: it may refuse, and then nothing is gone.
    const { remains } = await ask('workspaceStorage:fileDelete', { path: 'workspaces', recursive: true })
    await removeBrowserWorkspaces()
    return remains
  },
}
