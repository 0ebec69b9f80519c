/**
 * Sets up the prompt library: one table of folders and one of prompts. Both folderParentId and
 * folderId are plain text without a REFERENCES clause, so SQLite neither checks them nor clears
 * them when a folder is deleted.
 */
export default `
CREATE TABLE promptsLibraryFolders (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  colorIcon TEXT,
  isExpanded INTEGER DEFAULT 1 NOT NULL,
  sortOrder INTEGER DEFAULT -1 NOT NULL,
  folderParentId TEXT,
  extras TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE promptsLibraryPrompts (
  id TEXT PRIMARY KEY NOT NULL,
  title TEXT NOT NULL,
  text TEXT NOT NULL,
  folderId TEXT,
  source TEXT DEFAULT 'custom' NOT NULL,
  isBookmarked INTEGER DEFAULT 0 NOT NULL,
  extras TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL,
  updatedAt TEXT DEFAULT CURRENT_TIMESTAMP
);
`
