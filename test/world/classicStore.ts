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
