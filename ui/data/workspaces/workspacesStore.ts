/*
 * Keeps the list of workspaces in step with the database that is open, and runs each change to
 * either one after the other. Operations go through `inTurn`; those that replace the open database
 * also go through `inTransition`, which raises the epoch and the count of transitions. Writers
 * capture a context first and check it again before they write, so a switch in between makes it
 * stale. `ensureLoaded` has to fill the list before the other operations can find a workspace by
 * its id.
 */
import type { WorkspaceDbContext } from '../database/workspaceDb.ts'
import type { WorkspaceRow } from '../schema/schema.ts'
import type { RecoveredWorkspace } from './archives/recovery.ts'
import type { NewWorkspaceInput, WorkspacePatch } from './workspaceOperations.ts'
import { useSessionStorage } from '@vueuse/core'
import { defineStore } from 'pinia'
import { computed, ref } from 'vue'
import { createOrder } from '#shared/createOrder.ts'
import { shareRun } from '#shared/shareRun.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logDebug, logError, logWarn } from '#ui/core/log/log.ts'
import { deferToast } from '#ui/core/notices/deferredToast.ts'
import { finishOpenWork } from '#ui/core/page/onBeforeQuit.ts'
import { Result } from '#ui/core/result.ts'
import { additions } from '#ui/core/room.ts'
import { holdDatabase } from '../database/databaseLocation.ts'
import { resolveWorkspaceStorageMode } from '../database/openDatabaseBackend.ts'
import { getActiveWorkspaceDbHandle, isWorkspaceDbHandleCurrent, switchWorkspaceDatabase } from '../database/workspaceDb.ts'
import { isWorkspaceProtected } from '../lock/lockRecord.ts'
import { migrateWorkspaceToNativeStorage } from './archives/nativeMigration.ts'
import { recoverWorkspaceFromDbBytes, restoreOpenDatabase } from './archives/recovery.ts'
import { importWorkspaceZip } from './archives/workspaceArchives.ts'
import { finishDeletions, matchWorkspaceFolders } from './mendWorkspaceList.ts'
import { revokeHalyxAccessToken } from './revokeHalyxAccessToken.ts'
import { findUnavailableWorkspaces } from './workspaceFolders.ts'
import * as operations from './workspaceOperations.ts'
import { DEFAULT_VORN_WORKSPACE_ID, fullWorkspaceDbPath } from './workspacePaths.ts'
import { fetchAllWorkspaces } from './workspaceRows.ts'

/**
 * Other modules register here what they keep for a workspace; `deleteWorkspace` calls each entry
 * before the deletion and the function it answers with afterwards.
 */
declare module '#ui/core/room.ts' {
  interface Room {
    /** Each reads what is kept elsewhere for a workspace that still exists, and answers how to remove what no other workspace needs after the deletion. */
    workspaceRemains?: ((workspace: WorkspaceRow) => Promise<() => Promise<void>>)[]
  }
}

type NewWorkspace = NewWorkspaceInput & { tablesToCopy?: string[] }

export interface DeletedWorkspace {
  /** Why something of the workspace stays. */
  reasons: string[]
  /** Where the files stay, since their disk is away. */
  unreachableFolder?: string
}

/** The list of workspaces and the one that is open. */
export const useWorkspacesStore = defineStore('workspacesStore', () => {
  const workspaces = ref<WorkspaceRow[]>([])
  const activeId = ref<string>()
  // Only ever grows. A context from epoch 3 stays stale at epoch 4, even if the user is back in
  // the same workspace by then.
  const workspaceDbEpoch = ref(0)
  // A count instead of a flag, so that the end of one transition could not hide another that still
  // runs.
  const transitions = ref(0)
  /** The workspace from which the user came into a locked one. It outlives the reload that follows a switch. */
  const lockedSwitchFrom = useSessionStorage<string | null>('workspaces.lockedSwitchFrom', null)

  const activeWorkspace = computed(() => find(activeId.value))
  const workspaceDbTransitionInProgress = computed(() => transitions.value > 0)

  function find(id?: string): WorkspaceRow | undefined {
    return workspaces.value.find(workspace => workspace.id === id)
  }

  // Two switches at once would leave the list and the open database apart.
  const inTurn = createOrder()

  /** Runs a change of the open database. After it nobody can write with a context that was captured before. */
  async function inTransition<T>(work: () => Promise<T>): Promise<T> {
    // Work that is under way belongs to the database that is open now.
    await finishOpenWork()
    // Raised only after the open work has finished, since that work may still need its context to
    // be current.
    workspaceDbEpoch.value++
    transitions.value++
    try {
      return await work()
    }
    finally {
      // Runs after a failure too, or no context could be captured again. The epoch stays raised,
      // so older contexts remain stale even if the database did not change.
      transitions.value--
    }
  }

  // Changes only the list in memory. Callers run it after the operation on the database has
  // succeeded, so a failure leaves the earlier workspace marked.
  function markActive(id: string): void {
    activeId.value = id
    workspaces.value.forEach(workspace => workspace.isActive = workspace.id === id)
  }

  // Fetches the rows, completes deletions, adds workspaces found by their folders and then opens
  // the active one. Without rows it stops and leaves the list as it was; a failed comparison with
  // the folders costs only a warning.
  async function load(): Promise<void> {
    logDebug('workspacesStore: loadWorkspaces')
    const loaded = await Result.from(async () => finishDeletions(await fetchAllWorkspaces()))
    if (loaded.isErr)
      return logError('Failed to fetch workspaces', loaded.error)
    workspaces.value = loaded.value
    const found = await Result.from(() => matchWorkspaceFolders(loaded.value))
    if (found.isOk)
      workspaces.value.push(...found.value)
    else
      logWarn('Failed to compare the list of workspaces with their folders', found.error)
    // When no row is marked active, the default workspace takes its place.
    const active = loaded.value.find(({ isActive }) => isActive) ?? find(DEFAULT_VORN_WORKSPACE_ID)
    if (!active)
      return
    // If the right database is open already, no transition starts, and contexts captured earlier
    // stay current.
    if (getActiveWorkspaceDbHandle().dbPath !== fullWorkspaceDbPath(active.slug)) {
      const opened = await Result.from(() => inTransition(() => switchWorkspaceDatabase(fullWorkspaceDbPath(active.slug))))
      if (opened.isErr) {
        // The default workspace stays open then, and nothing may be written under another one's name.
        logError('Failed to open the active workspace', active.slug, opened.error)
        deferToast({
          severity: 'error',
          summary: t('workspaces.switchAction.errorMessage.detail', { workspaceName: active.name }),
          detail: opened.error.message,
          life: 15_000,
        })
        // Names the database that is really open, while the row of the other workspace keeps its
        // mark, so the next load tries that one again.
        activeId.value = DEFAULT_VORN_WORKSPACE_ID
        return
      }
    }
    activeId.value = active.id
  }

  const loadOnce = shareRun(() => inTurn(load))
  // Also loads when there is a list but no active workspace, so a load that failed is tried again
  // at the next call.
  async function ensureLoaded(): Promise<void> {
    if (workspaces.value.length === 0 || !activeWorkspace.value)
      await loadOnce()
  }

  // Compares by path, because the slug decides where the database lies. Without an active
  // workspace no path matches.
  const isOpenDatabase = (dbPath: string) => activeWorkspace.value !== undefined && dbPath === fullWorkspaceDbPath(activeWorkspace.value.slug)

  /** For writers that await something between reading and writing. Answers nothing while a switch is under way. */
  function captureWorkspaceDbContext(workspaceId = activeId.value): WorkspaceDbContext | undefined {
    const database = getActiveWorkspaceDbHandle()
    // The id and the path are both compared, since the id alone says nothing about which database
    // is open. Asking for workspace "a" while "b" is active gives undefined.
    if (!workspaceId || workspaceId !== activeWorkspace.value?.id || transitions.value > 0 || !isOpenDatabase(database.dbPath))
      return undefined
    return { workspaceId, workspaceEpoch: workspaceDbEpoch.value, database }
  }

  // To be asked after the last await before a write. If a context was captured at epoch 4 and a
  // switch has raised it to 5, the answer is false, and the writer must drop its result.
  function isWorkspaceDbContextCurrent({ workspaceId, workspaceEpoch, database }: WorkspaceDbContext): boolean {
    return transitions.value === 0
      && workspaceEpoch === workspaceDbEpoch.value
      && workspaceId === activeWorkspace.value?.id
      && isOpenDatabase(database.dbPath)
      && isWorkspaceDbHandleCurrent(database)
  }

  // A check that fails counts as locked, so that the user is still offered the way back.
  async function isTargetLocked(target: WorkspaceRow): Promise<boolean> {
    const answer = await Result.from(() => isWorkspaceProtected(target.slug))
    if (answer.isErr)
      logWarn('Failed to check workspace passphrase status', answer.error)
    return answer.isErr || answer.value
  }

  // Resolves to undefined for an unknown id, and then neither the open database nor the remembered
  // way back changes.
  function switchWorkspace(id: string, tablesToCopy: string[] = []): Promise<WorkspaceRow | undefined> {
    return inTurn(async () => {
      logDebug('workspaceStore: switchWorkspace', id)
      const target = find(id)
      if (!target) {
        logError('Failed to switch workspace: workspace not found')
        return undefined
      }
      // Cleared before the attempt, so that a switch that fails does not leave the way back of an
      // earlier one.
      lockedSwitchFrom.value = null
      const previous = activeWorkspace.value
      // Without a previous workspace there is nowhere to go back to, so the lock is not even
      // looked up.
      const isLocked = previous !== undefined && await isTargetLocked(target)
      await inTransition(async () => {
        await operations.activateWorkspace(target, previous, tablesToCopy)
        // Still inside the transition: once the count falls to 0 and contexts can be captured, the
        // active id already fits the new database.
        markActive(id)
      })
      lockedSwitchFrom.value = isLocked ? previous.id : null
      return target
    })
  }

  // Adds a workspace, and opens it too if `isOpened` is set. Failures come back as a Result, and
  // the list then stays as it was.
  function create({ tablesToCopy = [], ...input }: NewWorkspace, isOpened: boolean): Promise<Result<WorkspaceRow>> {
    return inTurn(async () => {
      // Compared exactly, so "Work" and "work" count as two names. A duplicate is refused before
      // the transition, which leaves captured contexts current.
      if (workspaces.value.some(({ name }) => name === input.name))
        return Result.err(new Error('workspaces.workspaceForm.duplicateWorkspaceName'))
      return inTransition(async () => {
        const created = isOpened
          ? await operations.saveNewWorkspace(input, tablesToCopy, activeWorkspace.value)
          : await operations.saveNewWorkspaceOnly(input, tablesToCopy)
        // The row must be in the list before `markActive`, which sets the flag on listed rows, and
        // before `activeWorkspace` can find it.
        if (created.isOk)
          workspaces.value.push(created.value)
        if (created.isOk && isOpened)
          markActive(created.value.id)
        return created
      })
    })
  }

  // Runs without a transition, so the epoch stays the same.
  function updateWorkspace(id: string, patch: WorkspacePatch): Promise<Result<WorkspaceRow>> {
    return inTurn(async () => {
      const updated = await operations.updateWorkspaceById(id, patch)
      if (updated.isErr)
        return updated
      const entry = find(id)
      if (!entry)
        return Result.err(new Error('Failed to update workspace: workspace not found'))
      const { name, slug, colorIcon, extras } = updated.value
      // Writes into the listed object instead of replacing it, so whoever holds the row sees the
      // change. `isActive` and the other fields are left alone.
      return Result.ok(Object.assign(entry, { name, slug, colorIcon, extras }))
    })
  }

  /** Switches from the workspace to the default one first: a query would make its deleted file anew. */
  function deleteWorkspace(id: string, { localOnly = false } = {}): Promise<Result<DeletedWorkspace> | undefined> {
    // The steps are ordered so that early failures cost little: revoke the token, leave the
    // workspace, note its remains, delete it, and only then remove those remains.
    return inTurn(async () => {
      const target = find(id)
      const home = find(DEFAULT_VORN_WORKSPACE_ID)
      if (!target) {
        logError('Failed to delete workspace: workspace not found')
        return undefined
      }
      // The default workspace must be in the list, because it is the one to open when the deleted
      // one was active.
      if (!home || target === home)
        return Result.err(new Error('The default workspace cannot be deleted'))
      // Skipped where the desktop offers no `halyx`. If revoking fails, the deletion ends here,
      // with the workspace still open and listed.
      const revoked = await Result.from(async () => globalThis.desktopApi?.halyx && revokeHalyxAccessToken({ workspaceId: id, localOnly }))
      if (revoked.isErr)
        return Result.err(revoked.error)

      const open = (workspace: WorkspaceRow) => inTransition(async () => {
        await operations.activateWorkspace(workspace, activeWorkspace.value)
        markActive(workspace.id)
      })
      // Read before the switch, which changes `activeId`; the way back after a failed deletion
      // depends on it.
      const wasOpen = activeId.value === id
      const left = await Result.from(async () => wasOpen ? open(home) : undefined)
      if (left.isErr)
        return Result.err(left.error)
      // Looked up while the workspace is still listed. The answer also decides whether the
      // messages below are added and which folder is reported.
      const unavailable = (await findUnavailableWorkspaces()).find(({ slug }) => slug === target.slug)
      // One after the other: the first may have to migrate an old database.
      const remains: Result<() => Promise<void>>[] = []
      for (const note of additions('workspaceRemains'))
        remains.push(await Result.from(() => note(target)))
      const deleted = await operations.deleteWorkspace(id)
      if (deleted.isOk) {
        workspaces.value = workspaces.value.filter(workspace => workspace.id !== id)
        // The workspace is gone by now, so a failure here only becomes a reason in the answer and
        // does not stop the remaining removals.
        for (const noted of remains) {
          // `unwrap` throws if the note itself had failed, so that failure is reported in the same
          // way as one of the removal.
          const removed = await Result.from(() => noted.unwrap()())
          if (removed.isErr) {
            logWarn('Something of a deleted workspace stays', target.slug, removed.error)
            // If its disk is away, that says enough.
            if (!unavailable)
              deleted.value.push(removed.error.message)
          }
        }
      }
      // Brings the user back to the workspace that still exists. Whether this works or not, the
      // caller gets the error of the deletion.
      if (deleted.isErr && wasOpen)
        await Result.from(() => open(target))
      // The success may still carry reasons, so callers have to read them before they report that
      // everything is gone.
      return deleted.map(reasons => ({ reasons, unreachableFolder: unavailable?.folder }))
    })
  }

  /** Moves the workspace's folder to a parent folder of the user's choice, also out of the browser's storage; its queries wait meanwhile. */
  function relocateWorkspace(id: string, parentPath: string): Promise<Result<unknown>> {
    return inTurn(async () => {
      const target = find(id)
      if (!target)
        return Result.err(new Error('Workspace not found'))
      const { slug } = target
      const dbPath = fullWorkspaceDbPath(slug)
      // Files in the browser's storage are out of the desktop process's reach and must be
      // migrated; a folder on disk can be moved by that process.
      if (await resolveWorkspaceStorageMode(dbPath) === 'opfs')
        return migrateWorkspaceToNativeStorage(target, parentPath)
      // The move runs inside `holdDatabase`, and a rejection from the desktop becomes an error
      // Result.
      return Result.from(() => holdDatabase(dbPath, () => requireDesktopApi().sendAndReceive('workspaceStorage:relocate', { slug, parentPath })))
    })
  }

  // Shared by both imports: the new row joins the list only on success, and the active workspace
  // stays the same.
  function addFrom(bring: () => Promise<Result<WorkspaceRow>>): Promise<Result<WorkspaceRow>> {
    return inTurn(async () => {
      const added = await bring()
      if (added.isOk)
        workspaces.value.push(added.value)
      return added
    })
  }

  /** The screens must begin anew afterwards. */
  const restoreActiveWorkspaceFromRecoveredDb = (bytes: Uint8Array<ArrayBuffer>, path?: string): Promise<Result<void>> =>
    inTurn(() => inTransition(() => Result.from(() => restoreOpenDatabase(bytes, { path, slug: activeWorkspace.value!.slug }))))

  // `activeId` and the epoch are not handed out, so other code can change them only through these
  // operations.
  return {
    activeWorkspace,
    workspaces,
    workspaceDbTransitionInProgress,
    captureWorkspaceDbContext,
    isWorkspaceDbContextCurrent,
    ensureLoaded,
    deleteWorkspace,
    switchWorkspace,
    createWorkspaceAndSwitch: (input: NewWorkspace) => create(input, true),
    createWorkspaceOnly: (input: NewWorkspace) => create(input, false),
    updateWorkspace,
    relocateWorkspace,
    importZippedWorkspaceFile: (file: Blob, signal?: AbortSignal) => addFrom(() => importWorkspaceZip(file, signal)),
    importWorkspaceFromRecoveredDb: (input: RecoveredWorkspace) => addFrom(() => recoverWorkspaceFromDbBytes(input)),
    restoreActiveWorkspaceFromRecoveredDb,
    // Gives undefined when nothing is pending, and also when the remembered workspace is no longer
    // in the list.
    getPendingLockedWorkspaceSwitch: () => find(lockedSwitchFrom.value ?? undefined),
    clearPendingLockedWorkspaceSwitch: () => { lockedSwitchFrom.value = null },
  }
})
