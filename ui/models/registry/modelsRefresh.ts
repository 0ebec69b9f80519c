/*
 * Asks the servers of refreshable providers again for their models and stores what has changed.
 * `refreshModels` picks the records, runs `refreshOne` for them side by side and reloads the
 * registry once if any record was changed or removed. The guard taken at the start goes along
 * through all steps, so that nothing is written into another workspace. Failures are kept by id
 * for `hasFailed` until the next completed run.
 */
import type { ShallowRef } from 'vue'
import type { NewProviderRecord, ProviderRecord } from '../records/providerRecord.ts'
import type { ProviderChangeOptions } from './providerChanges.ts'
import type { WorkspaceGuard } from './workspaceGuard.ts'
import { shallowRef } from 'vue'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { useEnvironmentsStore } from '#ui/data/environments/environmentsStore.ts'
import { localEngines } from '../discovery/localEngines.ts'
import { ModelListError } from '../discovery/modelListRequest.ts'
import { HALYX_VENDOR_ID } from '../modelConstants.ts'
import { deleteLanguageModelProvider } from '../records/languageModelProviders.ts'
import { fetchChangedModels, isRefreshable } from './changedModels.ts'
import { guardWorkspace, WorkspaceChangedError } from './workspaceGuard.ts'

interface Registry {
  /**
   * Shared with the registry and only read here; changes go through `update` and become visible
   * with `reload`.
   */
  saved: ShallowRef<ProviderRecord[]>
  update: (id: string, changes: Partial<NewProviderRecord>, options?: ProviderChangeOptions) => Promise<Result<ProviderRecord>>
  reload: () => Promise<void>
}

export function createModelsRefresh({ saved, update, reload }: Registry) {
  const environments = useEnvironmentsStore()

  /** Removes the paired server, which no longer knows this workspace. */
  async function dropHalyx(record: ProviderRecord, guard: WorkspaceGuard): Promise<void> {
    logInfo('Vorn Halyx rejected its local token; removing the stale connection')
    const halyx = globalThis.desktopApi?.halyx
    if (!halyx)
      throw new Error('Cannot clear the Vorn Halyx connection outside the Studio desktop app.')
    // The token goes before the record. The workspace is checked again after the wait, and once
    // more by the deletion itself.
    await halyx.clearAccessToken({ workspaceId: guard.workspaceId })
    guard.assertCurrent('refreshing')
    await Result.orThrow(deleteLanguageModelProvider(record.id, { assertMutationAllowed: () => guard.assertCurrent('refreshing') }))
  }

  // Resolves to whether the stored records have changed, which decides about the reload.
  async function refreshOne(record: ProviderRecord, guard: WorkspaceGuard): Promise<boolean> {
    try {
      // Passes a lookup in place of a second copy, so that the record can be read as it is by
      // then: the user may have edited it while the server was answering.
      const changes = await fetchChangedModels(record, environments.substituteEnvVars, () => saved.value.find(({ id }) => id === record.id))
      if (!guard.isCurrent()) {
        logInfo('Workspace changed while refreshing provider models; discarded the stale result')
        throw new WorkspaceChangedError('refreshing provider models')
      }
      if (!changes)
        return false
      await Result.orThrow(update(record.id, changes, { assertMutationAllowed: () => guard.assertCurrent('refreshing provider models') }))
      return true
    }
    catch (error) {
      // Only a 401 from the paired server removes its record. A 403, or a 401 from any other
      // provider, is thrown on and counts as a failure.
      if (record.providerId !== HALYX_VENDOR_ID || !(error instanceof ModelListError) || error.status !== 401)
        throw error
      await dropHalyx(record, guard)
      return true
    }
  }

  /** Leaves out the engines of this machine, whose models the program knows anyway. */
  async function findRefreshable(isWanted: boolean): Promise<ProviderRecord[]> {
    const records = saved.value.filter(record => isRefreshable(record, environments.substituteEnvVars, isWanted))
    const elsewhere = await Promise.all(records.map(async (record) => {
      const { providerId, extras } = record
      // An empty array vanishes in `flat()`, so records with an engine here drop out. Without
      // `localEngines()` nothing is found and all records stay.
      return await localEngines()?.findModelServer({ metadata: { providerId, extras: extras ?? {} } }) ? [] : record
    }))
    return elsewhere.flat()
  }

  /** Ids of the records whose servers did not answer the last time. */
  const unanswered = shallowRef<string[]>([])

  /** Asks the servers close by again for their models: more of them where the user wants it. */
  async function refreshModels(isWanted: boolean): Promise<Result<unknown>> {
    const guard = guardWorkspace()
    if (!guard)
      return Result.err(new WorkspaceChangedError('being refreshed'))
    const records = await findRefreshable(isWanted)
    // Each result is caught on its own, so one failing server does not cut off the others. The
    // results keep the order of `records`, on which the lookups by position below rely.
    const refreshed = await Promise.all(records.map(record => Result.from(() => refreshOne(record, guard))))
    if (!guard.isCurrent())
      return Result.err(new Error('The active workspace changed while provider models were refreshing.'))
    // Replaces the former list entirely: if `a`, `b` and `c` were asked and `b` failed, it is
    // `['b']`. After a switch of workspace this point is not reached and the old list stays.
    unanswered.value = records.filter((_, position) => refreshed[position]!.isErr).map(({ id }) => id)
    refreshed.forEach(result => result.isErr && logError('Failed to refresh provider models', result.error))
    if (refreshed.some(result => result.isOk && result.value))
      await reload()
    // Only a failure of the paired server is handed to the caller. The others are logged above and
    // can be found through `hasFailed`.
    return refreshed.find((result, position) => result.isErr && records[position]!.providerId === HALYX_VENDOR_ID) ?? Result.ok()
  }

  return { refreshModels, hasFailed: (id: string) => unanswered.value.includes(id) }
}
