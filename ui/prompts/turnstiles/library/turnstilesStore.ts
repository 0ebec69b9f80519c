/*
 * Holds the saved turnstiles sorted by name and keeps them in step with the database. Reading
 * replaces the whole list, writes put the returned rows into it, and deletions reach it through an
 * event, whoever caused them. The folders live in a store of their own and are joined to the rows
 * when the list is computed. The names of ready-made turnstiles waiting to be installed are kept
 * here too, and shrink as the installs go on.
 */
import type { RegistryTurnstile } from '#registries/turnstiles.ts'
import type { Result } from '#ui/core/result.ts'
import type { AskAboutVariables } from '#ui/data/environments/foreignVariables.ts'
import type { KnownProviders } from '#ui/data/exchange/withoutForeignModels.ts'
import type { TurnstileRow, WorkspaceRow } from '#ui/data/schema/schema.ts'
import type { NewTurnstile } from '#ui/data/turnstiles/turnstiles.ts'
import { defineStore } from 'pinia'
import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { installOneByOne } from '#ui/core/background/installOneByOne.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { compareNames } from '#ui/core/texts/compareNames.ts'
import { addTurnstile, deleteTurnstiles, fetchTurnstiles, installOOTBTurnstiles, moveTurnstiles, updateTurnstileById } from '#ui/data/turnstiles/turnstiles.ts'
import { convertRegistryTurnstile, fetchTurnstilesRegistry } from './readyMadeTurnstiles.ts'
import { useTurnstileFoldersStore } from './turnstileFoldersStore.ts'

export const useTurnstilesStore = defineStore('turnstilesStore', () => {
  const foldersStore = useTurnstileFoldersStore()
  // Replaced as a whole and not changed in place; a running read relies on this to notice a change
  // by comparing the arrays.
  const rows = shallowRef<readonly TurnstileRow[]>([])
  const isLoaded = ref(false)
  const bulkInstallPendingTurnstileIds = ref<readonly string[]>([])

  /** A failed reading keeps the list. */
  async function forceLoadTurnstiles(): Promise<void> {
    const before = rows.value
    const [fetched] = await Promise.all([fetchTurnstiles(), foldersStore.loadFolders()])
    // The rows may lack a change that was made meanwhile: read again.
    if (rows.value !== before)
      return forceLoadTurnstiles()
    // A failed reading leaves this false, so the next call to load tries again.
    isLoaded.value = fetched.isOk
    if (fetched.isOk)
      rows.value = fetched.value.sort(compareNames)
    else
      logError('turnstilesStore: forceLoadTurnstiles', fetched.error)
  }

  // Turnstiles can be deleted outside this store, too.
  onScopeDispose(onDeleted('turnstile', (ids) => {
    // This is also how the store's own delete action reaches the list, as that action does not
    // touch the rows itself.
    const gone = new Set(ids)
    rows.value = rows.value.filter(({ id }) => !gone.has(id))
  }))

  // The way for all writes that return rows. On failure the list stays as it is and the error goes
  // back to the caller.
  async function thenPut(writing: Promise<Result<TurnstileRow[]>>): Promise<Result<TurnstileRow[]>> {
    const written = await writing
    if (written.isErr) {
      logError('Failed to store turnstiles', written.error)
      return written
    }
    // Storing turnstiles may have made new folders.
    await foldersStore.loadFolders()
    // The returned rows replace those with the same id and the rest are new, so one path serves
    // adding, updating and moving.
    const ids = new Set(written.value.map(({ id }) => id))
    rows.value = [...rows.value.filter(({ id }) => !ids.has(id)), ...written.value].sort(compareNames)
    return written
  }
  // Wraps the one row in a list for the shared path and takes it out again. On success there is
  // exactly one, so the row is certain to exist.
  const thenPutOne = async (writing: Promise<Result<TurnstileRow>>) => (await thenPut(writing.then(written => written.map(row => [row])))).map(([row]) => row!)

  const installTurnstile = (item: RegistryTurnstile) => thenPutOne(addTurnstile(convertRegistryTurnstile(item)))

  return {
    /** By name, each with its folder. */
    turnstiles: computed(() => rows.value.map(row => ({ ...row, folder: foldersStore.findFolder(row.folderId) }))),
    isLoaded,
    /** Reads the turnstiles once. */
    loadTurnstiles: async (): Promise<void> => isLoaded.value ? undefined : forceLoadTurnstiles(),
    forceLoadTurnstiles,
    /** Without a folder, the turnstile goes to the default one. */
    saveTurnstile: (record: NewTurnstile) => thenPutOne(addTurnstile(record)),
    updateTurnstile: (id: string, changes: Partial<NewTurnstile>) => thenPutOne(updateTurnstileById(id, changes)),
    deleteTurnstiles,
    bulkMoveTurnstiles: (ids: string[], folderId: string) => thenPut(moveTurnstiles(ids, folderId)),
    // The archive code is imported only when a file is really imported.
    importZippedTurnstilesFile: (file: Blob, workspace: WorkspaceRow, ask: AskAboutVariables, providers: KnownProviders, targetFolderId?: string) =>
      thenPut(import('#ui/data/turnstiles/turnstileArchives.ts').then(m => m.importTurnstilesZip(file, workspace, ask, providers, targetFolderId))),
    importOOTBTurnstiles: async () => thenPut(installOOTBTurnstiles(await fetchTurnstilesRegistry())),

    installTurnstile,
    /** The names of the ready-made turnstiles that are still to be installed. */
    bulkInstallPendingTurnstileIds,
    isBulkInstallingDiscoverTurnstiles: computed(() => bulkInstallPendingTurnstileIds.value.length > 0),
    /** One after the other; what is installed when somebody stops it stays. */
    async installTurnstiles(items: readonly RegistryTurnstile[]): Promise<{ installed: number, failed: number }> {
      // Set before the first wait, so the flag for a running install is true as soon as the action
      // is called.
      bulkInstallPendingTurnstileIds.value = items.map(({ name }) => name)
      try {
        return await installOneByOne({
          title: t('turnstileStudio.discover.installing'),
          items,
          nameOf: ({ name }) => name,
          async install(item) {
            // A failure comes back as a result and does not end the series, so the others still
            // get their turn.
            const installed = await installTurnstile(item)
            // Drops the first name whether or not the install succeeded. That name belongs to this
            // item only because the items are installed strictly in order.
            bulkInstallPendingTurnstileIds.value = bulkInstallPendingTurnstileIds.value.slice(1)
            return installed
          },
        })
      }
      finally {
        // When the series is stopped, the names of items that were not begun are still in the list
        // and have to go.
        bulkInstallPendingTurnstileIds.value = []
      }
    },
  }
})
