/*
 * Reads, writes, lists and removes entries in the browser's origin private file system. Apart from
 * readOpfsFile, which leaves the lookup to findOpfsFileHandle, the functions normalize a path with
 * splitStoragePath and walk down from the storage root with openFolder. Folders are created only
 * for writing and by ensureOpfsDirectory; elsewhere a missing one is a NotFoundError, which some
 * functions turn into a plain answer.
 */
import { findOpfsFileHandle } from '../database/browserFiles.ts'
import { splitStoragePath } from './storagePathKind.ts'

export interface StorageEntry {
  name: string
  path: string
  kind: 'directory' | 'file'
  size?: number
  lastModified?: number
}

export type FileContent = string | Uint8Array<ArrayBuffer> | ArrayBuffer | Blob

/**
 * The name alone decides, so an error made by notFound counts like one from the browser.
 */
const isMissing = (error: unknown) => (error as DOMException | undefined)?.name === 'NotFoundError'

export function notFound(path: string): DOMException {
  return new DOMException(`File not found: ${path}`, 'NotFoundError')
}

/**
 * Without `create`, the first missing segment rejects. An empty list answers the storage root
 * itself.
 */
async function openFolder(segments: string[], create = false): Promise<FileSystemDirectoryHandle> {
  let folder = await navigator.storage.getDirectory()
  for (const segment of segments)
    folder = await folder.getDirectoryHandle(segment, { create })
  return folder
}

export async function ensureOpfsDirectory(path: string): Promise<void> {
  await openFolder(splitStoragePath(path), true)
}

export async function readOpfsFile(path: string): Promise<File | undefined> {
  return (await findOpfsFileHandle(path))?.getFile()
}

export async function writeOpfsFile(path: string, content: FileContent): Promise<void> {
  const folders = splitStoragePath(path)
  // A path such as "/" leaves no segment to take as the file's name.
  const name = folders.pop()
  if (!name)
    throw new Error('Invalid storage path')
  const file = await (await openFolder(folders, true)).getFileHandle(name, { create: true })
  // The stream starts out empty, so shorter content leaves no rest of the old file behind. The new
  // content takes the file's place only when the stream is closed.
  const stream = await file.createWritable()
  await stream.write(content)
  await stream.close()
}

export const writeOpfsTextFile = (path: string, text: string): Promise<void> => writeOpfsFile(path, text)

/** A missing file or folder is a "NotFoundError". */
export async function removeOpfsEntry(path: string, { recursive = false } = {}): Promise<void> {
  const folders = splitStoragePath(path)
  const name = folders.pop()
  if (!name)
    throw new Error('Invalid storage path')
  // Without `recursive`, a folder that still holds something is not removed and the call rejects.
  await (await openFolder(folders)).removeEntry(name, { recursive })
}

/** The folder with all it holds; a missing one is no failure. */
export async function removeOpfsDirectory(path: string): Promise<void> {
  await removeOpfsEntry(path, { recursive: true }).catch((error) => {
    if (!isMissing(error))
      throw error
  })
}

export async function opfsDirectoryExists(path: string): Promise<boolean> {
  return openFolder(splitStoragePath(path)).then(() => true, (error) => {
    if (isMissing(error))
      return false
    // A file at this path ends up here too: it is a type mismatch and not a missing entry, so it
    // is thrown and not answered with false.
    throw error
  })
}

/** Every entry of a folder; a missing folder is a "NotFoundError". */
export async function readOpfsDirectory(path: string): Promise<StorageEntry[]> {
  const segments = splitStoragePath(path)
  const entries: StorageEntry[] = []
  for await (const [name, handle] of await openFolder(segments)) {
    const entry = { name, path: [...segments, name].join('/') }
    if (handle.kind === 'directory') {
      entries.push({ ...entry, kind: 'directory' })
      continue
    }
    // The handle knows neither size nor date, so each file has to be opened for them.
    const { size, lastModified } = await (handle as FileSystemFileHandle).getFile()
    entries.push({ ...entry, kind: 'file', size, lastModified })
  }
  return entries
}

/** What a person should see of a folder: folders first, by name, without hidden entries. Never fails. */
export async function listOpfsDirectory(path = '/'): Promise<StorageEntry[]> {
  // An invalid path also ends as an empty list, since its error arrives as a rejection.
  const entries = await readOpfsDirectory(path).catch(() => [])
  // "directory" sorts before "file", which puts folders first. Paths get a leading slash here,
  // unlike those of readOpfsDirectory.
  return entries
    .filter(({ name }) => !name.startsWith('.') && name !== '__MACOSX')
    .map(entry => ({ ...entry, path: `/${entry.path}` }))
    .sort((a, b) => a.kind.localeCompare(b.kind) || a.name.localeCompare(b.name))
}

/** The files below a folder, with their paths from the storage root. */
export async function walkOpfsFiles(path: string): Promise<string[]> {
  const entries = await readOpfsDirectory(path)
  // Subfolders are walked at the same time. An empty folder adds nothing, so the result does not
  // show that it exists.
  const below = await Promise.all(entries.map(entry => entry.kind === 'file' ? [entry.path] : walkOpfsFiles(entry.path)))
  return below.flat()
}
