/**
 * Extends library prompts with versions, tags, variable values, test runs and comparisons of two
 * runs. These hang off the prompt by cascading references, so with foreign keys enforced, deleting
 * a prompt removes them but leaves the tags themselves. Deleting a test run also removes
 * comparisons that use it on either side. By contrast, versionId on a run and activeVersionId on a
 * prompt are unchecked text, so they can outlive the version they name. Tag names are unique, a
 * prompt carries a given tag once, and the unique index on promptId and variableName allows one
 * stored value per variable: saving again means updating that row.
 */
export default `
CREATE TABLE tags (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE promptsVersions (
  id TEXT PRIMARY KEY NOT NULL,
  promptId TEXT NOT NULL REFERENCES promptsLibraryPrompts (id) ON DELETE CASCADE,
  versionNumber INTEGER NOT NULL,
  title TEXT NOT NULL,
  text TEXT NOT NULL,
  variables TEXT,
  changelog TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE promptsToTags (
  promptId TEXT NOT NULL REFERENCES promptsLibraryPrompts (id) ON DELETE CASCADE,
  tagId TEXT NOT NULL REFERENCES tags (id) ON DELETE CASCADE,
  PRIMARY KEY (promptId, tagId)
);
--> statement-breakpoint
CREATE TABLE promptsVariableValues (
  id TEXT PRIMARY KEY NOT NULL,
  promptId TEXT NOT NULL REFERENCES promptsLibraryPrompts (id) ON DELETE CASCADE,
  variableName TEXT NOT NULL,
  value TEXT,
  updatedAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE promptsTestRuns (
  id TEXT PRIMARY KEY NOT NULL,
  promptId TEXT NOT NULL REFERENCES promptsLibraryPrompts (id) ON DELETE CASCADE,
  versionId TEXT NOT NULL,
  modelId TEXT NOT NULL,
  modelName TEXT NOT NULL,
  providerId TEXT NOT NULL,
  temperature REAL NOT NULL,
  maxTokens INTEGER NOT NULL,
  systemPromptEnabled INTEGER DEFAULT 0 NOT NULL,
  systemPrompt TEXT,
  variableValues TEXT,
  resolvedPrompt TEXT NOT NULL,
  output TEXT,
  error TEXT,
  latencyMs INTEGER,
  inputTokens INTEGER,
  outputTokens INTEGER,
  notes TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE promptsComparisons (
  id TEXT PRIMARY KEY NOT NULL,
  promptId TEXT NOT NULL REFERENCES promptsLibraryPrompts (id) ON DELETE CASCADE,
  firstRunId TEXT NOT NULL REFERENCES promptsTestRuns (id) ON DELETE CASCADE,
  secondRunId TEXT NOT NULL REFERENCES promptsTestRuns (id) ON DELETE CASCADE,
  outcome TEXT NOT NULL,
  isBlind INTEGER DEFAULT 0 NOT NULL,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
ALTER TABLE promptsLibraryPrompts ADD activeVersionId TEXT;
--> statement-breakpoint
CREATE UNIQUE INDEX tags_name_unique ON tags (name);
--> statement-breakpoint
CREATE INDEX tagNameIdx ON tags (name);
--> statement-breakpoint
CREATE UNIQUE INDEX promptsVariableValues_promptId_variableName_unique ON promptsVariableValues (promptId, variableName);
`
