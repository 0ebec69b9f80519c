/**
 * Moves turnstiles with no folder, or with an unknown one, into a fixed 'Misc' folder, created
 * only if such turnstiles exist. The insert must come first: once the folder exists, moved rows no
 * longer match, so a second run changes nothing.
 */
export default `
INSERT INTO turnstileFolders (id, name)
SELECT '__VORN__TURNSTILE__ORPHANAGE__FOLDER__', 'Misc'
WHERE EXISTS (SELECT 1 FROM turnstiles WHERE folderId IS NULL OR folderId NOT IN (SELECT id FROM turnstileFolders))
ON CONFLICT (id) DO NOTHING;
--> statement-breakpoint
UPDATE turnstiles SET folderId = '__VORN__TURNSTILE__ORPHANAGE__FOLDER__'
WHERE folderId IS NULL OR folderId NOT IN (SELECT id FROM turnstileFolders);
`
