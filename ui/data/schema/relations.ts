import { relations } from 'drizzle-orm'
import { schemaAttachments, schemaAttachmentsStudioFolders } from './attachments.ts'
import { schemaConversationTextChatSplits, schemaConversationTextMessages, schemaConversationTextProjects, schemaConversationTexts } from './conversations.ts'
import { schemaKnowledgeStackFolders, schemaKnowledgeStacks } from './knowledge.ts'
import { schemaCrewFolders, schemaCrewPersonas, schemaCrews, schemaPersonas, schemaPersonasToTags, schemaTags } from './personas.ts'
import { schemaPromptsLibraryPrompts, schemaPromptsTestRuns, schemaPromptsToTags, schemaPromptsVersions, schemaTurnstileFolders, schemaTurnstiles } from './prompts.ts'
import { schemaToolConfigs, schemaTools, schemaToolsets, schemaToolsToToolsets } from './tools.ts'

/** The relations that queries name. They need no foreign key in the database. */

export const relationsConversationTexts = relations(schemaConversationTexts, ({ one, many }) => ({
  chatSplits: many(schemaConversationTextChatSplits),
  project: one(schemaConversationTextProjects, { fields: [schemaConversationTexts.projectId], references: [schemaConversationTextProjects.id] }),
}))

export const relationsConversationTextChatSplits = relations(schemaConversationTextChatSplits, ({ one, many }) => ({
  messages: many(schemaConversationTextMessages),
  conversation: one(schemaConversationTexts, { fields: [schemaConversationTextChatSplits.conversationId], references: [schemaConversationTexts.id] }),
}))

export const relationsConversationTextMessages = relations(schemaConversationTextMessages, ({ one }) => ({
  chatSplit: one(schemaConversationTextChatSplits, { fields: [schemaConversationTextMessages.chatSplitId], references: [schemaConversationTextChatSplits.id] }),
}))

export const relationsConversationTextProjects = relations(schemaConversationTextProjects, ({ one, many }) => ({
  conversations: many(schemaConversationTexts),
  childrenProjects: many(schemaConversationTextProjects, { relationName: 'projectTree' }),
  parentProject: one(schemaConversationTextProjects, { relationName: 'projectTree', fields: [schemaConversationTextProjects.projectParentId], references: [schemaConversationTextProjects.id] }),
}))

export const relationsKnowledgeStackFolders = relations(schemaKnowledgeStackFolders, ({ one, many }) => ({
  knowledgeStacks: many(schemaKnowledgeStacks),
  childrenFolders: many(schemaKnowledgeStackFolders, { relationName: 'stackFolderTree' }),
  parentFolder: one(schemaKnowledgeStackFolders, { relationName: 'stackFolderTree', fields: [schemaKnowledgeStackFolders.folderParentId], references: [schemaKnowledgeStackFolders.id] }),
}))

export const relationsKnowledgeStacks = relations(schemaKnowledgeStacks, ({ one }) => ({
  folder: one(schemaKnowledgeStackFolders, { fields: [schemaKnowledgeStacks.folderId], references: [schemaKnowledgeStackFolders.id] }),
}))

export const relationsAttachmentsStudioFolders = relations(schemaAttachmentsStudioFolders, ({ one, many }) => ({
  attachments: many(schemaAttachments),
  childrenFolders: many(schemaAttachmentsStudioFolders, { relationName: 'attachmentFolderTree' }),
  parentFolder: one(schemaAttachmentsStudioFolders, { relationName: 'attachmentFolderTree', fields: [schemaAttachmentsStudioFolders.folderParentId], references: [schemaAttachmentsStudioFolders.id] }),
}))

export const relationsAttachments = relations(schemaAttachments, ({ one }) => ({
  folder: one(schemaAttachmentsStudioFolders, { fields: [schemaAttachments.folderId], references: [schemaAttachmentsStudioFolders.id] }),
}))

export const relationsCrewFolders = relations(schemaCrewFolders, ({ many }) => ({
  crews: many(schemaCrews),
}))

export const relationsCrews = relations(schemaCrews, ({ one, many }) => ({
  personas: many(schemaCrewPersonas),
  folder: one(schemaCrewFolders, { fields: [schemaCrews.folderId], references: [schemaCrewFolders.id] }),
}))

export const relationsCrewPersonas = relations(schemaCrewPersonas, ({ one }) => ({
  crew: one(schemaCrews, { fields: [schemaCrewPersonas.crewId], references: [schemaCrews.id] }),
  persona: one(schemaPersonas, { fields: [schemaCrewPersonas.personaId], references: [schemaPersonas.id] }),
}))

export const relationsPersonasTags = relations(schemaPersonasToTags, ({ one }) => ({
  persona: one(schemaPersonas, { fields: [schemaPersonasToTags.personaId], references: [schemaPersonas.id] }),
  tag: one(schemaTags, { fields: [schemaPersonasToTags.tagId], references: [schemaTags.id] }),
}))

export const relationsPromptsTags = relations(schemaPromptsToTags, ({ one }) => ({
  prompt: one(schemaPromptsLibraryPrompts, { fields: [schemaPromptsToTags.promptId], references: [schemaPromptsLibraryPrompts.id] }),
  tag: one(schemaTags, { fields: [schemaPromptsToTags.tagId], references: [schemaTags.id] }),
}))

export const relationsToolsets = relations(schemaToolsets, ({ many }) => ({
  toolsToToolsets: many(schemaToolsToToolsets),
}))

export const relationsToolsToToolsets = relations(schemaToolsToToolsets, ({ one }) => ({
  tool: one(schemaTools, { fields: [schemaToolsToToolsets.toolId], references: [schemaTools.id] }),
  toolset: one(schemaToolsets, { fields: [schemaToolsToToolsets.toolsetId], references: [schemaToolsets.id] }),
  config: one(schemaToolConfigs, { fields: [schemaToolsToToolsets.id], references: [schemaToolConfigs.toolsToToolsetsId] }),
}))

export const relationsTurnstileFolders = relations(schemaTurnstileFolders, ({ many }) => ({
  turnstiles: many(schemaTurnstiles),
}))

export const relationsTurnstiles = relations(schemaTurnstiles, ({ one }) => ({
  folder: one(schemaTurnstileFolders, { fields: [schemaTurnstiles.folderId], references: [schemaTurnstileFolders.id] }),
}))

export const relationsPromptsTestRuns = relations(schemaPromptsTestRuns, ({ one }) => ({
  version: one(schemaPromptsVersions, { fields: [schemaPromptsTestRuns.versionId], references: [schemaPromptsVersions.id] }),
}))
