/**
 * Creates skill folders and at most one preference row per skillId. Note that isEnabled is text,
 * 'false' by default, so compare it as a string: in JavaScript the string 'false' is truthy.
 */
export default `
CREATE TABLE skillFolders (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  colorIcon TEXT,
  isExpanded INTEGER DEFAULT 1 NOT NULL,
  extras TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE skillPreferences (
  id TEXT PRIMARY KEY NOT NULL,
  skillId TEXT NOT NULL,
  isEnabled TEXT DEFAULT 'false' NOT NULL,
  folderId TEXT,
  extras TEXT
);
--> statement-breakpoint
CREATE UNIQUE INDEX skillPreferences_skillId_unique ON skillPreferences (skillId);
`
