import { AsyncZipDeflate, Zip, ZipPassThrough } from 'fflate'

/** A ZIP archive that grows file by file, so that the files need not lie in memory together. */
export function createArchive() {
  const { promise: finished, resolve, reject } = Promise.withResolvers<Blob>()
  const parts: Blob[] = []
  const zip = new Zip((error, bytes, isLast) => {
    if (error)
      return reject(error)
    parts.push(new Blob([bytes as Uint8Array<ArrayBuffer>]))
    if (isLast)
      resolve(new Blob(parts, { type: 'application/zip' }))
  })

  function put(file: ZipPassThrough | AsyncZipDeflate, bytes: Uint8Array): void {
    zip.add(file)
    file.push(bytes, true)
  }

  return {
    /** Adds a file uncompressed: pictures and the like get no smaller. */
    add: (name: string, bytes: Uint8Array) => put(new ZipPassThrough(name), bytes),
    addCompressed: (name: string, bytes: Uint8Array) => put(new AsyncZipDeflate(name), bytes),
    finish(): Promise<Blob> {
      zip.end()
      return finished
    },
  }
}
