/**
 * Adds crew folders. Deleting one deletes the crews in it, and through them their memberships,
 * unlike folder links elsewhere that are set to NULL.
 */
export default `
CREATE TABLE crewFolders (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  colorIcon TEXT,
  isExpanded INTEGER DEFAULT 1 NOT NULL,
  extras TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
ALTER TABLE crews ADD folderId TEXT REFERENCES crewFolders (id) ON DELETE CASCADE;
`
