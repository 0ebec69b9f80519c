/**
 * Adds turnstile folders and four nullable turnstile columns. Existing turnstiles get a NULL
 * folderId here, which the backfill entry that follows replaces with a real folder.
 */
export default `
CREATE TABLE turnstileFolders (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  colorIcon TEXT,
  isExpanded INTEGER DEFAULT 1 NOT NULL,
  extras TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
ALTER TABLE turnstiles ADD description TEXT;
--> statement-breakpoint
ALTER TABLE turnstiles ADD colorIcon TEXT;
--> statement-breakpoint
ALTER TABLE turnstiles ADD folderId TEXT;
--> statement-breakpoint
ALTER TABLE turnstiles ADD fallbackModelInfo TEXT;
`
