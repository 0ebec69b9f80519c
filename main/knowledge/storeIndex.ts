import type { DatabaseSync } from 'node:sqlite'
import { setImmediate } from 'node:timers/promises'
import { toIndexText } from './questionWords.ts'
import { hasNewIndex, inTransaction, markNewIndex } from './storeFile.ts'

/** Searches wait for no more than these. */
const CHUNKS_AT_ONCE = 100

/** Writes the index of a store anew that an older version of the program has made. Where `isInUse` ends it, the next use of the store does the rest. */
export async function renewIndex(db: DatabaseSync, isInUse: () => boolean): Promise<void> {
  if (hasNewIndex(db))
    return
  // After a failed update an older version may get the store half-way, and would trust the mark that it has made.
  db.exec(`DELETE FROM knowledgeStackMeta WHERE key = 'indexText'`)
  const next = db.prepare(`SELECT rowid AS row, chunkText FROM knowledgeStackChunks WHERE rowid > ? ORDER BY rowid LIMIT ${CHUNKS_AT_ONCE}`)
  const update = db.prepare('UPDATE knowledgeStackChunksFts SET chunkText = :text WHERE rowid = :row AND chunkText <> :text')
  const renewAfter = (last: number) => inTransaction(db, () => {
    const chunks = next.all(last) as { row: number, chunkText: string }[]
    for (const { row, chunkText } of chunks)
      update.run({ row, text: toIndexText(chunkText) })
    if (chunks.length === 0)
      markNewIndex(db)
    return chunks.at(-1)?.row
  })
  for (let last: number | undefined = 0; last !== undefined;) {
    await setImmediate()
    if (!isInUse())
      return
    last = renewAfter(last)
  }
}
