/**
 * Creates nested attachment folders, widens attachments, then moves attachments without a folder
 * into a fixed 'Misc' folder. On the first run that is every existing attachment, as folderId has
 * just been added; with no attachments, no folder is made. SQLite accepts a new NOT NULL column
 * only with a non-null default, hence 'notProcessed'. It also refuses CURRENT_TIMESTAMP as the
 * default of an added column, so updatedAt stays nullable and moved rows take createdAt unless
 * they already have a value.
 */
export default `
CREATE TABLE attachmentsStudioFolders (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  colorIcon TEXT,
  isExpanded INTEGER DEFAULT 1 NOT NULL,
  sortOrder INTEGER DEFAULT -1 NOT NULL,
  folderParentId TEXT REFERENCES attachmentsStudioFolders (id) ON DELETE SET NULL,
  extras TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
ALTER TABLE attachments ADD folderId TEXT;
--> statement-breakpoint
ALTER TABLE attachments ADD extras TEXT;
--> statement-breakpoint
ALTER TABLE attachments ADD shortDescription TEXT;
--> statement-breakpoint
ALTER TABLE attachments ADD longDescription TEXT;
--> statement-breakpoint
ALTER TABLE attachments ADD tags TEXT;
--> statement-breakpoint
ALTER TABLE attachments ADD processingStatus TEXT DEFAULT 'notProcessed' NOT NULL;
--> statement-breakpoint
ALTER TABLE attachments ADD processedAt TEXT;
--> statement-breakpoint
ALTER TABLE attachments ADD updatedAt TEXT;
--> statement-breakpoint
INSERT INTO attachmentsStudioFolders (id, name)
SELECT '__VORN__ATTACHMENTS_STUDIO__ORPHANAGE__FOLDER__', 'Misc'
WHERE EXISTS (SELECT 1 FROM attachments WHERE folderId IS NULL)
ON CONFLICT (id) DO NOTHING;
--> statement-breakpoint
UPDATE attachments
SET folderId = '__VORN__ATTACHMENTS_STUDIO__ORPHANAGE__FOLDER__', updatedAt = coalesce(updatedAt, createdAt)
WHERE folderId IS NULL;
`
