/**
 * Creates a flat list of persona folders, indexed by name, and lets a persona name its folder.
 * Existing personas start with a NULL folderId.
 */
export default `
CREATE TABLE personaFolders (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  colorIcon TEXT,
  isExpanded INTEGER DEFAULT 1 NOT NULL,
  sortOrder INTEGER DEFAULT -1 NOT NULL,
  extras TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
ALTER TABLE personas ADD folderId TEXT;
--> statement-breakpoint
CREATE INDEX personaFoldersNameIdx ON personaFolders (name);
`
