import childProcess from 'node:child_process'
import { readFileSync } from 'node:fs'
import { gunzipSync } from 'node:zlib'

/** Both versions of the database package, and the file in which each keeps its libraries. */
const PACKAGES = [['pglite-0.2', 'postgres.data'], ['@electric-sql/pglite', 'pglite.data']] as const

function isOfPackage(library: Buffer): boolean {
  return PACKAGES.some(([name, data]) => {
    const read = (file: string) => readFileSync(new URL(file, import.meta.resolve(name)))
    return read(data).includes(library) || gunzipSync(read('vector.tar.gz')).includes(library)
  })
}

/**
 * For the thread in which the database runs. A store may come from anybody, and its settings and tables may name
 * commands and libraries of its own, which the package would run with the user's rights.
 */
export function confineDatabase(): void {
  // The database package calls `spawnSync` through this object.
  childProcess.spawnSync = () => {
    throw new Error('A knowledge store may not start programs')
  }
  WebAssembly.Module = new Proxy(WebAssembly.Module, {
    construct(Module, [source]: [ArrayBuffer | ArrayBufferView<ArrayBuffer>]) {
      const bytes = ArrayBuffer.isView(source) ? Buffer.from(source.buffer, source.byteOffset, source.byteLength) : Buffer.from(source)
      // Libraries begin with a section of kind 0. A module without one only wraps a function of the package.
      if (bytes[8] === 0 && !isOfPackage(bytes))
        throw new Error('A knowledge store may not bring libraries')
      return new Module(source)
    },
  })
}
