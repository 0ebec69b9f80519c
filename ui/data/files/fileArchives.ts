import type { Zippable } from 'fflate'
import { unzip, zip } from 'fflate'
import { downloadBlobAsFile } from '#ui/core/downloads.ts'
import { Result } from '#ui/core/result.ts'
import { notFound, readOpfsFile, walkOpfsFiles, writeOpfsFile } from './opfsFiles.ts'
import { splitStoragePath } from './storagePathKind.ts'

export function packFiles(files: Zippable): Promise<Blob> {
  return new Promise((resolve, reject) => zip(files, (error, data) => error ? reject(error) : resolve(new Blob([data as Uint8Array<ArrayBuffer>], { type: 'application/zip' }))))
}

/** Offers a folder of the browser's storage as an archive; the folder itself is its one top entry. */
export function zipFolderForDownload(folder: string, fileName: string): Promise<Result<string>> {
  return Result.from(async () => {
    const parent = splitStoragePath(folder).slice(0, -1).join('/')
    const files: Zippable = {}
    for (const path of await walkOpfsFiles(folder))
      files[parent ? path.slice(parent.length + 1) : path] = new Uint8Array(await (await readOpfsFile(path))!.arrayBuffer())
    downloadBlobAsFile(await packFiles(files), fileName)
    return fileName
  })
}

/** Unpacks an archive into a folder of the browser's storage. An entry that points outside of it fails the whole. */
export async function unzipToOpfsDirectory(archive: Blob, folder: string): Promise<void> {
  const data = new Uint8Array(await archive.arrayBuffer())
  const entries = await new Promise<Record<string, Uint8Array>>((resolve, reject) => unzip(data, (error, files) => error ? reject(error) : resolve(files)))
  const files = Object.entries(entries).filter(([path]) => !path.endsWith('/')).map(([path, bytes]) => ({ path: splitStoragePath(path).join('/'), bytes }))
  for (const { path, bytes } of files)
    await writeOpfsFile(`${folder}/${path}`, bytes as Uint8Array<ArrayBuffer>)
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
