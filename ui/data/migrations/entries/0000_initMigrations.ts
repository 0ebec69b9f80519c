/**
 * Holds the SQL that creates the first tables, the full-text search table and the unique indexes,
 * divided into single statements by the breakpoint lines. Deleting a conversation cascades to its
 * chat splits, their messages and the tool calls of those, while a deleted branch parent or
 * project parent only empties the column that names it. Bookmarks, live context results and
 * `toolsToToolsetsId` carry no reference, so the triggers in careForWorkspaceSchema.ts clean up
 * after them. The unique index on `settings.key` is what lets the lock record be written as an
 * upsert. In `search` only `content` is indexed; the other columns are merely stored beside it.
 */
export default `
CREATE TABLE workspaces (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  slug TEXT NOT NULL,
  isActive INTEGER DEFAULT 0 NOT NULL,
  colorIcon TEXT,
  extras TEXT
);
--> statement-breakpoint
CREATE TABLE conversationTexts (
  id TEXT PRIMARY KEY NOT NULL,
  title TEXT NOT NULL,
  type TEXT,
  projectId TEXT,
  chatSplitsOrder TEXT,
  extras TEXT,
  archivedAt TEXT,
  lastActivityAt TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE conversationTextChatSplits (
  id TEXT PRIMARY KEY NOT NULL,
  conversationId TEXT NOT NULL REFERENCES conversationTexts (id) ON DELETE CASCADE,
  modelInfo TEXT,
  systemPrompt TEXT,
  attachments TEXT,
  rtdInfo TEXT,
  toolsetsInfo TEXT,
  liveContextsInfo TEXT,
  extras TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE conversationTextMessages (
  id TEXT PRIMARY KEY NOT NULL,
  chatSplitId TEXT NOT NULL REFERENCES conversationTextChatSplits (id) ON DELETE CASCADE,
  branchParentId TEXT REFERENCES conversationTextMessages (id) ON DELETE SET NULL,
  role TEXT NOT NULL,
  content TEXT,
  modelInfo TEXT,
  attachments TEXT,
  contextShieldInfo TEXT,
  rtdId TEXT REFERENCES conversationTextMessageRTD (id) ON DELETE SET NULL,
  toolsetsInfo TEXT,
  liveContextResultsIds TEXT,
  completionTokensUsage TEXT,
  toolCallTokensUsageAggregate TEXT,
  responseMetricsInfo TEXT,
  forgeContent TEXT,
  extras TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL,
  updatedAt TEXT DEFAULT CURRENT_TIMESTAMP
);
--> statement-breakpoint
CREATE TABLE conversationTextMessageToolCalls (
  id TEXT PRIMARY KEY NOT NULL,
  messageId TEXT NOT NULL REFERENCES conversationTextMessages (id) ON DELETE CASCADE,
  calls TEXT,
  usage TEXT,
  extras TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE conversationTextMessageRTD (
  id TEXT PRIMARY KEY NOT NULL,
  provider TEXT,
  synthesizedQuery TEXT,
  sources TEXT,
  extras TEXT
);
--> statement-breakpoint
CREATE TABLE conversationTextProjects (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  projectParentId TEXT REFERENCES conversationTextProjects (id) ON DELETE SET NULL,
  description TEXT,
  colorIcon TEXT,
  isExpanded INTEGER DEFAULT 1 NOT NULL,
  sortOrder INTEGER DEFAULT -1 NOT NULL,
  systemPrompt TEXT,
  modelInfo TEXT,
  rtdInfo TEXT,
  attachments TEXT,
  toolsetsInfo TEXT,
  liveContextsInfo TEXT,
  extras TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE bookmarkedEntites (
  id TEXT PRIMARY KEY NOT NULL,
  entity TEXT NOT NULL,
  entityId TEXT NOT NULL,
  content TEXT NOT NULL,
  extras TEXT
);
--> statement-breakpoint
CREATE TABLE settings (
  id TEXT PRIMARY KEY NOT NULL,
  key TEXT NOT NULL,
  value TEXT
);
--> statement-breakpoint
CREATE TABLE languageModelsProviders (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  providerId TEXT NOT NULL,
  credentials TEXT,
  models TEXT,
  extras TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE languageModelConfigs (
  id TEXT PRIMARY KEY NOT NULL,
  providerId TEXT NOT NULL,
  modelId TEXT NOT NULL,
  value TEXT,
  extras TEXT
);
--> statement-breakpoint
CREATE TABLE languageModelParamsPresets (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  value TEXT NOT NULL,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE modelMatchmakerStrengthPresets (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  payload TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE splitPresets (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  type TEXT DEFAULT 'conversationText' NOT NULL,
  templates TEXT NOT NULL
);
--> statement-breakpoint
CREATE TABLE insightsLanguageModelUsage (
  id TEXT PRIMARY KEY NOT NULL,
  providerId TEXT NOT NULL,
  modelId TEXT NOT NULL,
  providerType TEXT NOT NULL,
  promptTokens INTEGER DEFAULT 0 NOT NULL,
  completionTokens INTEGER DEFAULT 0 NOT NULL,
  totalTokens INTEGER DEFAULT 0 NOT NULL,
  inputCostInUSD REAL DEFAULT 0 NOT NULL,
  outputCostInUSD REAL DEFAULT 0 NOT NULL,
  totalCostInUSD REAL DEFAULT 0 NOT NULL,
  timeToFirstResponseInSec REAL,
  totalTimeInSec REAL,
  tokensPerSec REAL,
  conversationId TEXT,
  chatSplitId TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE tools (
  id TEXT PRIMARY KEY NOT NULL,
  toolId TEXT NOT NULL,
  name TEXT NOT NULL,
  config TEXT NOT NULL,
  notes TEXT,
  provider TEXT,
  compatibility TEXT,
  colorIcon TEXT,
  extras TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL,
  updatedAt TEXT DEFAULT CURRENT_TIMESTAMP
);
--> statement-breakpoint
CREATE TABLE toolsets (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  priority INTEGER,
  notes TEXT,
  colorIcon TEXT,
  extras TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE toolsToToolsets (
  id TEXT PRIMARY KEY NOT NULL,
  toolId TEXT NOT NULL REFERENCES tools (id) ON DELETE CASCADE,
  provider TEXT,
  toolsetId TEXT NOT NULL REFERENCES toolsets (id) ON DELETE CASCADE,
  extras TEXT
);
--> statement-breakpoint
CREATE TABLE toolConfigs (
  id TEXT PRIMARY KEY NOT NULL,
  toolId TEXT NOT NULL REFERENCES tools (id) ON DELETE CASCADE,
  provider TEXT,
  customArgs TEXT,
  args TEXT,
  env TEXT,
  toolsToToolsetsId TEXT,
  extras TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE liveContexts (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  type TEXT NOT NULL,
  notes TEXT,
  prompt TEXT,
  colorIcon TEXT,
  payload TEXT NOT NULL,
  extras TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE liveContextResults (
  id TEXT PRIMARY KEY NOT NULL,
  messageId TEXT,
  liveContextId TEXT,
  data TEXT,
  isSelected INTEGER DEFAULT 0 NOT NULL
);
--> statement-breakpoint
CREATE TABLE personas (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  colorIcon TEXT,
  description TEXT,
  systemPrompt TEXT NOT NULL,
  partialRTDInfo TEXT,
  partialSelectableAttachments TEXT,
  partialToolsetsInfo TEXT,
  partialLiveContextsInfo TEXT,
  contextShieldInfo TEXT,
  partialModelInfo TEXT,
  fewShotPrompts TEXT,
  extras TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE turnstiles (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  entries TEXT NOT NULL,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE attachments (
  id TEXT PRIMARY KEY NOT NULL,
  type TEXT NOT NULL,
  name TEXT NOT NULL,
  fileId TEXT NOT NULL,
  metadata TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE VIRTUAL TABLE search USING fts5(entity UNINDEXED, entityId UNINDEXED, content, extras UNINDEXED);
--> statement-breakpoint
CREATE UNIQUE INDEX workspaces_slug_unique ON workspaces (slug);
--> statement-breakpoint
CREATE UNIQUE INDEX settings_key_unique ON settings (key);
--> statement-breakpoint
CREATE UNIQUE INDEX languageModelConfigs_providerId_modelId_unique ON languageModelConfigs (providerId, modelId);
--> statement-breakpoint
CREATE UNIQUE INDEX languageModelParamsPresets_name_unique ON languageModelParamsPresets (name);
--> statement-breakpoint
CREATE UNIQUE INDEX modelMatchmakerStrengthPresets_name_unique ON modelMatchmakerStrengthPresets (name);
`
