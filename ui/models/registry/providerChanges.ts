/*
 * Writes a provider change to its store first and then mirrors it in the shared list "saved", so a
 * failed write leaves the list as it was or has it reloaded. Changes to a record from the team's
 * catalogue go to the team's service, other changes to the workspace database. Copies to other
 * workspaces start after a successful write and are not awaited. Failures come back as a Result,
 * and the list is replaced by a new array at each change, because a shallow ref does not notice
 * changes inside it.
 */
import type { ShallowRef } from 'vue'
import type { WorkspaceTarget } from '#ui/data/exchange/withWorkspaceDatabase.ts'
import type { ProviderWriteOptions } from '../records/languageModelProviders.ts'
import type { NewProviderRecord, ProviderRecord } from '../records/providerRecord.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { logInfo } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { revokeHalyxAccessToken } from '#ui/data/workspaces/revokeHalyxAccessToken.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { HALYX_VENDOR_ID } from '../modelConstants.ts'
import { addLanguageModelProviders, deleteLanguageModelProvider, updateLanguageModelProviderById } from '../records/languageModelProviders.ts'
import { PROVIDER_SOURCES } from '../records/providerRecord.ts'
import { copyProviderToWorkspaces } from '../records/syncedProviders.ts'
import { teamProviders } from './teamProviders.ts'
import { guardWorkspace } from './workspaceGuard.ts'

export interface ProviderChangeOptions extends ProviderWriteOptions {
  /** Other workspaces that get the provider, too. */
  copyTo?: WorkspaceTarget[]
}

interface Registry {
  saved: ShallowRef<ProviderRecord[]>
  reload: () => Promise<void>
}

/** Adds, changes and removes providers, in the database and in the registry's list. */
export function createProviderChanges({ saved, reload }: Registry) {
  const workspaces = useWorkspacesStore()
  const findRecord = (id: string) => saved.value.find(record => record.id === id)

  /** Runs while the user works, who is only told what could not be copied. */
  async function copyToWorkspaces(record: ProviderRecord, targets: WorkspaceTarget[] = []): Promise<void> {
    // Read before the first await, so that the copy counts as coming from the workspace that was
    // active when the change was made.
    const originWorkspaceId = workspaces.activeWorkspace?.id
    if (!originWorkspaceId || targets.length === 0)
      return
    // Such a record stays on this machine even if targets were given; this is logged, not shown to
    // the user.
    if (record.extras?.syncPolicy === 'local-only')
      return logInfo('Skipping workspace sync for machine-local provider')
    const { locked, failed } = await copyProviderToWorkspaces(record, { originWorkspaceId, workspaces: targets })
    // An empty list gives false, which the filter drops; with both lists empty the text is '' and
    // no toast appears.
    const detail = [
      locked.length > 0 && t('modelList.lockedWorkspaces', { names: formatList(locked) }),
      failed.length > 0 && t('modelList.failedWorkspaces', { names: formatList(failed) }),
    ].filter(Boolean).join(' ')
    if (detail)
      useAppToast().add({ severity: 'warn', summary: t('warning'), detail })
  }

  async function addNewLanguageModelsProvider(record: NewProviderRecord, options: ProviderChangeOptions = {}): Promise<Result<ProviderRecord[]>> {
    const added = await addLanguageModelProviders([record])
    if (added.isOk) {
      // The first entry exists because exactly one record was passed in. The copy runs on while
      // the caller already gets its result.
      void copyToWorkspaces(added.value[0]!, options.copyTo)
      saved.value = [...saved.value, ...added.value]
    }
    return added
  }

  async function updateInCatalog(stored: ProviderRecord, changes: Partial<NewProviderRecord>): Promise<Result<ProviderRecord>> {
    const { id, providerId } = stored
    const source = teamProviders()
    if (!source)
      return Result.err(new Error('The team catalogue cannot be reached'))
    // A key that is present in the changes wins even when its value is undefined.
    const { name, models, extras } = { ...stored, ...changes }
    // Tells "not mentioned" from "cleared": { name: 'X' } keeps the stored credentials, {
    // credentials: undefined } writes null.
    const credentials = 'credentials' in changes ? changes.credentials ?? null : stored.credentials
    const written = await source.upsertCatalogProviders([{ id, providerId, providerName: name, models, credentials, extras }])
    if (written.isErr)
      return Result.err(written.error)
    // The list must be fresh before the lookup, which otherwise returns the record from before the
    // change.
    await reload()
    return Result.ok(findRecord(id) ?? stored)
  }

  async function updateLanguageModelProvider(
    id: string,
    changes: Partial<NewProviderRecord>,
    options: ProviderChangeOptions = {},
  ): Promise<Result<ProviderRecord>> {
    const stored = findRecord(id)
    if (stored?.extras?.source === PROVIDER_SOURCES.CATALOG)
      return updateInCatalog(stored, changes)
    const { assertMutationAllowed } = options
    // Passes on the guard alone; copyTo is dealt with here, after the write.
    const updated = await updateLanguageModelProviderById(id, changes, { assertMutationAllowed })
    if (updated.isErr)
      return updated
    // Turns a throw from the guard into an error result, so that callers need no try block.
    return Result.from(() => {
      // Asked again because time has passed during the write. If it throws, neither the copies nor
      // the list are touched.
      assertMutationAllowed?.()
      // The paired server's key is in no row.
      const record = stored?.providerId === HALYX_VENDOR_ID ? { ...updated.value, credentials: stored.credentials } : updated.value
      void copyToWorkspaces(record, options.copyTo)
      saved.value = saved.value.map(other => other.id === id ? record : other)
      return record
    })
  }

  // Revokes the token and returns a check that the deletion runs later, so that a switch of
  // workspace in between stops it.
  async function revokeHalyx(record: ProviderRecord, localOnly: boolean): Promise<() => void> {
    const guard = guardWorkspace()
    if (!guard)
      throw new Error('Cannot remove the Vorn Halyx connection without an active workspace.')
    if (!globalThis.desktopApi?.halyx)
      throw new Error('Cannot remove the Vorn Halyx connection outside the Studio desktop app.')
    await revokeHalyxAccessToken({ workspaceId: guard.workspaceId, baseUrl: String(record.extras?.runtimeBaseUrl ?? ''), localOnly })
    // The workspace may have changed while the revocation was awaited.
    guard.assertCurrent('being removed')
    return () => guard.assertCurrent('being removed')
  }

  async function removeModelsProvider(provider: string | { id: string }, { localOnly = false } = {}): Promise<Result<unknown>> {
    // An id that is not in the list passes the checks below and is still handed to the database.
    const id = typeof provider === 'string' ? provider : provider.id
    const record = findRecord(id)
    if (record?.extras?.readOnly)
      return Result.err(new Error('Read-only provider cannot be removed'))
    const isHalyx = record?.providerId === HALYX_VENDOR_ID
    // The token goes before the row: if revoking fails, the removal ends here and the record
    // remains.
    const assertMutationAllowed = isHalyx ? await Result.from(() => revokeHalyx(record, localOnly)) : undefined
    if (assertMutationAllowed?.isErr)
      return assertMutationAllowed
    const deleted = await deleteLanguageModelProvider(id, { assertMutationAllowed: assertMutationAllowed?.value })
    // If the row stays although the token is already revoked, the list is loaded again to show the
    // state after that.
    if (deleted.isOk)
      saved.value = saved.value.filter(saved => saved.id !== id)
    else if (isHalyx)
      await reload()
    return deleted
  }

  return {
    addNewLanguageModelsProvider,
    updateLanguageModelProvider,
    removeModelsProvider,
  }
}
