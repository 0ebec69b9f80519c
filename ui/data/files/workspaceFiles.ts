/*
 * Offers one set of file operations over two storages. Each path is first put to
 * getStoragePathKind; the work then goes to the desktop process by way of its API, or to the
 * browser's storage through opfsFiles.ts. Where the native side could leave a missing file
 * unclear, its existence is asked separately, so that callers meet the same answers and errors on
 * both sides.
 */
import type { FileContent, StorageEntry } from './opfsFiles.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { mediaTypeOf } from './mediaTypeOf.ts'
import { copyNativeFile, readNativeFile, writeNativeFileBytes } from './nativeFiles.ts'
import { notFound, opfsDirectoryExists, readOpfsDirectory, readOpfsFile, removeOpfsEntry, writeOpfsFile } from './opfsFiles.ts'
import { getStoragePathKind, splitStoragePath } from './storagePathKind.ts'

/** Files by their path below the storage root, wherever their workspace is kept. */

const isNative = async (path: string) => await getStoragePathKind(path) === 'native'
const nativeExists = (path: string) => requireDesktopApi().sendAndReceive('workspaceStorage:exists', { path })

export async function workspaceFileExists(path: string): Promise<boolean> {
  if (await isNative(path))
    return nativeExists(path)
  // Folders count as existing too, so what cannot be read as a file is tried as a folder. A
  // failure of either lookup reads as absent.
  return await readOpfsFile(path).catch(() => undefined) !== undefined || opfsDirectoryExists(path).catch(() => false)
}

/** Nothing when the file is missing. */
export async function getWorkspaceFile(path: string): Promise<File | undefined> {
  const name = splitStoragePath(path).at(-1) ?? ''
  // Native content comes as bare bytes or a Blob, so the name and a type guessed from it are added
  // to make a File like that of the browser's storage.
  if (await isNative(path))
    return await nativeExists(path) ? new File([await readNativeFile(path)], name, { type: mediaTypeOf(name) }) : undefined
  return readOpfsFile(path)
}

export async function readWorkspaceFile(path: string): Promise<File> {
  const file = await getWorkspaceFile(path)
  if (!file)
    throw notFound(path)
  return file
}

export async function readWorkspaceTextFile(path: string): Promise<string> {
  return (await readWorkspaceFile(path)).text()
}

/** Replaces the file and makes the folders on the way. */
export async function writeWorkspaceFile(path: string, content: FileContent): Promise<void> {
  if (await isNative(path))
    await writeNativeFileBytes(path, content)
  else
    await writeOpfsFile(path, content)
}

/** A missing file is a "NotFoundError". */
export async function deleteWorkspaceFile(path: string): Promise<void> {
  if (!await isNative(path))
    return removeOpfsEntry(path)
  // Asked first, so that a missing native file gives the same error as removeOpfsEntry.
  if (!await nativeExists(path))
    throw notFound(path)
  await requireDesktopApi().sendAndReceive('workspaceStorage:fileDelete', { path })
}

/** A missing folder is a "NotFoundError". */
export async function listWorkspaceDirectory(path: string): Promise<StorageEntry[]> {
  if (!await isNative(path))
    return readOpfsDirectory(path)
  const entries = await requireDesktopApi().sendAndReceive('workspaceStorage:list', { path })
  // An empty list alone does not tell an empty folder from a missing one; only then is the second
  // question needed.
  if (entries.length === 0 && !await nativeExists(path))
    throw notFound(path)
  const folder = splitStoragePath(path).join('/')
  // Paths are built in the form that readOpfsDirectory uses: "/workspaces//x/" with the entry "c"
  // gives "workspaces/x/c".
  return entries.map(entry => ({ ...entry, path: `${folder}/${entry.name}` }))
}

/** Copies one file, also from one storage into the other. */
export async function copyWorkspaceFile(sourcePath: string, destinationPath: string): Promise<void> {
  // The desktop process can copy by itself only when both ends are native. Otherwise the content
  // passes through the page as a File.
  if (await isNative(sourcePath) && await isNative(destinationPath))
    await copyNativeFile(sourcePath, destinationPath)
  else
    await writeWorkspaceFile(destinationPath, await readWorkspaceFile(sourcePath))
}
