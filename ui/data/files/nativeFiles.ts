import type { FileContent } from './opfsFiles.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { normalizeNativeBinaryPayload } from '#ui/data/database/binaryPayload.ts'

/** Files that the desktop process keeps, by their logical paths. */
export async function readNativeFileBytes(path: string): Promise<Uint8Array<ArrayBuffer>> {
  const answer = await requireDesktopApi().sendAndReceive('workspaceStorage:fileRead', { path })
  return normalizeNativeBinaryPayload('data' in answer ? answer.data : undefined)
}

/** A larger message would keep the page busy while it is sent. */
const PIECE_SIZE = 256 * 1024
const PIECES_AT_ONCE = 4

export async function writeNativeFileBytes(path: string, data: FileContent): Promise<void> {
  const content = data instanceof Blob ? data : new Blob([data])
  const writePiece = async (offset: number) => requireDesktopApi().sendAndReceive('workspaceStorage:fileWrite', { path, data: new Uint8Array(await content.slice(offset, offset + PIECE_SIZE).arrayBuffer()), offset })
  // The first one makes the file.
  await writePiece(0)
  let next = PIECE_SIZE
  await Promise.all(Array.from({ length: PIECES_AT_ONCE }, async () => {
    while (next < content.size) {
      const offset = next
      next += PIECE_SIZE
      await writePiece(offset)
    }
  }))
}

export async function copyNativeFile(sourcePath: string, destinationPath: string): Promise<void> {
  await requireDesktopApi().sendAndReceive('workspaceStorage:fileCopy', { sourcePath, destinationPath })
}
