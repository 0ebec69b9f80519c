/** The file at a path of the browser's private files; null when it or a folder on the way is missing. */
export async function findOpfsFileHandle(path: string): Promise<FileSystemFileHandle | null> {
  if (!globalThis.navigator?.storage?.getDirectory)
    return null
  const folders = path.replaceAll('\\', '/').split('/').filter(Boolean)
  const name = folders.pop()
  if (!name)
    return null
  try {
    let folder = await navigator.storage.getDirectory()
    for (const segment of folders)
      folder = await folder.getDirectoryHandle(segment)
    return await folder.getFileHandle(name)
  }
  catch (error) {
    if ((error as DOMException).name === 'NotFoundError')
      return null
    throw error
  }
}
