/*
 * Declares the SQLite tables for personas with their folders, versions and tags, for crews, for
 * shadow personas and for user personas, along with row types inferred from them. Personas and
 * their kept versions take their common columns from one function, so the two tables stay in step.
 * Some links are foreign keys, whose delete rules run inside the database while SQLite's foreign
 * key enforcement is on. Others, such as `activeVersionId`, are plain text that the database
 * doesn't check, so an id there can outlive its row. The indexes of the two shadow persona tables
 * are built by functions kept in one shared object.
 */
import type { AnySQLiteColumn } from 'drizzle-orm/sqlite-core'
import type { MessagePart } from './messageParts.ts'
import type { ResponseMetricsInfo, StoredTextContent, TokenUsage } from './messageRecords.ts'
import type { ModelInfo } from './modelInfo.ts'
import type { FewShotPrompt, ShadowPersonaConfig, ShadowPersonaContextSnapshot, ShadowPersonaConversationSnapshot, UserPersonaMemory } from './personaRecords.ts'
import type { AttachmentReference, ColorIcon, ContextShieldInfo, KnowledgeStacksInfo, LiveContextsInfo, RtdInfo, SystemPrompt, ToolsetsInfo } from './selections.ts'
import { sql } from 'drizzle-orm'
import { index, integer, primaryKey, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core'
import { boolean, createdAt, folderColumns, id, isoNow, json, time } from './columns.ts'

/**
 * A folder may lie in another folder of the same table. The written return type `AnySQLiteColumn`
 * is needed there, because TypeScript can't infer the type of a table from a reference to itself.
 * Deleting a folder clears `folderParentId` in its direct subfolders and leaves them in place;
 * deeper folders keep the parent they had.
 */
export const schemaPersonaFolders = sqliteTable('personaFolders', {
  ...folderColumns(),
  sortOrder: integer().notNull().default(-1),
  folderParentId: text().references((): AnySQLiteColumn => schemaPersonaFolders.id, { onDelete: 'set null' }),
}, table => [
  index('personaFoldersNameIdx').on(table.name),
  index('personaFoldersParentIdx').on(table.folderParentId),
])
/**
 * Follows from the table, so a change to the columns above changes this type too. A default alone
 * doesn't take null out of a field here; `notNull` does.
 */
export type PersonaFolderRow = typeof schemaPersonaFolders.$inferSelect

/** What a persona is, now and in each version that was kept. */
function personaColumns() {
  // Builds new column objects at each call, since they are spread into two tables. A column added
  // here lands in both `personas` and `personaVersions`, so both need the matching change in the
  // database.
  return {
    name: text().notNull(),
    colorIcon: json<ColorIcon>(),
    description: text(),
    systemPrompt: json<SystemPrompt>(() => ({ text: '' })).notNull(),
    partialRTDInfo: json<RtdInfo>(),
    partialSelectableAttachments: json<AttachmentReference[]>(),
    partialToolsetsInfo: json<ToolsetsInfo>(),
    partialKnowledgeStacksInfo: json<KnowledgeStacksInfo>(),
    partialLiveContextsInfo: json<LiveContextsInfo>(),
    contextShieldInfo: json<ContextShieldInfo>(),
    partialModelInfo: json<ModelInfo>(),
    fewShotPrompts: json<FewShotPrompt[]>(),
  }
}

/**
 * `activeVersionId` is no foreign key, while versions point back here with one. Deleting a persona
 * therefore removes its versions, but deleting the active version leaves an id here that matches
 * no row. `folderId` is unchecked in the same way.
 */
export const schemaPersonas = sqliteTable('personas', {
  id: id(),
  ...personaColumns(),
  extras: json<Record<string, unknown>>(),
  folderId: text(),
  activeVersionId: text(),
  createdAt: createdAt(),
})
export type PersonaRow = typeof schemaPersonas.$inferSelect

/**
 * Holds full copies of the persona's columns, not differences, so a version can be read without
 * its neighbours. Tags are kept as names and not as links to `tags`, so renaming a tag later
 * leaves old versions as they were. The unique index lets two personas both have a version 3, but
 * refuses a second version 3 of the same persona.
 */
export const schemaPersonaVersions = sqliteTable('personaVersions', {
  id: id(),
  personaId: text().notNull().references(() => schemaPersonas.id, { onDelete: 'cascade' }),
  versionNumber: integer().notNull(),
  ...personaColumns(),
  /** Tag names. */
  tags: json<string[]>(),
  extras: json<Record<string, unknown>>(),
  changelog: text(),
  createdAt: createdAt(),
}, table => [
  uniqueIndex('personaVersionUniqueIdx').on(table.personaId, table.versionNumber),
  index('personaVersionIdx').on(table.personaId, table.versionNumber),
])
export type PersonaVersionRow = typeof schemaPersonaVersions.$inferSelect

/**
 * One set of tags serves both personas and prompts, so deleting a tag here takes it off both.
 * Names are unique by SQLite's default comparison, which heeds case: "Work" and "work" can stand
 * side by side.
 */
export const schemaTags = sqliteTable('tags', {
  id: id(),
  name: text().notNull(),
  createdAt: createdAt(),
}, table => [
  uniqueIndex('tags_name_unique').on(table.name),
  index('tagNameIdx').on(table.name),
])
export type TagRow = typeof schemaTags.$inferSelect

/**
 * The pair itself is the key, so adding a tag that the persona already has is a conflict that the
 * insert must handle. Deleting a persona or a tag removes the link and leaves the row on the other
 * side.
 */
export const schemaPersonasToTags = sqliteTable('personasToTags', {
  personaId: text().notNull().references(() => schemaPersonas.id, { onDelete: 'cascade' }),
  tagId: text().notNull().references(() => schemaTags.id, { onDelete: 'cascade' }),
}, table => [
  primaryKey({ columns: [table.personaId, table.tagId] }),
])

export const schemaCrewFolders = sqliteTable('crewFolders', {
  ...folderColumns(),
})
export type CrewFolderRow = typeof schemaCrewFolders.$inferSelect

/**
 * Deleting a crew folder deletes the crews in it, and with them their rows in `crewPersonas`; a
 * persona's folder has no such hold on it. The `$type` unions bind TypeScript alone, and the
 * database would store other text too. `executionMode` has a default but may still be null, and
 * `contextMode` stays null until it is set.
 */
export const schemaCrews = sqliteTable('crews', {
  id: id(),
  name: text().notNull(),
  description: text(),
  colorIcon: json<ColorIcon>(),
  responseMode: text().$type<'auto' | 'manual'>().notNull().default('auto'),
  executionMode: text().$type<'sequential' | 'parallel'>().default('sequential'),
  contextMode: text().$type<'independent' | 'contextual'>(),
  folderId: text().references(() => schemaCrewFolders.id, { onDelete: 'cascade' }),
  createdAt: isoNow(),
  updatedAt: isoNow(),
}, table => [
  index('crews_folderId_idx').on(table.folderId),
])
export type CrewRow = typeof schemaCrews.$inferSelect

/**
 * Membership of a persona in a crew, removed along with either of them. Rows inserted without a
 * `stackRank` share rank 0, so sorting by rank alone doesn't settle the order among them.
 */
export const schemaCrewPersonas = sqliteTable('crewPersonas', {
  id: id(),
  crewId: text().notNull().references(() => schemaCrews.id, { onDelete: 'cascade' }),
  personaId: text().notNull().references(() => schemaPersonas.id, { onDelete: 'cascade' }),
  stackRank: integer().notNull().default(0),
  shouldRespond: boolean().notNull().default(true),
  createdAt: isoNow(),
})
export type CrewPersonaRow = typeof schemaCrewPersonas.$inferSelect

/**
 * The functions ask for no more than the columns they index, so they accept any table that has
 * those. Index names are unique within a SQLite database, so two tables in it can't carry the same
 * set at once.
 */
export const shadowPersonaIndexes = {
  queue: (table: Record<'conversationId', AnySQLiteColumn>) => [
    index('shadowPersonaQueue_conversationId_idx').on(table.conversationId),
  ],
  // The order of columns in the first index matters. It serves a search by conversation, by
  // conversation and shadow persona, or by both with the version, such as finding the newest one.
  // A search by version alone gains nothing from it.
  outputs: (table: Record<'conversationId' | 'shadowPersonaId' | 'version' | 'rtdId' | 'knowledgeStackChunksId', AnySQLiteColumn>) => [
    index('shadowPersonaOutputs_conversationId_shadowPersonaId_version_idx').on(table.conversationId, table.shadowPersonaId, table.version),
    // Each deletion of a message looks up here whether an analysis still names the data that was found for it.
    index('shadowPersonaOutputs_rtdId_idx').on(table.rtdId),
    index('shadowPersonaOutputs_knowledgeStackChunksId_idx').on(table.knowledgeStackChunksId),
  ],
}

/**
 * `personaId` carries no foreign key, so this row stays when the persona it names is deleted, and
 * a reader has to expect that none is found. Without a given `config`, the trigger is "manual".
 */
export const schemaShadowPersonas = sqliteTable('shadowPersonas', {
  id: id(),
  name: text().notNull(),
  description: text(),
  personaId: text().notNull(),
  config: json<ShadowPersonaConfig>(() => ({ updateTrigger: 'manual' })).notNull(),
  extras: json<Record<string, unknown>>(),
})
export type ShadowPersonaRow = typeof schemaShadowPersonas.$inferSelect

/**
 * Neither id is a foreign key, so deleting a conversation or a shadow persona doesn't empty its
 * queue through the database. `status` and `priority` are free text here; their permitted values
 * are not enforced by the table.
 */
export const schemaShadowPersonaQueue = sqliteTable('shadowPersonaQueue', {
  id: id(),
  conversationId: text().notNull(),
  shadowPersonaId: text().notNull(),
  status: text().notNull(),
  priority: text().notNull(),
  contextSnapshot: json<ShadowPersonaContextSnapshot>(),
  conversationSnapshot: json<ShadowPersonaConversationSnapshot>(),
  processingMetadata: json<Record<string, unknown>>(),
  estimatedProcessingTimeMs: integer(),
  positionInQueue: integer(),
  createdAt: isoNow(),
  updatedAt: isoNow(),
}, shadowPersonaIndexes.queue)
export type ShadowPersonaQueueRow = typeof schemaShadowPersonaQueue.$inferSelect

/**
 * `content` comes in three shapes, a plain string, a list of parts or a stored text object, and
 * readers must tell them apart. Outputs go with their shadow persona through the cascade, but not
 * with their conversation, whose id is plain text. `rtdId` and `knowledgeStackChunksId` are
 * unchecked ids as well, which is why they have their own indexes for looking up who still uses
 * the data.
 */
export const schemaShadowPersonaOutputs = sqliteTable('shadowPersonaOutputs', {
  id: id(),
  conversationId: text().notNull(),
  shadowPersonaId: text().notNull().references(() => schemaShadowPersonas.id, { onDelete: 'cascade' }),
  version: integer().notNull(),
  content: json<string | MessagePart[] | StoredTextContent>(),
  modelInfo: json<ModelInfo>(),
  toolCalls: json<Record<string, unknown>[]>(),
  completionTokensUsage: json<TokenUsage>(),
  responseMetricsInfo: json<ResponseMetricsInfo>(),
  metadata: json<Record<string, unknown>>(),
  triggerMessageIds: json<string[]>(),
  processingTimeMs: integer(),
  tokenCount: integer(),
  extras: json<Record<string, unknown>>(),
  rtdId: text(),
  knowledgeStackChunksId: text(),
  liveContextResultsIds: json<string[]>(),
  attachments: json<AttachmentReference[]>(),
  createdAt: createdAt(),
}, shadowPersonaIndexes.outputs)
export type ShadowPersonaOutputRow = typeof schemaShadowPersonaOutputs.$inferSelect

/**
 * The SQL default fills `updatedAt` at insert, in UTC; a default doesn't run again when the row is
 * changed.
 */
export const schemaUserPersonas = sqliteTable('userPersonas', {
  id: id(),
  name: text().notNull(),
  description: text(),
  avatarImageDataUrl: text(),
  avatarIconName: text(),
  activeVersionId: text(),
  memories: json<UserPersonaMemory[]>(),
  createdAt: createdAt(),
  updatedAt: time().notNull().default(sql`CURRENT_TIMESTAMP`),
  folderId: text(),
}, table => [
  index('userPersonasNameIdx').on(table.name),
])
export type UserPersonaRow = typeof schemaUserPersonas.$inferSelect

/**
 * The versioned fields are written out here a second time, so a field added to `userPersonas` has
 * to be added here as well if versions are to keep it. The folder isn't part of a version. Version
 * numbers are unique within one user persona.
 */
export const schemaUserPersonaVersions = sqliteTable('userPersonaVersions', {
  id: id(),
  userPersonaId: text().notNull().references(() => schemaUserPersonas.id, { onDelete: 'cascade' }),
  versionNumber: integer().notNull(),
  name: text().notNull(),
  description: text(),
  avatarImageDataUrl: text(),
  avatarIconName: text(),
  memories: json<UserPersonaMemory[]>(),
  changelog: text(),
  createdAt: createdAt(),
  updatedAt: time().notNull().default(sql`CURRENT_TIMESTAMP`),
}, table => [
  uniqueIndex('userPersonaVersionUniqueIdx').on(table.userPersonaId, table.versionNumber),
  index('userPersonaVersionIdx').on(table.userPersonaId, table.versionNumber),
])
export type UserPersonaVersionRow = typeof schemaUserPersonaVersions.$inferSelect
