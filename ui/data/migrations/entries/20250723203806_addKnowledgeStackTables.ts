/**
 * Creates the storage for knowledge stacks, their folders and the chunks retrieved for messages,
 * then links chat splits, messages and personas to it. A message points at its chunks row through
 * knowledgeStackChunksId, and deleting that row sets the link to NULL while the message stays.
 * Deleting a parent folder likewise leaves its subfolders with a NULL parent. A stack's own
 * folderId has no such reference, so code that deletes a folder has to deal with its stacks
 * itself.
 */
export default `
CREATE TABLE conversationTextMessageKnowledgeStackChunks (
  id TEXT PRIMARY KEY NOT NULL,
  knowledgeStackIds TEXT,
  searchQuery TEXT,
  chunks TEXT,
  querySettings TEXT,
  extras TEXT,
  totalChunksRetrieved INTEGER
);
--> statement-breakpoint
CREATE TABLE knowledgeStackFolders (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  colorIcon TEXT,
  isExpanded INTEGER DEFAULT 1 NOT NULL,
  sortOrder INTEGER DEFAULT -1 NOT NULL,
  folderParentId TEXT REFERENCES knowledgeStackFolders (id) ON DELETE SET NULL,
  extras TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE knowledgeStacks (
  id TEXT PRIMARY KEY NOT NULL,
  title TEXT NOT NULL,
  text TEXT,
  source TEXT DEFAULT 'custom' NOT NULL,
  sortOrder INTEGER,
  folderId TEXT,
  status TEXT DEFAULT 'draft' NOT NULL,
  files TEXT,
  notes TEXT,
  youTubeLinks TEXT,
  folders TEXT,
  obsidianVaults TEXT,
  composeStats TEXT,
  composeSettings TEXT,
  querySettings TEXT,
  vectorInfo TEXT,
  extras TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL,
  updatedAt TEXT DEFAULT CURRENT_TIMESTAMP
);
--> statement-breakpoint
ALTER TABLE conversationTextChatSplits ADD knowledgeStacksInfo TEXT;
--> statement-breakpoint
ALTER TABLE conversationTextMessages ADD knowledgeStackChunksId TEXT REFERENCES conversationTextMessageKnowledgeStackChunks (id) ON DELETE SET NULL;
--> statement-breakpoint
ALTER TABLE personas ADD partialKnowledgeStacksInfo TEXT;
`
