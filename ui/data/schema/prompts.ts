/*
 * Declares the tables for the prompt library, for turnstiles and for skill preferences. A library
 * prompt is the centre of its group: versions, tag links, variable values, test runs and
 * comparisons refer to it by foreign key and are deleted with it. Folder ids and `activeVersionId`
 * are plain text, so deleting what they name changes nothing in the rows that hold them. Tags come
 * from the table that personas use too.
 */
import type { ModelInfo } from './modelInfo.ts'
import type { ColorIcon } from './selections.ts'
import type { TurnstileEntry } from './turnstileEntries.ts'
import { sql } from 'drizzle-orm'
import { index, integer, primaryKey, real, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core'
import { boolean, createdAt, folderColumns, id, json, time } from './columns.ts'
import { schemaTags } from './personas.ts'

/**
 * Unlike in `personaFolders`, the parent is no foreign key here: deleting a folder leaves its id
 * in the subfolders.
 */
export const schemaPromptsLibraryFolders = sqliteTable('promptsLibraryFolders', {
  ...folderColumns(),
  sortOrder: integer().notNull().default(-1),
  folderParentId: text(),
})
export type PromptsLibraryFolderRow = typeof schemaPromptsLibraryFolders.$inferSelect

/**
 * `title` and `text` stand here and again in `promptsVersions`, and nothing in the tables ties the
 * two copies together. Code that changes one has to see to the other. `lastUsedAt` has no default,
 * so null means that no use has been recorded.
 */
export const schemaPromptsLibraryPrompts = sqliteTable('promptsLibraryPrompts', {
  id: id(),
  title: text().notNull(),
  text: text().notNull(),
  folderId: text(),
  source: text().notNull().default('custom'),
  isBookmarked: boolean().notNull().default(false),
  lastUsedAt: time(),
  activeVersionId: text(),
  extras: json<Record<string, unknown>>(),
  createdAt: createdAt(),
  updatedAt: time().default(sql`CURRENT_TIMESTAMP`),
})
export type PromptsLibraryPromptRow = typeof schemaPromptsLibraryPrompts.$inferSelect

/**
 * The index speeds up finding a prompt's versions in order but isn't unique, so choosing a free
 * `versionNumber` is up to the code that inserts.
 */
export const schemaPromptsVersions = sqliteTable('promptsVersions', {
  id: id(),
  promptId: text().notNull().references(() => schemaPromptsLibraryPrompts.id, { onDelete: 'cascade' }),
  versionNumber: integer().notNull(),
  title: text().notNull(),
  text: text().notNull(),
  variables: json<unknown>(),
  changelog: text(),
  createdAt: createdAt(),
}, table => [
  index('promptsVersions_promptId_versionNumber_idx').on(table.promptId, table.versionNumber),
])
export type PromptVersionRow = typeof schemaPromptsVersions.$inferSelect

export const schemaPromptsToTags = sqliteTable('promptsToTags', {
  promptId: text().notNull().references(() => schemaPromptsLibraryPrompts.id, { onDelete: 'cascade' }),
  tagId: text().notNull().references(() => schemaTags.id, { onDelete: 'cascade' }),
}, table => [
  primaryKey({ columns: [table.promptId, table.tagId] }),
])

/**
 * A prompt has at most one row for a variable name. Saving a second value for the same name must
 * update the row, since a plain insert would break the unique index. The same name under another
 * prompt is a separate row.
 */
export const schemaPromptsVariableValues = sqliteTable('promptsVariableValues', {
  id: id(),
  promptId: text().notNull().references(() => schemaPromptsLibraryPrompts.id, { onDelete: 'cascade' }),
  variableName: text().notNull(),
  value: text(),
  updatedAt: time().notNull().default(sql`CURRENT_TIMESTAMP`),
}, table => [
  uniqueIndex('promptsVariableValues_promptId_variableName_unique').on(table.promptId, table.variableName),
])
export type PromptVariableValueRow = typeof schemaPromptsVariableValues.$inferSelect

/**
 * Keeps the model's name, the settings and the resolved prompt with the run, so that it can still
 * be read after the prompt's text has changed. `versionId` is no foreign key, and the version may
 * be gone. `output` and `error` may both be null, so neither can be taken for granted. The index
 * serves listing one prompt's runs by time.
 */
export const schemaPromptsTestRuns = sqliteTable('promptsTestRuns', {
  id: id(),
  promptId: text().notNull().references(() => schemaPromptsLibraryPrompts.id, { onDelete: 'cascade' }),
  versionId: text().notNull(),
  modelId: text().notNull(),
  modelName: text().notNull(),
  providerId: text().notNull(),
  temperature: real().notNull(),
  maxTokens: integer().notNull(),
  systemPromptEnabled: boolean().notNull().default(false),
  systemPrompt: text(),
  variableValues: json<Record<string, string>>(),
  resolvedPrompt: text().notNull(),
  output: text(),
  error: text(),
  latencyMs: integer(),
  inputTokens: integer(),
  outputTokens: integer(),
  notes: text(),
  createdAt: createdAt(),
}, table => [
  index('promptsTestRuns_promptId_createdAt_idx').on(table.promptId, table.createdAt),
])
export type PromptTestRunRow = typeof schemaPromptsTestRuns.$inferSelect

/**
 * Needs both of its runs: deleting either one deletes the comparison too, as does deleting the
 * prompt. `outcome` refers to the order of the two run columns, so swapping the ids means swapping
 * "first" and "second".
 */
export const schemaPromptsComparisons = sqliteTable('promptsComparisons', {
  id: id(),
  promptId: text().notNull().references(() => schemaPromptsLibraryPrompts.id, { onDelete: 'cascade' }),
  firstRunId: text().notNull().references(() => schemaPromptsTestRuns.id, { onDelete: 'cascade' }),
  secondRunId: text().notNull().references(() => schemaPromptsTestRuns.id, { onDelete: 'cascade' }),
  outcome: text().$type<'first' | 'second' | 'tie'>().notNull(),
  isBlind: boolean().notNull().default(false),
  createdAt: createdAt(),
})
export type PromptComparisonRow = typeof schemaPromptsComparisons.$inferSelect

export const schemaTurnstileFolders = sqliteTable('turnstileFolders', {
  ...folderColumns(),
})
export type TurnstileFolderRow = typeof schemaTurnstileFolders.$inferSelect

/**
 * The steps lie in one JSON value, so their order is that of the array, and changing one step
 * means writing the whole list back.
 */
export const schemaTurnstiles = sqliteTable('turnstiles', {
  id: id(),
  name: text().notNull(),
  entries: json<TurnstileEntry[]>(() => []).notNull(),
  description: text(),
  colorIcon: json<ColorIcon>(),
  folderId: text(),
  fallbackModelInfo: json<ModelInfo>(),
  createdAt: createdAt(),
})
export type TurnstileRow = typeof schemaTurnstiles.$inferSelect

export const schemaSkillFolders = sqliteTable('skillFolders', {
  ...folderColumns(),
})
export type SkillFolderRow = typeof schemaSkillFolders.$inferSelect

/**
 * Holds at most one row for a skill. `isEnabled` must be compared with "true": as a non-empty
 * string, "false" counts as true in a plain JavaScript condition.
 */
export const schemaSkillPreferences = sqliteTable('skillPreferences', {
  id: id(),
  skillId: text().notNull(),
  /** The text "true" or "false". */
  isEnabled: text().notNull().default('false'),
  folderId: text(),
  extras: json<Record<string, unknown>>(),
}, table => [
  uniqueIndex('skillPreferences_skillId_unique').on(table.skillId),
])
