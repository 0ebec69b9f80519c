/**
 * Records compose progress per item of a knowledge stack. The unique index allows one row per
 * stack, item type and item id, and the rows are deleted with their stack.
 */
export default `
CREATE TABLE knowledgeStackComposeProgress (
  id TEXT PRIMARY KEY NOT NULL,
  knowledgeStackId TEXT NOT NULL REFERENCES knowledgeStacks (id) ON DELETE CASCADE,
  itemType TEXT NOT NULL,
  itemId TEXT NOT NULL,
  processingStatus TEXT NOT NULL
);
--> statement-breakpoint
CREATE UNIQUE INDEX knowledgeStackComposeProgress_knowledgeStackId_itemType_itemId_unique ON knowledgeStackComposeProgress (knowledgeStackId, itemType, itemId);
`
