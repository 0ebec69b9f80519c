/**
 * Gives tools, toolsets and live contexts a folder table apiece, all with the same columns, and a
 * folderId to point into it. The three folderId columns have no reference, so SQLite accepts an id
 * from the wrong folder table and keeps the id after its folder is deleted.
 */
export default `
CREATE TABLE toolFolders (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  colorIcon TEXT,
  isExpanded INTEGER DEFAULT 1 NOT NULL,
  extras TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE toolsetFolders (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  colorIcon TEXT,
  isExpanded INTEGER DEFAULT 1 NOT NULL,
  extras TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE liveContextFolders (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  colorIcon TEXT,
  isExpanded INTEGER DEFAULT 1 NOT NULL,
  extras TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
ALTER TABLE tools ADD folderId TEXT;
--> statement-breakpoint
ALTER TABLE toolsets ADD folderId TEXT;
--> statement-breakpoint
ALTER TABLE liveContexts ADD folderId TEXT;
`
