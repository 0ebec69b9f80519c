/*
 * Packs files into zip archives, unpacks archives into the browser's storage and offers files for
 * download. The two downloads run inside Result.from and yield the file name, while
 * unzipToOpfsDirectory rejects and leaves the error to its caller. Packing holds the contents of
 * all files in memory at once; unpacking writes one entry before it unpacks the next.
 */
import type { Zippable } from 'fflate'
import { zip } from 'fflate'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { downloadBlobAsFile } from '#ui/core/system/downloads.ts'
import { notFound, readOpfsFile, walkOpfsFiles, writeOpfsFile } from './opfsFiles.ts'
import { splitStoragePath } from './storagePathKind.ts'
import { readZipEntries, unpackEntry } from './zipEntries.ts'

export function packFiles(files: Zippable): Promise<Blob> {
  return new Promise((resolve, reject) =>
    zip(files, (error, data) => error ? reject(error) : resolve(new Blob([data as Uint8Array<ArrayBuffer>], { type: 'application/zip' }))),
  )
}

/** Offers a folder of the browser's storage as an archive; the folder itself is its one top entry. */
export function zipFolderForDownload(folder: string, fileName: string): Promise<Result<string>> {
  return Result.from(async () => {
    // Paths from walkOpfsFiles have the same normalized form as this parent, so its length plus
    // one slash can be cut off: for the folder "a/b", "a/b/c.txt" becomes "b/c.txt". A folder at
    // the root has no parent, and its paths stay whole.
    const parent = splitStoragePath(folder).slice(0, -1).join('/')
    const files: Zippable = {}
    for (const path of await walkOpfsFiles(folder))
      files[parent ? path.slice(parent.length + 1) : path] = new Uint8Array(await (await readOpfsFile(path))!.arrayBuffer())
    downloadBlobAsFile(await packFiles(files), fileName)
    return fileName
  })
}

/**
 * The reader's own error stays available as the cause behind the translated message.
 */
function refuseDamaged(cause: unknown): never {
  throw new Error(t('desktopErrors.damagedArchive'), { cause })
}

/** Unpacks an archive into a folder of the browser's storage. An entry that is damaged or points outside of it fails the whole. */
export async function unzipToOpfsDirectory(archive: Blob, folder: string): Promise<void> {
  const entries = await readZipEntries(archive).catch(refuseDamaged)
  // Every name is checked before the first write, because splitStoragePath throws on "..".
  const files = entries.map(entry => ({ entry, path: splitStoragePath(entry.filename).join('/') }))
  for (const { entry, path } of files)
    await writeOpfsFile(`${folder}/${path}`, await unpackEntry(entry).catch(refuseDamaged))
}

function download(readFile: () => Promise<File>): Promise<Result<string>> {
  return Result.from(async () => {
    const file = await readFile()
    downloadBlobAsFile(file, file.name)
    return file.name
  })
}

export function downloadOpfsFile(path: string): Promise<Result<string>> {
  return download(async () => {
    const file = await readOpfsFile(path)
    if (!file)
      throw notFound(path)
    return file
  })
}
