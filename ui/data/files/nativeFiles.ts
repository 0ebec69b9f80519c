import type { FileContent } from './opfsFiles.ts'
import pLimit from 'p-limit'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { normalizeNativeBinaryPayload } from '../database/binaryPayload.ts'

const ask = (path: string) => requireDesktopApi().sendAndReceive('workspaceStorage:fileRead', { path })

/** The browser has six connections to the desktop process. Files from a slow disk must leave some to prompts, which are sent the same way. */
const fourAtOnce = pLimit(4)

async function fetchFile(path: string, address: string): Promise<Blob> {
  let file = await fetch(address)
  if (file.status === 404) {
    // The address has expired while the file waited for its turn.
    const answer = await ask(path)
    file = 'address' in answer ? await fetch(answer.address) : file
  }
  if (!file.ok)
    throw new Error(`The file cannot be read (${file.status})`)
  return file.blob()
}

/** Files that the desktop process keeps, by their logical paths. A large one need not fit into memory. */
export async function readNativeFile(path: string): Promise<Blob | Uint8Array<ArrayBuffer>> {
  const answer = await ask(path)
  if ('address' in answer)
    return fourAtOnce(() => fetchFile(path, answer.address))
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
