/** The queries that read a classic store. Such a store also holds them as functions, but these are never called: they may be missing, or made by anybody. */

const JOINED = `"knowledgeStackDocuments" document JOIN "knowledgeStackChunks" chunk ON chunk."documentId" = document."id"`
/**
 * IS NOT TRUE also lets a null through, which a comparison with false would drop.
 */
const SEARCHED = `document."knowledgeStackId" = $1 AND document."ignored" IS NOT TRUE`
/**
 * Joins what is known of the item and of the chunk in one object, so that a hit names its item
 * without a second query.
 */
const METADATA = `jsonb_build_object('itemId', document."itemId", 'documentType', document."documentType", 'documentMetadata', document."metadata", 'chunkMetadata', chunk."metadata")`
/**
 * Together with the score and the scrubbed text these columns must keep the order and types of
 * HITS, since a database function matches its result to the declared table by position.
 */
const HIT = `chunk."id" AS "chunkId", document."knowledgeStackId", chunk."chunkText", chunk."chunkOrder", ${METADATA} AS "metadata"`
const HITS = 'TABLE ("chunkId" text, "knowledgeStackId" text, "chunkText" text, "chunkOrder" integer, "metadata" jsonb, "score" real, "scrubbedChunk" text)'

/**
 * The language must be the one that the trigger uses for the search vector: both then reduce
 * "running" to "run". This way of reading a query raises no error for stray quotes or operators in
 * the words.
 */
const WORDS = `websearch_to_tsquery('english', $2)`
/**
 * One part filters and the other sorts. inTexts answers the same two parts, so the queries can
 * take either.
 */
const IN_INDEX = { matches: `chunk."searchVector" @@ ${WORDS}`, rank: `ts_rank_cd(chunk."searchVector", ${WORDS})` }

/** A condition for words that the index does not know, since their scripts have no blanks. The words are a further parameter. */
function inTexts(words: string) {
  // The argument is a placeholder such as $4, not the words themselves. A text matches if no word
  // is missing from it. An empty $2 has to be let through, because an empty query matches nothing
  // in the index. The rank is the share of the text that the words cover: a word of two characters
  // that occurs three times in 60 characters gives 6 / 60 = 0.1, and the factor 1.0 keeps this
  // from being a division of whole numbers.
  return {
    matches: `NOT EXISTS (SELECT FROM unnest(${words}::text[]) word WHERE strpos(lower(chunk."chunkText"), lower(word)) = 0) AND ($2 = '' OR ${IN_INDEX.matches})`,
    rank: `(SELECT sum(length(chunk."chunkText") - length(replace(lower(chunk."chunkText"), lower(word), ''))) FROM unnest(${words}::text[]) word) * 1.0 / length(chunk."chunkText")`,
  }
}

/** Longer vectors have an index of half the precision, which only serves queries of the same precision. */
export const hasHalfPrecision = (dimensions: number): boolean => dimensions > 2000
/**
 * Index and query must use the same expression, or the database passes over the index; that is why
 * the schema calls this too. For 3072 dimensions "embedding" becomes ("embedding"::halfvec(3072)),
 * for 384 it stays as it is.
 */
export const vectorExpression = (vector: string, dimensions: number): string => hasHalfPrecision(dimensions) ? `(${vector}::halfvec(${dimensions}))` : vector

/**
 * The operator gives the cosine distance: 0 for the same direction, 1 for a right angle, 2 for the
 * opposite. Both sides are brought to the same type.
 */
function distance(query: string, dimensions: number) {
  return `${vectorExpression('vector."embedding"', dimensions)} <=> ${vectorExpression(`${query}::vector`, dimensions)}`
}
/**
 * Chunks without a vector drop out of this join, so only a search for words can find them.
 */
const WITH_VECTORS = `${JOINED} JOIN "knowledgeStackVectors" vector ON vector."chunkId" = chunk."id"`

/**
 * The placeholders of the text follow the order of the parameters, so one text serves as a direct
 * query and as the body of a function. The defaults hold only for calls of the function; whoever
 * sends the text itself must give every value.
 */
export interface StoredQuery { parameters: string, returns: string, text: string }

/** The better hits first. Words are looked up in the index, or in the texts themselves. Both lists of a hybrid search give the more to a hit, the further ahead it stands in them. */
export function searchQueries(dimensions: number, isInTexts = false): Record<'keyword' | 'semantic' | 'hybrid', StoredQuery> {
  // The list of words comes after the other parameters, which end at $3 in a keyword search and at
  // $5 in a hybrid one. A text with this list has one placeholder more than its parameters
  // declare, so it can only be sent directly.
  const [alone, amongBoth] = isInTexts ? [inTexts('$4'), inTexts('$6')] : [IN_INDEX, IN_INDEX]
  // Keyword and semantic searches answer up to twice the wanted number: 10 gives 20, and 50 is cut
  // to 30 and gives 60. A hybrid search draws that many from each list, but answers 30 at most.
  // With an offset of 60, third place in both lists gives 2 / 63 = 0.032 and beats first place in
  // one, 1 / 61 = 0.016. Vectors are sorted by the bare distance, as their index serves only that
  // order, and are numbered after the limit.
  return {
    keyword: {
      parameters: 'knowledge_stack_id text, query_text text, match_count integer DEFAULT 10',
      returns: HITS,
      text: `
        SELECT ${HIT}, (${alone.rank})::real AS "score", chunk."scrubbedChunk"
        FROM ${JOINED} WHERE ${SEARCHED} AND ${alone.matches}
        ORDER BY "score" DESC LIMIT least($3, 30) * 2`,
    },
    semantic: {
      parameters: `knowledge_stack_id text, query_embedding vector(${dimensions}), match_count integer DEFAULT 10`,
      returns: HITS,
      text: `
        SELECT ${HIT}, (1 - (${distance('$2', dimensions)}))::real AS "score", chunk."scrubbedChunk"
        FROM ${WITH_VECTORS} WHERE ${SEARCHED}
        ORDER BY ${distance('$2', dimensions)} LIMIT least($3, 30) * 2`,
    },
    hybrid: {
      parameters: `knowledge_stack_id text, query_text text, query_embedding vector(${dimensions}), match_count integer DEFAULT 10, rrf_k integer DEFAULT 60`,
      returns: HITS,
      text: `
        WITH places AS (
          (SELECT chunk."id", row_number() OVER (ORDER BY ${amongBoth.rank} DESC) AS place
            FROM ${JOINED} WHERE ${SEARCHED} AND ${amongBoth.matches}
            ORDER BY place LIMIT least($4, 30) * 2)
          UNION ALL
          (SELECT near."id", row_number() OVER (ORDER BY near.distance) AS place FROM (
            SELECT chunk."id", ${distance('$3', dimensions)} AS distance FROM ${WITH_VECTORS} WHERE ${SEARCHED}
            ORDER BY ${distance('$3', dimensions)} LIMIT least($4, 30) * 2) near)
        ), fused AS (
          SELECT "id", sum(1.0 / ($5 + place)) AS score FROM places GROUP BY "id" ORDER BY score DESC LIMIT least($4, 30)
        )
        SELECT ${HIT}, fused.score::real AS "score", chunk."scrubbedChunk"
        FROM ${JOINED} JOIN fused ON fused."id" = chunk."id" ORDER BY fused.score DESC`,
    },
  }
}

/**
 * A subquery and not a join, so that a document without chunks still appears, with 0. The query
 * around it must call its table "document".
 */
const CHUNK_COUNT = `(SELECT count(*)::integer FROM "knowledgeStackChunks" WHERE "documentId" = document."id")`
/**
 * The fallback is SQL and not a value: a text needs its own quotes, and another fact can stand
 * there. It serves for a missing key and for a JSON null, but not for an empty text.
 */
const fact = (name: string, fallback = `''`) => `coalesce(document."metadata"->>'${name}', ${fallback})`
/**
 * A web link shows the nesting: its title is taken first, then its address, and only then the
 * fixed name.
 */
const ITEM_NAME = `CASE document."documentType"
  WHEN 'file' THEN ${fact('fileName', `'Untitled File'`)}
  WHEN 'note' THEN ${fact('noteTitle', `'Untitled Note'`)}
  WHEN 'youTubeLink' THEN ${fact('youTubeTitle', `'Untitled Video'`)}
  WHEN 'webLink' THEN ${fact('webLinkTitle', fact('webLinkUrl', `'Untitled Link'`))}
  WHEN 'conversation' THEN ${fact('conversationTitle', `'Untitled Conversation'`)}
  WHEN 'conversationProject' THEN ${fact('projectTitle', `'Untitled Project'`)}
  ELSE 'Untitled Item' END`

/**
 * Must list the same columns in the same order as CHUNKS_OF_ITEM selects them.
 */
const CHUNKS = `TABLE ("chunkId" text, "chunkText" text, "chunkOrder" integer, "startIndex" integer, "endIndex" integer, "originalStartIndex" integer, "originalEndIndex" integer,
  "overlapBefore" integer, "overlapAfter" integer, "hasOverlapBefore" boolean, "hasOverlapAfter" boolean, "metadata" jsonb, "scrubbedChunk" text)`
/**
 * The text ends with its order, so that the paginated query can append its limit. As chunkOrder is
 * unique within a document, pages neither overlap nor leave gaps while the chunks stay unchanged.
 * Start and end places come as stored, with null where insertChunks was given 0.
 */
const CHUNKS_OF_ITEM = `
  SELECT chunk."id" AS "chunkId", chunk."chunkText", chunk."chunkOrder", chunk."startIndex", chunk."endIndex", chunk."originalStartIndex", chunk."originalEndIndex",
    coalesce(chunk."overlapBefore", 0) AS "overlapBefore", coalesce(chunk."overlapAfter", 0) AS "overlapAfter",
    coalesce(chunk."overlapBefore", 0) > 0 AS "hasOverlapBefore", coalesce(chunk."overlapAfter", 0) > 0 AS "hasOverlapAfter",
    coalesce(chunk."metadata", '{}') AS "metadata", chunk."scrubbedChunk"
  FROM ${JOINED} WHERE document."knowledgeStackId" = $1 AND document."itemId" = $2 ORDER BY chunk."chunkOrder"`

/**
 * A document without this figure gives null, which the sum passes over; if no document has it, the
 * result is 0.
 */
const count = (name: string) => `coalesce(sum((document."analytics"->'counts'->>'${name}')::numeric), 0)`
/**
 * Rounded after adding and not before: 12.4 and 3.3 give 16.
 */
const time = (name: string) => `round(coalesce(sum((document."analytics"->'timings'->>'${name}')::numeric), 0))`

/**
 * The keys become the names of database functions, and each text must yield the columns that its
 * returns declares. Queries that count without grouping answer one row even when nothing is found,
 * with null for the sums; the analytics of a stack avoid this with HAVING and answer no row. One
 * scrubbed chunk of three gives a coverage of 33.33, and nullif keeps a stack without chunks from
 * dividing by zero. A thousand words take 1000 / 225, rounded up to 5 minutes.
 */
export const VIEW_QUERIES = {
  getKnowledgeStackDocuments: {
    parameters: 'knowledge_stack_id text',
    returns: 'TABLE ("documentId" text, "itemId" text, "documentType" text, "totalChunks" integer, "metadata" jsonb, "createdAt" timestamp, "updatedAt" timestamp)',
    text: `
      SELECT document."id" AS "documentId", document."itemId", document."documentType", ${CHUNK_COUNT} AS "totalChunks", document."metadata", document."createdAt", document."updatedAt"
      FROM "knowledgeStackDocuments" document WHERE document."knowledgeStackId" = $1 ORDER BY document."documentType", ${ITEM_NAME}`,
  },
  getStitchableFiles: {
    parameters: 'knowledge_stack_id text',
    returns: 'TABLE ("itemId" text, "fileName" text, "filePath" text, "mimeType" text, "chunkCount" integer)',
    text: `
      SELECT document."itemId", ${fact('fileName')} AS "fileName", ${fact('filePath')} AS "filePath",
        ${fact('mimeType')} AS "mimeType", ${CHUNK_COUNT} AS "chunkCount"
      FROM "knowledgeStackDocuments" document WHERE document."knowledgeStackId" = $1 AND document."documentType" = 'file' ORDER BY "fileName"`,
  },
  getStitchableItems: {
    parameters: 'knowledge_stack_id text',
    returns: 'TABLE ("itemId" text, "itemName" text, "itemPath" text, "itemType" text, "mimeType" text, "chunkCount" integer)',
    text: `
      SELECT document."itemId", ${ITEM_NAME} AS "itemName",
        CASE document."documentType" WHEN 'file' THEN ${fact('filePath', 'document."itemId"')} ELSE document."itemId" END AS "itemPath",
        document."documentType" AS "itemType", ${fact('mimeType', `'text/plain'`)} AS "mimeType", ${CHUNK_COUNT} AS "chunkCount"
      FROM "knowledgeStackDocuments" document WHERE document."knowledgeStackId" = $1 ORDER BY "itemType", "itemName"`,
  },
  getChunksWithOverlapInfo: {
    parameters: 'knowledge_stack_id text, item_id text',
    returns: CHUNKS,
    text: CHUNKS_OF_ITEM,
  },
  getChunksWithOverlapInfoPaginated: {
    parameters: 'knowledge_stack_id text, item_id text, page_size integer DEFAULT 100, page_offset integer DEFAULT 0',
    returns: CHUNKS,
    text: `${CHUNKS_OF_ITEM} LIMIT $3 OFFSET $4`,
  },
  getChunkStatsForFile: {
    parameters: 'knowledge_stack_id text, item_id text',
    returns: 'TABLE ("totalChunks" integer, "scrubbedChunks" integer, "totalOriginalSize" bigint, "totalScrubbedSize" bigint)',
    text: `
      SELECT count(*)::integer AS "totalChunks", count(chunk."scrubbedChunk")::integer AS "scrubbedChunks",
        sum(length(chunk."chunkText")) AS "totalOriginalSize",
        sum(length(coalesce(chunk."scrubbedChunk", chunk."chunkText"))) AS "totalScrubbedSize"
      FROM ${JOINED} WHERE document."knowledgeStackId" = $1 AND document."itemId" = $2`,
  },
  /** Unlike in an item's figures, an empty scrubbed text counts as none here. */
  getPiiAnalytics: {
    parameters: 'knowledge_stack_id text',
    returns: 'TABLE ("totalChunks" integer, "scrubbedChunks" integer, "unscrubbedChunks" integer, "totalOriginalSize" bigint, "totalScrubbedSize" bigint, "scrubCoveragePercentage" numeric)',
    text: `
      SELECT count(*)::integer AS "totalChunks", count(nullif(chunk."scrubbedChunk", ''))::integer AS "scrubbedChunks",
        (count(*) - count(nullif(chunk."scrubbedChunk", '')))::integer AS "unscrubbedChunks",
        sum(length(chunk."chunkText")) AS "totalOriginalSize",
        sum(length(coalesce(nullif(chunk."scrubbedChunk", ''), chunk."chunkText"))) AS "totalScrubbedSize",
        coalesce(round(count(nullif(chunk."scrubbedChunk", '')) * 100.0 / nullif(count(*), 0), 2), 0.0) AS "scrubCoveragePercentage"
      FROM ${JOINED} WHERE document."knowledgeStackId" = $1`,
  },
  getKnowledgeStackAnalytics: {
    parameters: 'knowledge_stack_id text',
    returns: 'jsonb',
    text: `
      SELECT jsonb_build_object(
        'wordCount', ${count('words')}, 'characterCount', ${count('characters')}, 'readingTimeMinutes', ceil(${count('words')} / 225),
        'lastComposedAt', to_char(now() AT TIME ZONE 'UTC', 'YYYY-MM-DD"T"HH24:MI:SS.MS"Z"'),
        'timings', jsonb_build_object('loadingItemsMs', ${time('processingMs')}, 'databaseWriteMs', ${time('databaseWriteMs')},
          'splittingChunksMs', ${time('splittingChunksMs')}, 'embeddingChunksMs', ${time('embeddingChunksMs')}, 'totalMs', ${time('processingMs')}),
        'breakdown', (SELECT jsonb_object_agg(kind.name, kind.counts) FROM (
          SELECT CASE document."documentType" WHEN 'note' THEN 'notes' WHEN 'youTubeLink' THEN 'youTubeLinks' ELSE 'files' END AS name,
            jsonb_build_object('count', count(*), 'totalChunks', ${count('totalChunks')}, 'availableChunks', ${count('availableChunks')},
              'skippedChunks', ${count('skippedChunks')}) AS counts
          FROM "knowledgeStackDocuments" document WHERE document."knowledgeStackId" = $1 GROUP BY name) kind)
      ) AS "analytics"
      FROM "knowledgeStackDocuments" document WHERE document."knowledgeStackId" = $1 HAVING count(*) > 0`,
  },
} satisfies Record<string, StoredQuery>
