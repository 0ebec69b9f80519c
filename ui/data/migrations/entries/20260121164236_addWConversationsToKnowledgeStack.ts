/**
 * Adds two nullable columns to knowledge stacks, for conversations and conversation projects.
 */
export default `
ALTER TABLE knowledgeStacks ADD conversations TEXT;
--> statement-breakpoint
ALTER TABLE knowledgeStacks ADD conversationProjects TEXT;
`
