import type { FileContent } from './opfsFiles.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { normalizeNativeBinaryPayload } from '../database/binaryPayload.ts'

/** Files that the desktop process keeps, by their logical paths. A large one need not fit into memory. */
export async function readNativeFile(path: string): Promise<Blob | Uint8Array<ArrayBuffer>> {
  const answer = await requireDesktopApi().sendAndReceive('workspaceStorage:fileRead', { path })
  if ('address' in answer) {
    const file = await fetch(answer.address)
    // The address has expired: the browser fetches only a few files at once, and the others wait.
    if (file.status === 404)
      return readNativeFile(path)
    if (!file.ok)
      throw new Error(`The file cannot be read (${file.status})`)
    return file.blob()
  }
  return normalizeNativeBinaryPayload('data' in answer ? answer.data : undefined)
}

/** A larger message would keep the page busy while it is sent. */
const MAX_MESSAGE = 256 * 1024

export async function writeNativeFileBytes(path: string, data: FileContent): Promise<void> {
  const content = data instanceof Blob ? data : new Blob([data])
  if (content.size <= MAX_MESSAGE)
    return void await requireDesktopApi().sendAndReceive('workspaceStorage:fileWrite', { path, data: new Uint8Array(await content.arrayBuffer()) })
  const answer = await fetch(await requireDesktopApi().sendAndReceive('workspaceStorage:fileUpload', { path }), { method: 'PUT', body: content })
  if (!answer.ok)
    throw new Error(await answer.text())
}

export async function copyNativeFile(sourcePath: string, destinationPath: string): Promise<void> {
  await requireDesktopApi().sendAndReceive('workspaceStorage:fileCopy', { sourcePath, destinationPath })
}
