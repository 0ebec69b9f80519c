/*
 * Searches a folder for database files, lists those that belong to lost workspaces, and imports
 * one as a new workspace or restores it over the active one. A scan replaces the list and also
 * records whether it looked outside of the program's own folder, which decides how strictly the
 * later questions are asked. Import and restore share one busy flag, read the file inside a job
 * that can be stopped, and report errors in the same way. A restore ends by loading the start page
 * again.
 */
import type { FoundFile, LostWorkspaceEntry } from './lostWorkspaces.ts'
import { useFileDialog } from '@vueuse/core'
import { ref, shallowRef } from 'vue'
import { mayLeavePage, runJob } from '#ui/core/background/jobs.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { translateDesktopError } from '#ui/core/i18n/desktopErrors.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatSentences } from '#ui/core/i18n/languageFormats.ts'
import { logError } from '#ui/core/log/log.ts'
import { deferToast } from '#ui/core/notices/deferredToast.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { useAppRefresh } from '#ui/core/page/useAppRefresh.ts'
import { Result } from '#ui/core/result.ts'
import { useNotificationLogger } from '#ui/data/notifications/notificationLogger.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { choosePath } from '#ui/kit/overlays/choosePaths.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { scanOnDesktop, scanPickedFiles } from './findWorkspaceFiles.ts'
import { listLostWorkspaces } from './lostWorkspaces.ts'

/**
 * Splits at both kinds of separator, since a path may come from Windows or from elsewhere: both
 * "a/b.db" and "a\b.db" give "b.db". A split yields at least one part, so the last one exists.
 */
export const fileNameOf = (path: string): string => path.split(/[/\\]/).at(-1)!

/** Looks for databases of workspaces that were lost, and brings them back. */
export function useLostWorkspaces() {
  const store = useWorkspacesStore()
  const toast = useAppToast()
  const notifications = useNotificationLogger()
  const { refresh } = useAppRefresh()
  const { confirmAction } = useConfirmDialogs()

  // Undefined until a scan has succeeded; an empty list means that nothing was found. Being
  // shallow, it updates the page only when the whole list is replaced.
  const entries = shallowRef<LostWorkspaceEntry[]>()
  /** Found outside of the program's folder, where workspaces may be anybody's. */
  const isForeign = ref(false)
  const isScanning = ref(false)
  const isBusy = ref(false)
  const error = ref('')

  // Old entries and the old error go first, so that nothing from another folder can be chosen
  // while isForeign already speaks of the new one. The store is loaded before find runs, because
  // find may need the slugs and the listing needs the ids of the workspaces that exist.
  async function scan(find: () => Promise<FoundFile[]>, isOwnFolder = false): Promise<void> {
    isScanning.value = true
    isForeign.value = !isOwnFolder
    error.value = ''
    entries.value = undefined
    const found = await Result.from(async () => {
      await store.ensureLoaded()
      const files = await find()
      return listLostWorkspaces(files, store.workspaces.map(({ id }) => id), store.activeWorkspace?.id)
    })
    // Cleared before the result is looked at, so a failed scan does not leave the page waiting.
    // After a failure entries stays undefined and error holds the message.
    isScanning.value = false
    if (found.isOk) {
      entries.value = found.value
      return
    }
    logError('Failed to scan for lost workspaces', found.error)
    error.value = found.error.message
  }

  // A function and not a list, so the slugs are read when the scan runs, after the store has
  // loaded.
  const slugs = () => store.workspaces.map(({ slug }) => slug)
  // With reset, choosing the same folder a second time still counts as a change and scans again.
  const folderInput = useFileDialog({ directory: true, reset: true })
  folderInput.onChange(files => files?.length && void scan(() => scanPickedFiles([...files])))

  async function scanFolder(): Promise<void> {
    // In a browser the dialog only opens here; the scan starts from onChange once files have been
    // picked.
    if (!isRunningAsApp)
      return folderInput.open()
    const folder = await choosePath({ title: t('setting.lostAndFound.chooseFolder'), properties: ['openDirectory'] })
    if (folder)
      await scan(() => scanOnDesktop(slugs(), folder))
  }

  /** Can be stopped, since nothing has changed yet. */
  async function load({ file }: LostWorkspaceEntry, signal: AbortSignal) {
    // A stop during the reading takes effect right after it, before the store is given the bytes.
    // It throws, and fail passes over an AbortError in silence.
    const bytes = await file.loadBytes()
    signal.throwIfAborted()
    return bytes
  }

  // The log and the notification get the full path and the workspace, while the toast shows only
  // the translated reason, the workspace's name and the file's name, joined by bars.
  function fail(kind: 'import' | 'restore', summary: string, { file, workspace }: LostWorkspaceEntry, reason: Error): void {
    if (reason.name === 'AbortError')
      return
    const fileName = fileNameOf(file.path)
    const metadata = {
      source: 'lostAndFound',
      kind,
      filePath: file.path,
      fileName,
      workspaceId: workspace.id,
      workspaceName: workspace.name,
      workspaceSlug: workspace.slug,
    }
    logError(summary, { ...metadata, error: reason })
    void notifications.exposeException({ error: reason, message: summary, options: { metadata } })
    const place = [[t('setting.lostAndFound.workspace'), workspace.name], [t('setting.lostAndFound.file'), fileName]].map(([label, value]) =>
      t('labelled', { label, value }),
    )
    toast.add({ severity: 'error', summary, detail: [translateDesktopError(reason.message), ...place].join(' | '), life: 15_000 })
  }

  async function importAsNew(entry: LostWorkspaceEntry): Promise<void> {
    if (isBusy.value)
      return
    isBusy.value = true
    // The store answers with a result of its own. Unwrapping it inside Result.from turns its
    // error, a failed read and a stop into one result, so that one check below is enough.
    const imported = await runJob(
      { name: t('setting.lostAndFound.importAsNewWorkspace') },
      ({ signal }) =>
        Result.from(async () =>
          (await store.importWorkspaceFromRecoveredDb({ workspace: entry.workspace, dbBytes: await load(entry, signal), path: entry.file.path })).unwrap(),
        ),
    )
    isBusy.value = false
    if (imported.isErr)
      return fail('import', t('setting.lostAndFound.failedToImportRecoveredWorkspace'), entry, imported.error)
    toast.add({
      severity: 'success',
      summary: t('setting.lostAndFound.workspaceImported'),
      detail: formatSentences([t('setting.lostAndFound.workspaceImportedDetail'), t('workspaces.importWorkspace.atRest')]),
      life: 10_000,
    })
  }

  // Files from the program's own folder are imported without a question. For others the question
  // about trust is asked each time.
  const askToImport = (entry: LostWorkspaceEntry): Promise<void> => !isForeign.value
    ? importAsNew(entry)
    : confirmAction({
        header: t('setting.lostAndFound.importAsNewWorkspace'),
        message: t('workspaces.importWorkspace.trust'),
        acceptLabel: t('import'),
        isAlwaysAsked: true,
        onConfirm: () => importAsNew(entry),
      })

  async function restore(entry: LostWorkspaceEntry): Promise<void> {
    // A restore ends by leaving the page, so mayLeavePage is asked before anything is read.
    if (isBusy.value || !await mayLeavePage())
      return
    isBusy.value = true
    const restored = await runJob({ name: t('setting.lostAndFound.restore') }, ({ signal }) =>
      Result.from(async () => (await store.restoreActiveWorkspaceFromRecoveredDb(await load(entry, signal), entry.file.path)).unwrap()))
    isBusy.value = false
    if (restored.isErr)
      return fail('restore', t('setting.lostAndFound.failedToRestoreWorkspace'), entry, restored.error)
    // Handed over before the refresh, because an ordinary toast would vanish together with this
    // page.
    deferToast({
      severity: 'success',
      summary: t('setting.lostAndFound.workspaceRestored'),
      detail: t('setting.lostAndFound.workspaceRestoredDetail'),
      life: 3000,
    })
    refresh('/')
  }

  return {
    entries,
    isScanning,
    isBusy,
    error,
    // No folder is given, and the scan counts as one of the program's own folder, so isForeign is
    // false.
    scanAppData: () => scan(() => scanOnDesktop(slugs()), true),
    scanFolder,
    askToImport,
    // This question comes before a restore from any folder, as the active workspace is replaced.
    // For a foreign file it also speaks of trust and is always asked.
    askToRestore: (entry: LostWorkspaceEntry) => confirmAction({
      header: t('setting.lostAndFound.restoreConfirmHeader'),
      message: formatSentences([t('setting.lostAndFound.restoreConfirmMessage'), isForeign.value && t('setting.lostAndFound.restoreTrust')]),
      isAlwaysAsked: isForeign.value,
      acceptLabel: t('setting.lostAndFound.restore'),
      acceptSeverity: 'danger',
      onConfirm: () => restore(entry),
    }),
  }
}
