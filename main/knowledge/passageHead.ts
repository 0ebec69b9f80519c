/*
 * Gives a search hit a short line of context from above it: the names of its columns or the person
 * who speaks. `createHeadFinder` prepares two statements once and returns a function to call for
 * each hit. Hits from sheets and delimited files are compared with the beginning of their sheet,
 * which is kept in a map. For other hits the neighbouring passages are read and joined without
 * their overlaps, then searched for a table's head if the file is a PDF, and failing that for a
 * speaker.
 */
import type { DatabaseSync } from 'node:sqlite'
import type { KnowledgeStackSearchResult } from '#shared/channels/knowledgeStore.ts'
import { findSpeaker } from './speakers.ts'
import { parseRecord } from './storeDocuments.ts'
import { findHead, findHeadOnPage, MOST_LINES } from './tableHead.ts'

type Hit = Pick<KnowledgeStackSearchResult, 'chunkId' | 'chunkText' | 'metadata'>

interface Neighbour { chunkText: string, overlapBefore: number, place: number, metadata: Record<string, unknown> }

/** The text of passages that follow each other, without what they share. */
function joinTexts(passages: Neighbour[]): string {
  // The first passage keeps its overlap, because the passage that it shares this text with is not
  // in the list.
  return passages.map(({ chunkText, overlapBefore }, index) => index > 0 ? chunkText.slice(overlapBefore) : chunkText).join('')
}

/** The text above a passage ends where the passage begins. */
function textAbove(neighbours: Neighbour[]): string {
  const text = joinTexts(neighbours.filter(({ place }) => place < 0))
  // With "abcdef" above and an overlap of 2, "abcd" remains.
  const shared = neighbours.find(({ place }) => place === 0)?.overlapBefore ?? 0
  return text.slice(0, Math.max(0, text.length - shared))
}

/** Finds what stands far above a passage and says what it belongs to: the names of its columns, since "41,50;99,00" could be any prices, or who speaks. */
export function createHeadFinder(db: DatabaseSync): (hit: Hit) => string | undefined {
  // `IS` also matches null with null, so documents without sheets or paths are found. Unreadable
  // metadata counts as null instead of ending the query.
  const first = db.prepare(`
    SELECT chunkText FROM knowledgeStackChunks
    WHERE documentId = (SELECT documentId FROM knowledgeStackChunks WHERE id = ?)
      AND CASE WHEN json_valid(metadata) THEN metadata ->> 'sheetName' END IS ?
      AND CASE WHEN json_valid(metadata) THEN metadata ->> 'filePath' END IS ?
    ORDER BY chunkOrder LIMIT 1`)
  const near = db.prepare(`
    SELECT other.chunkText, other.chunkOrder - chunk.chunkOrder AS place, other.overlapBefore, other.metadata
    FROM knowledgeStackChunks chunk JOIN knowledgeStackChunks other USING (documentId)
    WHERE chunk.id = ? AND other.chunkOrder BETWEEN chunk.chunkOrder - 20 AND chunk.chunkOrder + 9
    ORDER BY other.chunkOrder`)
  // An empty beginning is kept as well, so a sheet without one is not queried again.
  const beginnings = new Map<string, string[]>()

  function findNamesOfSheet({ chunkId, chunkText, metadata: { itemId } }: Hit, sheetName: string | null, filePath: string | null): string | undefined {
    const key = JSON.stringify([itemId, sheetName, filePath])
    // The last line may be cut.
    const beginning = beginnings.get(key) ?? String(first.get(chunkId, sheetName, filePath)?.chunkText ?? '').split(/\r?\n/, MOST_LINES).slice(0, -1)
    beginnings.set(key, beginning)
    // Within a sheet only tabs part the columns; a delimited file may use any of three signs.
    const names = findHead(beginning, chunkText, sheetName === null ? ['\t', ';', ','] : ['\t'])
    return names && !chunkText.includes(names) ? names : undefined
  }

  return (hit) => {
    const { chunkId, chunkText, metadata: { chunkMetadata, documentMetadata } } = hit
    const { sheetName = null, filePath = null } = chunkMetadata as Record<string, string | undefined>
    const fileName = String(filePath ?? documentMetadata.fileName)
    if (sheetName !== null || /\.(?:csv|tsv|tab)$/i.test(fileName)) {
      const names = findNamesOfSheet(hit, sheetName, filePath)
      return names && `${names}\n…`
    }
    // Read here, since unreadable metadata of one neighbour would end the whole search in SQL.
    const neighbours = (near.all(chunkId) as unknown as (Neighbour & { metadata: string })[])
      .map(row => ({ ...row, metadata: parseRecord(row.metadata) }))
      .filter(({ metadata }) => metadata.filePath === chunkMetadata.filePath)
    // A table's head is sought on the hit's own page only, but a speaker may have begun on an
    // earlier one.
    const onPage = neighbours.filter(({ metadata }) => metadata.pageNumber === chunkMetadata.pageNumber)
    const names = /\.pdf$/i.test(fileName) ? findHeadOnPage(textAbove(onPage), chunkText) : undefined
    if (names)
      return `${names}\n…`
    const speaker = findSpeaker(textAbove(neighbours), joinTexts(neighbours.filter(({ place }) => place >= 0)))
    return speaker && `${speaker} …`
  }
}
