/*
 * Collects the updates that carry a workspace's stored secrets from one form into another, between
 * plain text and encrypted envelopes. It goes through the encryptable settings and then the
 * providers, and hands each secret with its place to the caller's `convert`. Answers other than
 * undefined become update statements, which are returned without being run, so that the caller can
 * run them together.
 */
import type { BatchItem } from 'drizzle-orm/batch'
import type { WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import type { EncryptedEnvelope, StoredProviderCredentials } from '../schema/modelInfo.ts'
import type { LanguageModelsProviderRow } from '../schema/schema.ts'
import { eq, inArray } from 'drizzle-orm'
import { tryParseJson } from '#ui/core/json.ts'
import { schemaLanguageModelsProviders as providers, schemaSettings as settings } from '../schema/schema.ts'
import { ENCRYPTABLE_SETTING_KEYS } from '../settings/settingKeys.ts'
import { ENCRYPTABLE_PROVIDER_CREDENTIAL_FIELDS, isEncryptedEnvelope, parseEncryptedEnvelope } from './secretValues.ts'

type Secret = string | EncryptedEnvelope
/**
 * For "extras" the plain form is the JSON text of the whole object; for the other two it is the
 * value itself.
 */
export type SecretPlace = 'setting' | 'credential' | 'extras'

/** Answers the new form of a secret: nothing leaves the secret as it is, null deletes it. */
export type ConvertSecret = (secret: Secret, place: SecretPlace) => Promise<Secret | null | undefined>

/** The statements that bring every secret of a workspace into another form. Nothing is written here. */
export async function convertSecrets(database: WorkspaceDatabase, convert: ConvertSecret): Promise<BatchItem<'sqlite'>[]> {
  const statements: BatchItem<'sqlite'>[] = []
  for (const { id, value } of await database.select().from(settings).where(inArray(settings.key, [...ENCRYPTABLE_SETTING_KEYS]))) {
    // A setting that is null holds no secret, so `convert` is not asked. An envelope is stored as
    // text and parsed first; text that is no envelope is passed on as it stands.
    const converted = value === null ? undefined : await convert(parseEncryptedEnvelope(value) ?? value, 'setting')
    if (converted !== undefined) {
      // An envelope goes back as JSON text. An answer of null empties the value but keeps the row.
      statements.push(
        database.update(settings).set({ value: isEncryptedEnvelope(converted) ? JSON.stringify(converted) : converted }).where(eq(settings.id, id)),
      )
    }
  }
  for (const provider of await database.select().from(providers)) {
    // Both parts go into a single update for the provider; one without changes gets no statement.
    const changes = { ...await convertCredentials(provider, convert), ...await convertExtras(provider, convert) }
    if (Object.keys(changes).length > 0)
      statements.push(database.update(providers).set(changes).where(eq(providers.id, provider.id)))
  }
  return statements
}

async function convertCredentials({ credentials }: LanguageModelsProviderRow, convert: ConvertSecret): Promise<{ credentials?: StoredProviderCredentials }> {
  const changes: StoredProviderCredentials = {}
  for (const field of ENCRYPTABLE_PROVIDER_CREDENTIAL_FIELDS) {
    const secret = credentials?.[field]
    // A field that is missing or null is skipped, but an empty string still goes to `convert`.
    const converted = typeof secret === 'string' || isEncryptedEnvelope(secret) ? await convert(secret, 'credential') : undefined
    if (converted !== undefined)
      changes[field] = converted
  }
  // The update replaces the credentials as a whole, so the fields that did not change have to be
  // copied along. A field answered with null stays in the object as null.
  return Object.keys(changes).length > 0 ? { credentials: { ...credentials, ...changes } } : {}
}

async function convertExtras({ extras }: LanguageModelsProviderRow, convert: ConvertSecret): Promise<{ extras?: Record<string, unknown> | null }> {
  if (!extras)
    return {}
  const converted = await convert(isEncryptedEnvelope(extras) ? extras : JSON.stringify(extras), 'extras')
  if (converted === undefined)
    return {}
  // Plain text is turned back into an object, while an envelope or null is stored as it is.
  return { extras: typeof converted === 'string' ? tryParseJson(converted) as Record<string, unknown> | null : converted }
}
