import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { createPgliteSchema } from '#main/knowledge/classic/classicSchema.ts'

export interface ClassicItem {
  id: string
  documentType?: 'file' | 'note' | 'youTubeLink'
  metadata?: Record<string, unknown>
  ignored?: boolean
  chunks: [text: string, vector: number[]][]
}

/** The versions of the database library that older versions of the program had. */
export type ClassicLibrary = '0.2' | '0.3' | '0.4'

async function createDatabase(dataDir: string, library: ClassicLibrary) {
  if (library === '0.2') {
    const [{ PGlite }, { vector }] = await Promise.all([import('pglite-0.2'), import('pglite-0.2/vector')])
    return PGlite.create({ dataDir, extensions: { vector } })
  }
  const [{ PGlite }, { vector }] = await Promise.all([import('@electric-sql/pglite'), import('@electric-sql/pglite/vector')])
  return PGlite.create({ dataDir, extensions: { vector }, ...library === '0.3' && { database: 'template1' } })
}

/** Puts a real store of a classic stack into a data folder, as an older version of the program has left it. Takes some seconds. */
export async function makeClassicStore(userDataPath: string, stackId: string, items: ClassicItem[], { library = '0.4' as ClassicLibrary, statements = '' } = {}): Promise<void> {
  const folder = join(userDataPath, 'data.vectors', stackId)
  await mkdir(folder, { recursive: true })
  const db = await createDatabase(folder, library)
  await db.exec(createPgliteSchema(items[0]?.chunks[0]?.[1].length))
  for (const { id, documentType = 'file', metadata = { fileName: `${id}.txt` }, ignored = false, chunks } of items) {
    await db.query('INSERT INTO "knowledgeStackDocuments" ("id", "knowledgeStackId", "itemId", "documentType", "metadata", "ignored") VALUES ($1, $2, $3, $4, $5, $6)', [`document-${id}`, stackId, id, documentType, metadata, ignored])
    for (const [order, [text, vector]] of chunks.entries()) {
      await db.query('INSERT INTO "knowledgeStackChunks" ("id", "documentId", "chunkText", "chunkOrder") VALUES ($1, $2, $3, $4)', [`${id}-${order}`, `document-${id}`, text, order])
      await db.query('INSERT INTO "knowledgeStackVectors" ("chunkId", "embedding") VALUES ($1, $2)', [`${id}-${order}`, JSON.stringify(vector)])
    }
  }
  await db.exec(statements)
  await db.close()
}

/** A library for such a database that makes a folder of this name beside the data as soon as it is loaded. */
export function libraryThatMakes(folder: string): Uint8Array {
  const sized = (...bytes: number[]): number[] => [bytes.length & 127 | 128, bytes.length >> 7, ...bytes]
  const name = (text: string) => sized(...Buffer.from(text))
  const path = Buffer.from(`${folder}\0`)
  const number = 0x7F
  return Uint8Array.from([
    ...Buffer.from('\0asm\x01\0\0\0', 'latin1'),
    // The library's needs: memory for the path.
    0,
    ...sized(...name('dylink.0'), 1, ...sized(path.length, 0, 0, 0)),
    // Two kinds of functions: the one that makes folders, and one that only runs.
    1,
    ...sized(2, 0x60, 3, number, number, number, 1, number, 0x60, 0, 0),
    // Imports: the memory, where the path begins in it, and what makes folders.
    2,
    ...sized(3, ...name('env'), ...name('memory'), 2, 0, 0, ...name('env'), ...name('__memory_base'), 3, number, 0, ...name('env'), ...name('__syscall_mkdirat'), 0, 0),
    // A function of the second kind, exported under the name of those that run first.
    3,
    ...sized(1, 1),
    7,
    ...sized(1, ...name('__wasm_call_ctors'), 0, 1),
    // That function calls the one that makes folders, with the folder of the data, the path and all rights.
    10,
    ...sized(1, ...sized(0, 0x41, 0x9C, 0x7F, 0x23, 0, 0x41, 0xFF, 3, 0x10, 0, 0x1A, 0x0B)),
    // The path itself.
    11,
    ...sized(1, 0, 0x23, 0, 0x0B, ...sized(...path)),
  ])
}
