/*
 * Keeps downloaded translations in the browser's private file system, one JSON file for each
 * locale code. The code is stored only in the file name, from which listing and clearing recover
 * it. Reading answers undefined on failure, while the other functions let their errors reach the
 * caller.
 */
import type { MessageTree } from './baseCatalogue.ts'

/** A downloaded translation, as the server gave it. */
export interface CachedLocalePack { messages: MessageTree, etag: string | null }

const FOLDER = 'locales'

async function openFolder(): Promise<FileSystemDirectoryHandle> {
  // Creating the folder on demand lets a first listing find it empty instead of failing.
  return (await navigator.storage.getDirectory()).getDirectoryHandle(FOLDER, { create: true })
}

export async function readCachedLocale(code: string): Promise<CachedLocalePack | undefined> {
  try {
    const file = await (await (await openFolder()).getFileHandle(`${code}.json`)).getFile()
    return JSON.parse(await file.text())
  }
  catch {
    // Missing or damaged: the translation is fetched anew.
    return undefined
  }
}

export async function writeCachedLocale({ code, ...pack }: CachedLocalePack & { code: string }): Promise<void> {
  const file = await (await openFolder()).getFileHandle(`${code}.json`, { create: true })
  const writable = await file.createWritable()
  await writable.write(JSON.stringify(pack))
  // What was written replaces the file's content only on closing; until then a reader gets the old
  // content.
  await writable.close()
}

export async function listCachedLocales(): Promise<string[]> {
  const names: string[] = []
  for await (const name of (await openFolder()).keys())
    names.push(name)
  return names.filter(name => name.endsWith('.json')).map(name => name.slice(0, -'.json'.length))
}

export async function clearLocaleCache(): Promise<number> {
  const codes = await listCachedLocales()
  const folder = await openFolder()
  await Promise.all(codes.map(code => folder.removeEntry(`${code}.json`)))
  return codes.length
}
