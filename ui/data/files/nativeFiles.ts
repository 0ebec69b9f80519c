import { requireDesktopApi } from '#ui/core/desktop.ts'
import { normalizeNativeBinaryPayload } from '#ui/data/database/binaryPayload.ts'

/** Files that the desktop process keeps, by their logical paths. */
export async function readNativeFileBytes(path: string): Promise<Uint8Array<ArrayBuffer>> {
  const answer = await requireDesktopApi().sendAndReceive('workspaceStorage:fileRead', { path })
  return normalizeNativeBinaryPayload('data' in answer ? answer.data : undefined)
}

export async function writeNativeFileBytes(path: string, data: Uint8Array | ArrayBuffer | string): Promise<void> {
  await requireDesktopApi().sendAndReceive('workspaceStorage:fileWrite', { path, data })
}

export async function copyNativeFile(sourcePath: string, destinationPath: string): Promise<void> {
  await requireDesktopApi().sendAndReceive('workspaceStorage:fileCopy', { sourcePath, destinationPath })
}
