/*
 * Reads and writes the provider rows of the active workspace, encrypting secrets on the way in and
 * decrypting them on the way out. A write first encrypts, then runs the caller's optional check,
 * and only then touches the table. The upsert is built from the lookup, the update and the insert.
 * Most exports wrap failures in a Result, but the lookup by provider id rejects instead.
 */
import type { NewProviderRecord, ProviderRecord } from './providerRecord.ts'
import { asc, eq } from 'drizzle-orm'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaLanguageModelsProviders as providers } from '#ui/data/schema/schema.ts'
import { decryptProviderSecrets, encryptProviderSecrets, readSecretsLock } from './providerSecrets.ts'

export interface ProviderWriteOptions {
  /** Throws when the workspace that the caller began in is no longer the active one. */
  assertMutationAllowed?: () => void
}

/**
 * Returns the query, not its rows, so that callers can still add a condition before awaiting it.
 * The id breaks ties between equal creation times and keeps the order stable.
 */
const readRows = () => getWorkspaceDb().select().from(providers).orderBy(asc(providers.createdAt), asc(providers.id))

export function fetchLanguageModelProviders(): Promise<Result<ProviderRecord[]>> {
  return Result.from(async () => decryptProviderSecrets(await readRows()))
}

/** By the vendor's id. */
export async function fetchLanguageModelProvidersByProviderId(providerId: string): Promise<ProviderRecord[]> {
  return decryptProviderSecrets(await readRows().where(eq(providers.providerId, providerId)))
}

async function insertProviders(
  records: (NewProviderRecord & { id?: string })[],
  { assertMutationAllowed }: ProviderWriteOptions = {},
): Promise<ProviderRecord[]> {
  const rows = await encryptProviderSecrets(records)
  // Encrypting is awaited and the workspace may change meanwhile, so the check stands directly
  // before the write.
  assertMutationAllowed?.()
  // Drizzle throws on an insert without values, hence the early empty list.
  return rows.length === 0 ? [] : decryptProviderSecrets(await getWorkspaceDb().insert(providers).values(rows).returning())
}

export const addLanguageModelProviders = (records: NewProviderRecord[]): Promise<Result<ProviderRecord[]>> => Result.from(() => insertProviders(records))

async function updateProvider(
  id: string,
  changes: Partial<NewProviderRecord>,
  { assertMutationAllowed }: ProviderWriteOptions,
): Promise<ProviderRecord | undefined> {
  // Read once and passed on, so that encrypting, choosing the columns and decrypting the answer go
  // by the same lock state.
  const lock = await readSecretsLock()
  const [row] = await encryptProviderSecrets([changes], lock)
  const { credentials, extras, ...open } = row!
  // A locked workspace reads its secrets as null; written back, that would erase them.
  const values = lock.isConfigured && !lock.key ? open : row!
  // Drizzle refuses an update that sets nothing. In a locked workspace { credentials: { apiKey:
  // null } } leaves no column to set, so the row is returned as it stands.
  if (Object.values(values).every(value => value === undefined))
    return (await decryptProviderSecrets(await readRows().where(eq(providers.id, id)), lock))[0]
  assertMutationAllowed?.()
  return (await decryptProviderSecrets(await getWorkspaceDb().update(providers).set(values).where(eq(providers.id, id)).returning(), lock))[0]
}

/** Replaces the named fields of a record. */
export function updateLanguageModelProviderById(
  id: string,
  changes: Partial<NewProviderRecord>,
  options: ProviderWriteOptions = {},
): Promise<Result<ProviderRecord>> {
  return Result.from(async () => {
    const updated = await updateProvider(id, changes, options)
    // Both ways through updateProvider give undefined when no row has this id.
    if (!updated)
      throw new Error('Failed to update language model provider')
    return updated
  })
}

/**
 * An id without a row deletes nothing and still succeeds.
 */
export function deleteLanguageModelProvider(id: string, { assertMutationAllowed }: ProviderWriteOptions = {}): Promise<Result<unknown>> {
  return Result.from(async () => {
    assertMutationAllowed?.()
    await getWorkspaceDb().delete(providers).where(eq(providers.id, id))
  })
}

interface UpsertOptions extends ProviderWriteOptions {
  /** The id of a new row. Under its old id, chats find a provider again that was deleted. */
  id?: string
}

/** Keeps one record of a vendor whose provider the program manages by itself. */
export function upsertLanguageModelProvider(
  providerId: string,
  record: NewProviderRecord,
  { id, ...options }: UpsertOptions = {},
): Promise<Result<ProviderRecord>> {
  return Result.from(async () => {
    options.assertMutationAllowed?.()
    const [stored] = await fetchLanguageModelProvidersByProviderId(providerId)
    // Checked again because the lookup was awaited.
    options.assertMutationAllowed?.()
    // With several records of a vendor the oldest is updated, and it keeps its own id; the id
    // option counts only for an insert.
    if (stored)
      return (await updateLanguageModelProviderById(stored.id, record, options)).unwrap()
    const [inserted] = await insertProviders([{ ...record, id }], options)
    if (!inserted)
      throw new Error('Failed to create new language model provider')
    return inserted
  })
}
