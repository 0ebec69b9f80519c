/**
 * Stores agent plans per chat split and adds nullable agent session columns to the split. Plans
 * are deleted with their split. A plan starts with isCurrent 0, and no constraint limits a split
 * to one current plan, so writers must clear the old flag themselves.
 */
export default `
CREATE TABLE agentModePlans (
  id TEXT PRIMARY KEY NOT NULL,
  chatSplitId TEXT NOT NULL REFERENCES conversationTextChatSplits (id) ON DELETE CASCADE,
  entries TEXT,
  isCurrent INTEGER DEFAULT 0 NOT NULL,
  totalDurationMs INTEGER,
  createdAt TEXT DEFAULT CURRENT_TIMESTAMP NOT NULL
);
--> statement-breakpoint
ALTER TABLE conversationTextChatSplits ADD agentId TEXT;
--> statement-breakpoint
ALTER TABLE conversationTextChatSplits ADD agentSessionId TEXT;
--> statement-breakpoint
ALTER TABLE conversationTextChatSplits ADD agentSessionSource TEXT;
--> statement-breakpoint
ALTER TABLE conversationTextChatSplits ADD workspacePath TEXT;
--> statement-breakpoint
ALTER TABLE conversationTextChatSplits ADD agentSessionImportedAt TEXT;
`
