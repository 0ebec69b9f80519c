/**
 * Stores persona versions as full copies of a persona's settings and links personas to tags,
 * reusing the tags table made for prompts. The unique index allows a persona one row per version
 * number: it can have versions 1 and 2, but a second 2 is refused. Deleting a persona removes its
 * versions and tag links, while activeVersionId is plain text that SQLite does not check.
 */
export default `
CREATE TABLE personaVersions (
  id TEXT PRIMARY KEY NOT NULL,
  personaId TEXT NOT NULL REFERENCES personas (id) ON DELETE CASCADE,
  versionNumber INTEGER NOT NULL,
  name TEXT NOT NULL,
  colorIcon TEXT,
  description TEXT,
  systemPrompt TEXT NOT NULL,
  partialRTDInfo TEXT,
  partialSelectableAttachments TEXT,
  partialToolsetsInfo TEXT,
  partialKnowledgeStacksInfo TEXT,
  partialLiveContextsInfo TEXT,
  contextShieldInfo TEXT,
  partialModelInfo TEXT,
  fewShotPrompts TEXT,
  tags TEXT,
  extras TEXT,
  changelog TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE personasToTags (
  personaId TEXT NOT NULL REFERENCES personas (id) ON DELETE CASCADE,
  tagId TEXT NOT NULL REFERENCES tags (id) ON DELETE CASCADE,
  PRIMARY KEY (personaId, tagId)
);
--> statement-breakpoint
ALTER TABLE personas ADD activeVersionId TEXT;
--> statement-breakpoint
CREATE UNIQUE INDEX personaVersionUniqueIdx ON personaVersions (personaId, versionNumber);
--> statement-breakpoint
CREATE INDEX personaVersionIdx ON personaVersions (personaId, versionNumber);
`
