/*
 * Builds the SQL script that sets up a classic store or renews an existing one. It first removes
 * event triggers and routines, then makes sure of the extension, the tables and the indexes, and
 * at last creates triggers and functions. This order is needed: functions are made with a plain
 * CREATE that fails on a namesake, and vector columns need the extension. The functions take their
 * bodies from the same queries that the service sends directly. For an existing store the
 * dimensions must be its own, since its vector column keeps its size.
 */
import type { StoredQuery } from './classicQueries.ts'
import { hasHalfPrecision, searchQueries, vectorExpression, VIEW_QUERIES } from './classicQueries.ts'

/**
 * Only for callers that name no dimensions.
 */
const DEFAULT_DIMENSIONS = 384
/** The database uses lower ids for what it comes with. */
const FIRST_OWN_ID = 16384

/**
 * The name is not quoted, so the database folds it to lower case. Between the dollar signs the
 * query keeps its single quotes as they are, but it must not hold two dollar signs in a row.
 */
function createFunction([name, { parameters, returns, text }]: [string, StoredQuery]) {
  return `CREATE FUNCTION ${name}(${parameters}) RETURNS ${returns} LANGUAGE sql STABLE AS $$ ${text} $$;`
}

/** The schema of a classic store. In a store that exists, functions and triggers are renewed, whoever made them; tables and rows stay. */
export function createPgliteSchema(vectorDimensions = DEFAULT_DIMENSIONS): string {
  // Built without the search in texts, as that form needs a parameter that the functions do not
  // declare.
  const { keyword, semantic, hybrid } = searchQueries(vectorDimensions)
  const functions = { keywordSearchKnowledgeStack: keyword, semanticSearchKnowledgeStack: semantic, hybridSearchKnowledgeStack: hybrid, ...VIEW_QUERIES }
  // The operator class must fit both the type of the indexed expression and the cosine distance of
  // the searches: 3072 dimensions take the first, 384 the second.
  const operators = hasHalfPrecision(vectorDimensions) ? 'halfvec_cosine_ops' : 'vector_cosine_ops'

  // CASCADE also removes the triggers that use a routine, so the CREATE TRIGGER statements meet no
  // namesake; IF EXISTS is needed because one removal may already have taken a later routine
  // along. Routines that belong to an extension are spared, or the vector type would lose its
  // functions. The search vector is derived only when a chunk is inserted or its text is set, so
  // storing a scrubbed text leaves it alone.
  return `
  -- What a stranger's store runs by itself may never end. Event triggers go first: they would run when the others go.
  DO $$ DECLARE name text; BEGIN
    FOREACH name IN ARRAY ARRAY(SELECT quote_ident(evtname) FROM pg_event_trigger) LOOP EXECUTE 'DROP EVENT TRIGGER ' || name; END LOOP;
    FOREACH name IN ARRAY ARRAY(
      SELECT oid::regprocedure::text FROM pg_proc WHERE oid >= ${FIRST_OWN_ID}
        AND NOT EXISTS (SELECT FROM pg_depend WHERE classid = 'pg_proc'::regclass AND objid = pg_proc.oid AND deptype = 'e')
    ) LOOP EXECUTE 'DROP ROUTINE IF EXISTS ' || name || ' CASCADE'; END LOOP;
  END $$;
  CREATE EXTENSION IF NOT EXISTS vector;

  CREATE TABLE IF NOT EXISTS "knowledgeStackDocuments" (
    "id" text PRIMARY KEY DEFAULT gen_random_uuid()::text,
    "knowledgeStackId" text NOT NULL,
    "itemId" text NOT NULL,
    "documentType" text NOT NULL CHECK ("documentType" IN ('file', 'note', 'youTubeLink')),
    "metadata" jsonb DEFAULT '{}',
    "analytics" jsonb DEFAULT '{}',
    "ignored" boolean DEFAULT false,
    "createdAt" timestamp DEFAULT CURRENT_TIMESTAMP,
    "updatedAt" timestamp DEFAULT CURRENT_TIMESTAMP,
    CONSTRAINT unique_item_id UNIQUE ("knowledgeStackId", "itemId")
  );
  CREATE INDEX IF NOT EXISTS idx_documents_knowledgeStackId ON "knowledgeStackDocuments" ("knowledgeStackId");
  CREATE INDEX IF NOT EXISTS idx_documents_ignored ON "knowledgeStackDocuments" ("knowledgeStackId", "ignored") WHERE "ignored" = true;

  CREATE TABLE IF NOT EXISTS "knowledgeStackChunks" (
    "id" text PRIMARY KEY DEFAULT gen_random_uuid()::text,
    "documentId" text NOT NULL REFERENCES "knowledgeStackDocuments" ("id") ON DELETE CASCADE,
    "chunkText" text NOT NULL,
    "chunkOrder" integer NOT NULL,
    "startIndex" integer,
    "endIndex" integer,
    "originalStartIndex" integer,
    "originalEndIndex" integer,
    "overlapBefore" integer DEFAULT 0,
    "overlapAfter" integer DEFAULT 0,
    "metadata" jsonb DEFAULT '{}',
    "searchVector" tsvector,
    "scrubbedChunk" text,
    "createdAt" timestamp DEFAULT CURRENT_TIMESTAMP,
    CONSTRAINT unique_chunk_order UNIQUE ("documentId", "chunkOrder")
  );
  ALTER TABLE "knowledgeStackChunks" ALTER COLUMN "chunkText" SET STORAGE EXTENDED;
  ALTER TABLE "knowledgeStackChunks" ALTER COLUMN "scrubbedChunk" SET STORAGE EXTENDED;
  CREATE INDEX IF NOT EXISTS idx_chunks_documentId ON "knowledgeStackChunks" ("documentId");
  CREATE INDEX IF NOT EXISTS idx_chunks_searchVector ON "knowledgeStackChunks" USING gin ("searchVector") WHERE "searchVector" IS NOT NULL;

  CREATE TABLE IF NOT EXISTS "knowledgeStackVectors" (
    "id" text PRIMARY KEY DEFAULT gen_random_uuid()::text,
    "chunkId" text NOT NULL REFERENCES "knowledgeStackChunks" ("id") ON DELETE CASCADE,
    "embedding" vector(${vectorDimensions}),
    "createdAt" timestamp DEFAULT CURRENT_TIMESTAMP
  );
  CREATE INDEX IF NOT EXISTS idx_vectors_chunkId ON "knowledgeStackVectors" ("chunkId");
  CREATE INDEX IF NOT EXISTS idx_vectors_embedding ON "knowledgeStackVectors" USING hnsw (${vectorExpression('"embedding"', vectorDimensions)} ${operators});

  CREATE FUNCTION update_updated_at_column() RETURNS trigger LANGUAGE plpgsql AS $$
    BEGIN NEW."updatedAt" = CURRENT_TIMESTAMP; RETURN NEW; END $$;
  CREATE TRIGGER update_documents_updated_at BEFORE UPDATE ON "knowledgeStackDocuments" FOR EACH ROW EXECUTE FUNCTION update_updated_at_column();
  CREATE FUNCTION updateSearchVector() RETURNS trigger LANGUAGE plpgsql AS $$
    BEGIN NEW."searchVector" = to_tsvector('english', NEW."chunkText"); RETURN NEW; END $$;
  CREATE TRIGGER tsvectorupdate BEFORE INSERT OR UPDATE OF "chunkText" ON "knowledgeStackChunks" FOR EACH ROW EXECUTE FUNCTION updateSearchVector();

  ${Object.entries(functions).map(createFunction).join('\n')}
`
}
