/**
 * Creates crews and the rows that place personas in them. A membership row goes away when either
 * its crew or its persona is deleted. It has its own id as key, so the table itself does not stop
 * one persona from joining a crew twice.
 */
export default `
CREATE TABLE crews (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  description TEXT,
  colorIcon TEXT,
  responseMode TEXT DEFAULT 'auto' NOT NULL,
  executionMode TEXT DEFAULT 'sequential',
  contextMode TEXT,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL,
  updatedAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
CREATE TABLE crewPersonas (
  id TEXT PRIMARY KEY NOT NULL,
  crewId TEXT NOT NULL REFERENCES crews (id) ON DELETE CASCADE,
  personaId TEXT NOT NULL REFERENCES personas (id) ON DELETE CASCADE,
  stackRank INTEGER DEFAULT 0 NOT NULL,
  shouldRespond INTEGER DEFAULT 1 NOT NULL,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
ALTER TABLE conversationTextChatSplits ADD crewInfo TEXT;
`
