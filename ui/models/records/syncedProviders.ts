import type { WorkspaceDatabase } from '#ui/data/database/workspaceDatabase.ts'
import type { WithWorkspaceDatabase, WorkspaceTarget } from '#ui/data/exchange/withWorkspaceDatabase.ts'
import type { ProviderRecord } from './providerRecord.ts'
import type { SecretsLock } from './providerSecrets.ts'
import { eq, inArray } from 'drizzle-orm'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { withWorkspaceDatabase } from '#ui/data/exchange/withWorkspaceDatabase.ts'
import { schemaLanguageModelsProviders as providers } from '#ui/data/schema/schema.ts'
import { fullWorkspaceDbPath } from '#ui/data/workspaces/workspacePaths.ts'
import { decryptProviderSecrets, encryptProviderSecrets, readSecretsLock } from './providerSecrets.ts'

interface ProviderOrigin { originProviderId: string, originWorkspaceId: string }

async function findCopy(
  database: WorkspaceDatabase,
  { originProviderId, originWorkspaceId }: ProviderOrigin,
  lock: SecretsLock,
): Promise<ProviderRecord | undefined> {
  const records = await decryptProviderSecrets(await database.select().from(providers), lock)
  return records.find(({ extras }) => {
    const details = extras?.syncDetails as Partial<ProviderOrigin> | undefined
    return details?.originProviderId === originProviderId && details.originWorkspaceId === originWorkspaceId
  })
}

interface ProviderCopies {
  /** Names of workspaces that are locked: they could not keep the secrets. */
  locked: string[]
  failed: string[]
}

/** Adds a provider to other workspaces, or renews the copy that they have of it, its secrets under their own keys. */
export async function copyProviderToWorkspaces(
  { id, createdAt, ...record }: ProviderRecord,
  { originWorkspaceId, workspaces, openDatabase = withWorkspaceDatabase }: {
    originWorkspaceId: string
    workspaces: WorkspaceTarget[]
    openDatabase?: WithWorkspaceDatabase
  },
): Promise<ProviderCopies> {
  // A copy of a copy belongs to the original provider, too.
  const origin = record.extras?.syncDetails as ProviderOrigin | undefined ?? { originProviderId: id, originWorkspaceId }
  const copy = { ...record, extras: { ...record.extras, syncDetails: origin } }
  const copies: ProviderCopies = { locked: [], failed: [] }
  for (const workspace of workspaces) {
    const copied = await Result.from(() => openDatabase(workspace, async (database) => {
      const lock = await readSecretsLock(database, fullWorkspaceDbPath(workspace.slug))
      if (lock.isConfigured && !lock.key)
        return copies.locked.push(workspace.name)
      // The original has no `syncDetails`, nor have providers that a new workspace was given: these keep their ids.
      const [inherited] = await database.select({ id: providers.id }).from(providers).where(inArray(providers.id, [id, origin.originProviderId]))
      const earlier = await findCopy(database, origin, lock) ?? inherited
      const [row] = await encryptProviderSecrets([copy], lock)
      if (earlier)
        await database.update(providers).set(row!).where(eq(providers.id, earlier.id))
      else
        // What is copied there later names the provider by this id.
        await database.insert(providers).values({ ...row!, id })
    }))
    if (copied.isErr) {
      logError('Failed to copy the provider to workspace', workspace.slug, copied.error)
      copies.failed.push(workspace.name)
    }
  }
  return copies
}
