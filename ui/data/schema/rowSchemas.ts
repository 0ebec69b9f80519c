/*
 * Derives Zod schemas from the tables for conversations, their messages and workspaces, so a
 * changed column changes the check with it. Only the extras of a split get a stricter schema of
 * their own.
 */
import { createInsertSchema, createUpdateSchema } from 'drizzle-zod'
import { chatSplitExtras } from './chatSplitExtras.ts'
import { schemaConversationTextChatSplits, schemaConversationTextMessageKnowledgeStackChunks, schemaConversationTextMessages, schemaConversationTextMessageToolCalls, schemaConversationTexts } from './conversations.ts'
import { schemaWorkspaces } from './workspaces.ts'

/** What is checked before a row is written. Structured columns pass as they are, but for the extras of a split. */
const splitColumns = { extras: chatSplitExtras.nullish() }

/**
 * An insert must bring the columns that are neither nullable nor filled by a default. Keys that
 * match no column are dropped without an error.
 */
export const conversationTextInsert = createInsertSchema(schemaConversationTexts)
/**
 * In an update the fields are optional, so a partial change passes.
 */
export const conversationTextUpdate = createUpdateSchema(schemaConversationTexts)
export const chatSplitInsert = createInsertSchema(schemaConversationTextChatSplits, splitColumns)
export const chatSplitUpdate = createUpdateSchema(schemaConversationTextChatSplits, splitColumns)
export const messageInsert = createInsertSchema(schemaConversationTextMessages)
export const messageUpdate = createUpdateSchema(schemaConversationTextMessages)
export const toolCallsInsert = createInsertSchema(schemaConversationTextMessageToolCalls)
export const knowledgeStackChunksInsert = createInsertSchema(schemaConversationTextMessageKnowledgeStackChunks)
export const workspaceInsert = createInsertSchema(schemaWorkspaces)
export const workspaceUpdate = createUpdateSchema(schemaWorkspaces)
