/*
 * Defines the tables for model providers, saved call settings, presets and usage figures. No
 * foreign keys join them, so deleting a provider record leaves the configs and usage rows that
 * name it.
 */
import type { ModelCallSettings, ProviderModelEntry, StoredProviderCredentials } from './modelInfo.ts'
import { index, integer, real, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core'
import { createdAt, id, json } from './columns.ts'

/**
 * A field of `credentials` may hold a plain value or an `EncryptedEnvelope`, so a reader must
 * check which it is before using it.
 */
export const schemaLanguageModelsProviders = sqliteTable('languageModelsProviders', {
  id: id(),
  name: text().notNull(),
  /** The vendor's id; several records may share it. */
  providerId: text().notNull(),
  credentials: json<StoredProviderCredentials>(),
  models: json<ProviderModelEntry[]>(),
  extras: json<Record<string, unknown>>(),
  logo: text(),
  createdAt: createdAt(),
})
export type LanguageModelsProviderRow = typeof schemaLanguageModelsProviders.$inferSelect

/**
 * `providerId` matches `id` of the provider table, not the column there that is also called
 * `providerId`. The unique index keeps one row per pair of provider record and model.
 */
export const schemaLanguageModelConfigs = sqliteTable('languageModelConfigs', {
  id: id(),
  /** Id of a provider record. No reference: providers of a team have no row. */
  providerId: text().notNull(),
  modelId: text().notNull(),
  value: json<ModelCallSettings>(),
  extras: json<Record<string, unknown>>(),
  logo: text(),
}, table => [
  uniqueIndex('languageModelConfigs_providerId_modelId_unique').on(table.providerId, table.modelId),
])
export type LanguageModelConfigRow = typeof schemaLanguageModelConfigs.$inferSelect

/**
 * An unreadable `value` becomes an empty object, since `notNull` promises readers a value: the
 * stored text "undefined" is read as {}. Names are unique by exact case, so "Fast" and "fast" can
 * both exist.
 */
export const schemaLanguageModelParamsPresets = sqliteTable('languageModelParamsPresets', {
  id: id(),
  name: text().notNull(),
  value: json<ModelCallSettings>(() => ({})).notNull(),
  createdAt: createdAt(),
}, table => [
  uniqueIndex('languageModelParamsPresets_name_unique').on(table.name),
])
export type LanguageModelParamsPresetRow = typeof schemaLanguageModelParamsPresets.$inferSelect

/**
 * Unlike the value of a params preset, `payload` has no substitute and may be null.
 */
export const schemaModelMatchmakerStrengthPresets = sqliteTable('modelMatchmakerStrengthPresets', {
  id: id(),
  name: text().notNull(),
  payload: json<{ gravity: { key: string, value: number }[] }>(),
  createdAt: createdAt(),
}, table => [
  uniqueIndex('modelMatchmakerStrengthPresets_name_unique').on(table.name),
])
export type ModelMatchmakerStrengthPresetRow = typeof schemaModelMatchmakerStrengthPresets.$inferSelect

/**
 * Counts and costs default to 0 so that they can be summed, while unmeasured times stay null,
 * which SQL averages skip: 2 seconds and null average 2, not 1. The database does not check that
 * the totals match their parts.
 */
export const schemaInsightsLanguageModelUsage = sqliteTable('insightsLanguageModelUsage', {
  id: id(),
  providerId: text().notNull(),
  modelId: text().notNull(),
  providerType: text().notNull(),
  promptTokens: integer().notNull().default(0),
  completionTokens: integer().notNull().default(0),
  totalTokens: integer().notNull().default(0),
  inputCostInUSD: real().notNull().default(0),
  outputCostInUSD: real().notNull().default(0),
  totalCostInUSD: real().notNull().default(0),
  timeToFirstResponseInSec: real(),
  totalTimeInSec: real(),
  tokensPerSec: real(),
  conversationId: text(),
  chatSplitId: text(),
  createdAt: createdAt(),
}, table => [
  index('insightsLanguageModelUsage_createdAt_idx').on(table.createdAt),
])
export type InsightsLanguageModelUsageRow = typeof schemaInsightsLanguageModelUsage.$inferSelect
