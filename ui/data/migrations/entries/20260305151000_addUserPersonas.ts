/**
 * Creates user personas and their versions, and lets a chat split record user persona details. A
 * version holds its own copy of name, description, avatar and memories, so later edits to the
 * persona leave it unchanged. Deleting a persona deletes its versions, and a version number can
 * occur once per persona. The updatedAt defaults apply on insert only; updates must set the time
 * themselves.
 */
export default `
CREATE TABLE userPersonas (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  description TEXT,
  avatarImageDataUrl TEXT,
  avatarIconName TEXT,
  activeVersionId TEXT,
  memories TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL,
  updatedAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL,
  folderId TEXT
);
--> statement-breakpoint
CREATE TABLE userPersonaVersions (
  id TEXT PRIMARY KEY NOT NULL,
  userPersonaId TEXT NOT NULL REFERENCES userPersonas (id) ON DELETE CASCADE,
  versionNumber INTEGER NOT NULL,
  name TEXT NOT NULL,
  description TEXT,
  avatarImageDataUrl TEXT,
  avatarIconName TEXT,
  memories TEXT,
  changelog TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL,
  updatedAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
ALTER TABLE conversationTextChatSplits ADD userPersonaInfo TEXT;
--> statement-breakpoint
CREATE INDEX userPersonasNameIdx ON userPersonas (name);
--> statement-breakpoint
CREATE UNIQUE INDEX userPersonaVersionUniqueIdx ON userPersonaVersions (userPersonaId, versionNumber);
--> statement-breakpoint
CREATE INDEX userPersonaVersionIdx ON userPersonaVersions (userPersonaId, versionNumber);
`
