/**
 * Creates shadow personas, a queue of work for them and a table of their outputs, and adds
 * nullable settings to conversations. Deleting a shadow persona also deletes its outputs through
 * the cascade, but queue rows hold its id as plain text and stay until something removes them.
 * Status and priority in the queue have no default, so an insert has to supply both, while
 * positionInQueue may stay NULL.
 */
export default `
CREATE TABLE shadowPersonas (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  description TEXT,
  personaId TEXT NOT NULL,
  config TEXT NOT NULL,
  extras TEXT
);
--> statement-breakpoint
CREATE TABLE shadowPersonaQueue (
  id TEXT PRIMARY KEY NOT NULL,
  conversationId TEXT NOT NULL,
  shadowPersonaId TEXT NOT NULL,
  status TEXT NOT NULL,
  priority TEXT NOT NULL,
  contextSnapshot TEXT,
  conversationSnapshot TEXT,
  processingMetadata TEXT,
  estimatedProcessingTimeMs INTEGER,
  positionInQueue INTEGER,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL,
  updatedAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE shadowPersonaOutputs (
  id TEXT PRIMARY KEY NOT NULL,
  conversationId TEXT NOT NULL,
  shadowPersonaId TEXT NOT NULL REFERENCES shadowPersonas (id) ON DELETE CASCADE,
  version INTEGER NOT NULL,
  content TEXT,
  modelInfo TEXT,
  toolCalls TEXT,
  completionTokensUsage TEXT,
  responseMetricsInfo TEXT,
  metadata TEXT,
  triggerMessageIds TEXT,
  processingTimeMs INTEGER,
  tokenCount INTEGER,
  extras TEXT,
  rtdId TEXT,
  knowledgeStackChunksId TEXT,
  liveContextResultsIds TEXT,
  attachments TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
ALTER TABLE conversationTexts ADD shadowPersonaSettings TEXT;
`
