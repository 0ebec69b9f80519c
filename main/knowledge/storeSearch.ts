import type { DatabaseSync } from 'node:sqlite'
import type { KnowledgeStackSearchRequest, KnowledgeStackSearchResult } from '#shared/channels/knowledgeStore.ts'
import type { Joint } from './questionWords.ts'
import { inOneSpelling } from '#shared/oneSpelling.ts'
import { createHeadFinder } from './passageHead.ts'
import { createWordShare, findNamed, LEAST_SHARE, longestWords, shortenUnknown, splitQuestion, toSimilarity, toTextQuery, toWordQueries, wordsIn, writeVowelsAsLetters } from './questionWords.ts'
import { parseRecord } from './storeDocuments.ts'

const MAX_HITS = 30
/** The vector index finds no more at once. */
const MOST_CANDIDATES = 4096
/** Softens how much the first ranks of a list weigh against the later ones. */
const RANK_OFFSET = 60
/** A number that stands in a hundred chunks, or in a tenth of all, names none of them. */
const COMMON_COUNT = 100
const COMMON_SHARE = 10
/** From this share of a store's chunks on, the vector index is quicker than comparing one by one. */
const INDEXED_SHARE = 0.2
/** So many chunks with a rare number are added to those with the most words. */
const MOST_NUMBERED_HITS = 2
/** What a text must share with a question, in ordinary words of it: an "in" weighs less. */
const LEAST_WORDS = 0.3
/** "t" of "don't" and "l" of "l'énergie" are no words; the apostrophe itself parts a Turkish name from its ending. */
const APOSTROPHES = /(?<![\p{L}\p{N}])\p{L}['’](?=\p{L}{2})|(?<=\p{L})['’]\p{L}(?!\p{L})|['’]/gu

interface Hit extends Omit<KnowledgeStackSearchResult, 'similarity' | 'head'> {
  /** Copies of a file share it, passage by passage. */
  key: string
}
interface Candidate { row: number, score: number }

/** Most files hold one stack with nothing left out. The filters, which cost more than the search, are then needless. */
function hasOnly(db: DatabaseSync, stackId: string, isSearchable: boolean): boolean {
  const others = `SELECT 1 FROM knowledgeStackDocuments WHERE knowledgeStackId <> ?${isSearchable ? ' OR ignored = 1' : ''} LIMIT 1`
  return !db.prepare(others).get(stackId)
}

/** Asks the index, which puts the best chunks first. */
function findIndexed(db: DatabaseSync, stackId: string, query: string, limit: number): Candidate[] {
  const filter = hasOnly(db, stackId, true)
    ? ''
    : 'AND knowledgeStackId = :stackId AND documentId IN (SELECT id FROM knowledgeStackDocuments WHERE knowledgeStackId = :stackId AND ignored = 0)'
  const found = db.prepare(
    `SELECT rowid AS row, -rank AS score FROM knowledgeStackChunksFts WHERE knowledgeStackChunksFts MATCH :query ${filter} ORDER BY rank LIMIT :limit`,
  )
  return found.all({ query, limit, ...filter && { stackId } }) as unknown as Candidate[]
}

/** Reads all chunks for words that the index does not know. What holds more of them comes first. */
function findInTexts(db: DatabaseSync, stackId: string, words: string[], query: string, limit: number): Candidate[] {
  // SQLite lowers only the letters of English, so it does that for the words, too.
  const found = db.prepare(`
    SELECT row, (SELECT sum(length(text) - length(replace(text, value, ''))) FROM json_each(lower(:words))) * 1.0 / length(text) AS score
    FROM (
      SELECT chunk.rowid AS row, lower(chunkText) AS text
      FROM knowledgeStackChunksFts chunk JOIN knowledgeStackDocuments document ON document.id = documentId
      WHERE document.knowledgeStackId = :stackId AND ignored = 0
        ${query && 'AND chunk.rowid IN (SELECT rowid FROM knowledgeStackChunksFts WHERE knowledgeStackChunksFts MATCH :query)'}
    )
    WHERE NOT EXISTS (SELECT 1 FROM json_each(lower(:words)) WHERE instr(text, value) = 0)
    ORDER BY score DESC LIMIT :limit`)
  return found.all({ words: JSON.stringify(words.map(writeVowelsAsLetters)), stackId, limit, ...query && { query } }) as unknown as Candidate[]
}

/** The same for chunks that hold any of the words. Rare words count most: the others are little more than endings. */
function findAnyInTexts(db: DatabaseSync, stackId: string, words: string[], limit: number): Candidate[] {
  const found = db.prepare(`
    WITH found AS MATERIALIZED (
      SELECT chunk.rowid AS row, value AS word
      FROM knowledgeStackChunksFts chunk JOIN knowledgeStackDocuments document ON document.id = documentId JOIN json_each(lower(:words))
      WHERE document.knowledgeStackId = :stackId AND ignored = 0 AND instr(lower(chunkText), value) > 0
    ), weights AS (SELECT word, ln((SELECT max(rowid) FROM knowledgeStackChunks) * 1.0 / count(*)) AS weight FROM found GROUP BY word)
    SELECT row, sum(weight) AS score FROM found JOIN weights USING (word) GROUP BY row ORDER BY score DESC LIMIT :limit`)
  return found.all({ words: JSON.stringify(longestWords(words).map(writeVowelsAsLetters)), stackId, limit }) as unknown as Candidate[]
}

function findByWords(db: DatabaseSync, stackId: string, text: string, limit: number, joint?: Joint): Candidate[] {
  const { unspaced, indexed } = splitQuestion(text)
  if (unspaced.length)
    return joint === ' OR ' ? findAnyInTexts(db, stackId, wordsIn(text), limit) : findInTexts(db, stackId, unspaced, toTextQuery(indexed), limit)
  const query = toTextQuery(text, joint)
  return query ? findIndexed(db, stackId, query, limit) : []
}

/** The best chunks with a rare number of the question, such as that of an account: several everyday words together may outweigh it. */
function findByNumbers(db: DatabaseSync, stackId: string, text: string, limit: number): Candidate[] {
  // In texts without blanks, `findAnyInTexts` puts rare words and numbers first by itself.
  if (splitQuestion(text).unspaced.length > 0)
    return []
  const numbers = toWordQueries(text.split(/\s+/).filter(word => /\p{N}/u.test(word)).join(' '))
  const total = Number(db.prepare('SELECT max(rowid) AS total FROM knowledgeStackChunks').get()!.total)
  const holding = db.prepare(
    `SELECT count(*) AS count FROM (SELECT 1 FROM knowledgeStackChunksFts WHERE knowledgeStackChunksFts MATCH ? LIMIT ${COMMON_COUNT})`,
  )
  const rare = numbers.filter(number => Number(holding.get(number)!.count) < Math.min(COMMON_COUNT, Math.max(2, total / COMMON_SHARE)))
  return rare.length > 0 ? findIndexed(db, stackId, `(${rare.join(' OR ')}) AND (${toTextQuery(text, ' OR ')})`, limit) : []
}

function findByMeaning(db: DatabaseSync, stackId: string, embedding: Float32Array, limit: number): Candidate[] {
  const filter = hasOnly(db, stackId, false) ? '' : 'AND knowledgeStackId = :stackId'
  const found = db.prepare(
    `SELECT rowid AS row, 1 - distance AS score FROM knowledgeStackVectors WHERE embedding MATCH :embedding AND k = :limit ${filter} ORDER BY distance`,
  )
  return found.all({ embedding, limit, ...filter && { stackId } }) as unknown as Candidate[]
}

/** The nearest chunks of some documents. Few are compared one by one: the vector index would look through all others, too. */
function findInDocuments(db: DatabaseSync, documentIds: string[], embedding: Float32Array, limit: number): Candidate[] {
  const documents = JSON.stringify(documentIds)
  const within = 'FROM knowledgeStackChunks WHERE documentId IN (SELECT value FROM json_each(:documents))'
  const { share } = db.prepare(`SELECT count(*) * 1.0 / (SELECT max(rowid) FROM knowledgeStackChunks) AS share ${within}`).get({ documents }) as { share: number }
  const found = db.prepare(share > INDEXED_SHARE
    ? `SELECT rowid AS row, 1 - distance AS score FROM knowledgeStackVectors WHERE embedding MATCH :embedding AND k = :limit AND rowid IN (SELECT rowid ${within}) ORDER BY distance`
    : `
      SELECT chunk.rowid AS row, 1 - vec_distance_l2(embedding, :embedding) AS score
      FROM (SELECT rowid ${within}) chunk JOIN knowledgeStackVectors vector ON vector.rowid = chunk.rowid
      ORDER BY score DESC LIMIT :limit`)
  return found.all({ documents, embedding, limit }) as unknown as Candidate[]
}

/** The ids of the documents whose files a question names. */
function findNamedDocuments(db: DatabaseSync, stackId: string, question: string, rarityOf: (word: string) => number): string[] {
  const files = db.prepare(`
    SELECT id, fileName FROM (
      SELECT id, CASE WHEN json_valid(metadata) THEN CAST(metadata ->> 'fileName' AS TEXT) END AS fileName FROM knowledgeStackDocuments WHERE knowledgeStackId = ? AND ignored = 0
    ) WHERE fileName IS NOT NULL`).all(stackId) as unknown as { id: string, fileName: string }[]
  return findNamed(question, files, rarityOf).map(({ id }) => id)
}

/** Reads the candidates' chunks, without further copies, those whose document is left out of searches, and what a project has of the conversation in which the user asks. */
function readHits(db: DatabaseSync, candidates: Candidate[], { searchType, conversationId = 'none' }: KnowledgeStackSearchRequest): Hit[] {
  // Ten leases differ in a name and may have the same size: only the beginning tells them from copies.
  const read = db.prepare(`
    SELECT chunk.id AS chunkId, knowledgeStackId, chunkText, itemId, documentType,
      document.metadata AS documentMetadata, chunk.metadata AS chunkMetadata, scrubbedChunk,
      (
        SELECT group_concat(chunkText)
        FROM (SELECT chunkText FROM knowledgeStackChunks WHERE documentId = document.id ORDER BY chunkOrder LIMIT 10)
      ) AS beginning
    FROM knowledgeStackChunks chunk JOIN knowledgeStackDocuments document ON document.id = documentId
    WHERE chunk.rowid = ? AND ignored = 0 AND itemId NOT LIKE '%::' || ?`)
  const hits = new Map<string, Hit>()
  for (const { row, score } of candidates) {
    const found = read.get(row, conversationId) as Record<string, string> | undefined
    if (!found)
      continue
    const { chunkId, knowledgeStackId, chunkText, itemId, documentType, chunkMetadata, scrubbedChunk, beginning } = found as Record<string, string> & Hit
    const documentMetadata = parseRecord(found.documentMetadata)
    const key = documentMetadata.fileSize ? `${documentMetadata.fileSize} ${beginning} ${chunkText}` : chunkId
    if (hits.has(key))
      continue
    hits.set(key, {
      key,
      chunkId,
      knowledgeStackId,
      chunkText,
      metadata: { itemId: itemId!, documentType: documentType!, documentMetadata, chunkMetadata: parseRecord(chunkMetadata) },
      score,
      searchType,
      ...scrubbedChunk != null && { scrubbedChunk },
    })
  }
  return [...hits.values()]
}

/** Merges the lists. A hit counts the more, the further ahead it stands in each. */
function fuse(lists: Hit[][]): Hit[] {
  const fused = new Map<string, Hit>()
  for (const hits of lists) {
    for (const [index, hit] of hits.entries())
      fused.set(hit.key, { ...hit, score: (fused.get(hit.key)?.score ?? 0) + 1 / (RANK_OFFSET + index + 1) })
  }
  return [...fused.values()].sort((first, second) => second.score - first.score)
}

/** In fewer chunks it is chance how often a word occurs. */
const TELLING_COUNT = 1000

/** In how many chunks of a store a word stands. */
function createWordCount(db: DatabaseSync): (word: string) => number {
  db.exec('CREATE VIRTUAL TABLE IF NOT EXISTS temp.chunkWords USING fts5vocab (main, knowledgeStackChunksFts, row)')
  const count = db.prepare('SELECT doc FROM temp.chunkWords WHERE term = ?')
  return word => Number(count.get(writeVowelsAsLetters(word))?.doc ?? 0)
}

/** How rare a word is among the chunks of a store. One that stands nowhere counts as all that begin with it, since `shortenUnknown` may have cut it. */
function createRarity(db: DatabaseSync): (word: string) => number {
  const countOf = createWordCount(db)
  const total = Math.max(TELLING_COUNT, Number(db.prepare('SELECT max(rowid) AS total FROM knowledgeStackChunks').get()!.total))
  const longer = db.prepare('SELECT sum(doc) AS count FROM temp.chunkWords WHERE term >= :word AND term < :word || char(0x10FFFF)')
  const countLonger = (word: string) => Math.min(total, Number(longer.get({ word: writeVowelsAsLetters(word) })!.count))
  // The index walks through all places of a common word to count them, and names of files repeat a few words.
  const known = new Map<string, number>()
  return (word) => {
    const rarity = known.get(word) ?? Math.log((1 + total) / (countOf(word) || countLonger(word) || 1))
    known.set(word, rarity)
    return rarity
  }
}

/** The order stays as the search has found it. */
function withSimilarity(
  db: DatabaseSync,
  hits: Hit[],
  shareWords: (text: string) => number,
  { queryEmbedding, ordinaryLikeness }: KnowledgeStackSearchRequest,
): KnowledgeStackSearchResult[] {
  const compare = queryEmbedding && db.prepare(`
    SELECT 1 - vec_distance_cosine(embedding, ?) AS cosine
    FROM knowledgeStackChunks chunk JOIN knowledgeStackVectors vector ON vector.rowid = chunk.rowid WHERE chunk.id = ?`)
  const findHead = createHeadFinder(db)
  return hits.map(({ key: _, ...hit }) => {
    const cosine = compare?.get(queryEmbedding!, hit.chunkId)?.cosine as number | null | undefined
    return { ...hit, similarity: toSimilarity(shareWords(hit.chunkText), cosine, ordinaryLikeness), head: findHead(hit) }
  })
}

/** The best hits first. */
export function searchStore(db: DatabaseSync, request: KnowledgeStackSearchRequest): KnowledgeStackSearchResult[] {
  const { knowledgeStackId, searchType, queryEmbedding, matchCount } = request
  const queryText = inOneSpelling(request.queryText ?? '')
  const shortened = shortenUnknown(queryText.replace(APOSTROPHES, ' '), createWordCount(db))
  const rarityOf = createRarity(db)
  const shareWords = createWordShare(shortened, rarityOf)
  const limit = Math.min(matchCount, MAX_HITS)
  /** Asks for more candidates when copies, or documents that are left out, take places among the best. */
  const collect = (find: (asked: number) => Candidate[], count: number) => {
    for (let asked = count; ; asked = Math.min(8 * asked, MOST_CANDIDATES)) {
      const candidates = find(asked)
      const hits = readHits(db, candidates, request)
      if (hits.length >= count || candidates.length < asked || asked === MOST_CANDIDATES)
        return hits.slice(0, count)
    }
  }
  /** Looks for all words of a question first, then for any of them: hardly a text holds all. */
  const byWords = (count: number, partialCount = count, leastShare = 0) => {
    const hits = collect(asked => findByWords(db, knowledgeStackId, queryText, asked), count)
    if (hits.length > 0)
      return hits
    const [best, ...others] = collect(asked => findByWords(db, knowledgeStackId, shortened, asked, ' OR '), partialCount)
    const numbered = collect(asked => findByNumbers(db, knowledgeStackId, shortened, asked), MOST_NUMBERED_HITS)
    // Of another question to the index, scores cannot be compared.
    const comparable = numbered.map(hit => ({ ...hit, score: best?.score ?? hit.score }))
    const found = new Map([best ?? [], comparable, others].flat().map(hit => [hit.key, hit]))
    return [...found.values()].slice(0, count).filter(({ chunkText }) => shareWords(chunkText) >= leastShare)
  }
  const byMeaning = (embedding: Float32Array, count: number) => collect(asked => findByMeaning(db, knowledgeStackId, embedding, asked), count)

  if (searchType === 'keyword') {
    if (!request.queryText)
      throw new Error('queryText is required for keyword search')
    return withSimilarity(db, byWords(limit), shareWords, request)
  }
  if (searchType === 'semantic') {
    if (!queryEmbedding)
      throw new Error('queryEmbedding is required for semantic search')
    return withSimilarity(db, byMeaning(queryEmbedding, limit), shareWords, request)
  }
  if (searchType === 'hybrid') {
    if (!request.queryText || !queryEmbedding)
      throw new Error('queryText and queryEmbedding are required for hybrid search')
    if (!toTextQuery(queryText))
      return []
    // Texts that hold little more than an "in" of the question would take the places of those that fit by their meaning.
    const leastShare = Math.min(LEAST_SHARE, LEAST_WORDS / longestWords(wordsIn(shortened)).length)
    const worded = byWords(2 * limit, Math.ceil(limit / 2), leastShare)
    const documentIds = findNamedDocuments(db, knowledgeStackId, queryText, rarityOf)
    const inNamed = collect(asked => findInDocuments(db, documentIds, queryEmbedding, asked), 2 * limit)
    const hits = fuse([worded, byMeaning(queryEmbedding, 2 * limit), inNamed])
    return withSimilarity(db, hits.slice(0, limit), shareWords, request)
  }
  throw new Error(`Invalid search type: ${searchType}`)
}
