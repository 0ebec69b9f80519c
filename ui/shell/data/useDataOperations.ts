/*
 * Exports, restores or clears all data, and asks and informs the user around it. The operation
 * under way is kept in one ref outside of the composable, so every caller sees it and a second
 * start returns without doing anything. Work goes through one helper that marks the operation and
 * yields a result; errors go to the notification log and a toast, except when the user has stopped
 * the job. Restore and clear end with a question about restarting, because the open page was built
 * from data that is gone by then.
 */
import type { Result as Outcome } from '#ui/core/result.ts'
import { computed, ref } from 'vue'
import { mayLeavePage, runJob } from '#ui/core/background/jobs.ts'
import { isRunningAsApp, requireDesktopApi } from '#ui/core/desktop.ts'
import { translateDesktopError } from '#ui/core/i18n/desktopErrors.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList, formatNotes, formatSentences } from '#ui/core/i18n/languageFormats.ts'
import { tellExported } from '#ui/core/notices/tellExported.ts'
import { tellDone, tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { useAppRefresh } from '#ui/core/page/useAppRefresh.ts'
import { useNotificationLogger } from '#ui/data/notifications/notificationLogger.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { clearAllData, exportAllData, openBackup } from '#ui/data/workspaces/archives/allData.ts'
import { findUnavailableWorkspaces, findWorkspacesElsewhere } from '#ui/data/workspaces/workspaceFolders.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { dueRestart } from './dueRestart.ts'

/** One at a time, from wherever it was started. */
const running = ref<'export' | 'restore' | 'clear'>()

/** What is done with all data at once. */
export function useDataOperations() {
  const settings = useSettingsStore()
  const notifications = useNotificationLogger()
  const toast = useAppToast()
  const { refresh } = useAppRefresh()
  const { confirmAction, confirmTyped } = useConfirmDialogs()

  // Overwrites the mark without looking at it, so callers check running first. The mark goes when
  // the job settles, also when it rejects.
  async function run<T>(operation: NonNullable<typeof running.value>, name: string, work: (signal: AbortSignal) => Promise<Outcome<T>>): Promise<Outcome<T>> {
    running.value = operation
    return runJob({ name }, ({ signal }) => work(signal)).finally(() => running.value = undefined)
  }

  function fail(message: string, error: Error, metadata: Record<string, unknown> = {}): void {
    // The user has stopped the operation.
    if (error.name === 'AbortError')
      return
    // The log keeps the reason as it was thrown, while the toast shows it translated. Without a
    // reason the toast is the bare message.
    void notifications.exposeError({ message, metadata: { ...metadata, reason: error.message } })
    tellError(error.message ? t('labelled', { label: message, value: translateDesktopError(error.message) }) : message, 15_000)
  }

  const listFolders = (workspaces: { folder: string }[]) => ({ folders: formatList(workspaces.map(({ folder }) => folder)) })

  /** A question that also names the folders that go, which may be those of somebody's original data, and what it cannot reach. */
  async function addFolders(sentences: (string | false)[], { keepsLocations = false } = {}): Promise<string> {
    // Both lookups are made anew for each question, since a disk may have come or gone. A sentence
    // that does not apply is passed as false.
    const [elsewhere, unavailable] = await Promise.all([findWorkspacesElsewhere(), findUnavailableWorkspaces()])
    return formatSentences([
      ...sentences,
      elsewhere.length > 0 && t('manageData.foldersElsewhere', listFolders(elsewhere)),
      unavailable.length > 0 && t('manageData.unavailable.stays', listFolders(unavailable)),
      unavailable.length > 0 && keepsLocations && t('manageData.unavailable.restored'),
    ])
  }

  /** Makes a backup, if need be without workspaces on a disk that is not connected. */
  async function exportData(): Promise<void> {
    const unavailable = await findUnavailableWorkspaces()
    if (unavailable.length === 0)
      return exportWithout([])
    // The slugs left out are those of the folders named in this question, not of a second lookup
    // after the answer.
    await confirmAction({
      header: t('manageData.unavailable.header'),
      message: t('manageData.unavailable.backup', listFolders(unavailable)),
      acceptLabel: t('manageData.unavailable.accept'),
      acceptSeverity: 'primary',
      isAlwaysAsked: true,
      onConfirm: () => exportWithout(unavailable.map(({ slug }) => slug)),
    })
  }

  async function exportWithout(without: string[]): Promise<void> {
    // Checked here and not before the question, because another operation may have started while
    // the question was open.
    if (running.value)
      return
    const exported = await run('export', t('manageData.exportData'), signal => exportAllData({ without, signal }))
    if (exported.isErr)
      return fail(t('manageData.exportErrorMessage.detail'), exported.error)
    // Read after the export, which can take long, so that an interval chosen meanwhile is not
    // overwritten. The new lastActionTimeStamp is what useBackupReminder counts from, so the next
    // reminder comes one interval after this backup.
    const details = settings.dataBackupDetails
    await settings.saveDataBackupDetails({
      ...details,
      backupInterval: details?.backupInterval ?? 0,
      hasBeenBackedUpOnce: true,
      lastActionTimeStamp: Date.now(),
    })
    tellExported(t('manageData.exportSuccessMessage.detail'), exported.value)
  }

  /** The page still holds the old data. */
  async function askForRestart(message: string): Promise<void> {
    // The desktop program restarts as a whole; in a browser it is enough to load the start page
    // again.
    const restart = () => isRunningAsApp ? requireDesktopApi().get('restartApp') : refresh('/')
    // The restart is put into dueRestart however the question ends, so it stays available to the
    // rest of the program after the user has closed the dialog.
    await confirmAction({
      header: t('manageData.restart.header'),
      message,
      acceptLabel: t('manageData.restart.accept'),
      acceptSeverity: 'primary',
      rejectLabel: t('close'),
      isAlwaysAsked: true,
      onConfirm: restart,
    }).finally(() => dueRestart.value = restart)
  }

  /** The question names what would be lost, so the backup is read first. */
  async function askToRestore(file: File, keepsLocations: boolean): Promise<void> {
    const failToRestore = (error: Error) =>
      fail(t('manageData.importDataErrorMessage.detail'), error, { source: 'manageData', kind: 'import', fileName: file.name })
    if (running.value)
      return
    // Only the reading runs as a job here. The mark is gone again while the question is open,
    // which is why it is checked once more on confirming.
    const opened = await run('restore', t('manageData.restoreData'), signal => openBackup(file, signal))
    if (opened.isErr)
      return failToRestore(opened.error)
    const { missing, restore, close } = opened.value
    // Confirming only notes the answer. The restore itself starts after the dialog has settled, so
    // that refusing and confirming both come past the close below.
    let isWanted = false
    await confirmTyped({
      confirmationAction: 'RESTORE',
      header: t('manageData.restoreDataConfirmation.header'),
      message: await addFolders([
        t('manageData.restoreDataConfirmation.message'),
        missing.length > 0 && t('manageData.restoreDataConfirmation.missing', { names: formatList(missing) }),
      ], { keepsLocations }),
      acceptLabel: t('manageData.restoreDataConfirmation.acceptLabel'),
      // Another operation may have begun while the user was typing, and mayLeavePage can still say
      // no. Either leaves isWanted false, and nothing is restored.
      onConfirm: async () => isWanted = !running.value && await mayLeavePage(),
    })
    // Unlike the reading, the restore is not handed the signal. Locations are kept only in the
    // desktop program: in a browser keepsLocations is passed on as false even if it was asked for.
    const restored = isWanted
      ? await run('restore', t('manageData.restoreData'), () => restore({ keepsLocations: isRunningAsApp && keepsLocations }))
      : undefined
    // The opened backup is closed before the result is looked at, so a refused question and a
    // failed restore release it too.
    await close()
    if (restored?.isErr)
      return failToRestore(restored.error)
    // Undefined means that the user did not go through with it: no message and no restart.
    if (!restored)
      return
    tellDone(t('manageData.importDataSuccessMessage.detail'), 2000)
    await askForRestart(t('manageData.restart.afterRestore'))
  }

  async function clear(): Promise<void> {
    if (running.value || !await mayLeavePage())
      return
    const cleared = await run('clear', t('manageData.clearData'), clearAllData)
    if (cleared.isErr)
      return fail(t('manageData.clearErrorMessage.detail'), cleared.error)
    // The value lists what could not be removed. Clearing still counts as done then, but with a
    // warning that gives the reasons, and the restart is asked for in both cases.
    const [summary, reasons] = [t('manageData.clearSuccessMessage.detail'), cleared.value]
    if (reasons.length > 0)
      toast.add({ severity: 'warn', summary, detail: t('manageData.notAllRemoved', { reasons: formatNotes(reasons) }) })
    else
      tellDone(summary, 3000)
    await askForRestart(t('manageData.restart.afterClear'))
  }

  return {
    running: computed(() => running.value),
    exportData,
    askToRestore,
    // Only asks. Whether something else is running is checked in clear, once the word has been
    // typed.
    askToClear: async () => confirmTyped({
      confirmationAction: 'CLEAR',
      header: t('manageData.clearDataConfirmation.header'),
      message: await addFolders([t('manageData.clearDataConfirmation.message')]),
      acceptLabel: t('deleteIt'),
      onConfirm: clear,
    }),
  }
}
