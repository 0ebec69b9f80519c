/**
 * Lets persona folders nest; deleting a parent leaves its children with a NULL parent.
 */
export default `
ALTER TABLE personaFolders ADD folderParentId TEXT REFERENCES personaFolders (id) ON DELETE SET NULL;
--> statement-breakpoint
CREATE INDEX personaFoldersParentIdx ON personaFolders (folderParentId);
`
