import type { Result as Outcome } from '#ui/core/result.ts'
import { computed, ref } from 'vue'
import { isRunningAsApp, requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { mayLeavePage, runJob } from '#ui/core/jobs.ts'
import { useNotificationLogger } from '#ui/core/log/notificationLogger.ts'
import { useSettingsStore } from '#ui/core/settings/settingsStore.ts'
import { useAppToast } from '#ui/core/toast.ts'
import { useAppRefresh } from '#ui/core/useAppRefresh.ts'
import { clearAllData, exportAllData, importAllData } from '#ui/data/workspaces/archives/allData.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'

/** One at a time, from wherever it was started. */
const running = ref<'export' | 'restore' | 'clear'>()

/** What is done with all data at once. */
export function useDataOperations() {
  const settings = useSettingsStore()
  const toast = useAppToast()
  const notifications = useNotificationLogger()
  const { refresh } = useAppRefresh()
  const { confirmAction, confirmTyped } = useConfirmDialogs()

  async function run<T>(operation: NonNullable<typeof running.value>, name: string, work: (signal: AbortSignal) => Promise<Outcome<T>>): Promise<Outcome<T>> {
    running.value = operation
    return runJob({ name }, ({ signal }) => work(signal)).finally(() => running.value = undefined)
  }

  const succeed = (detail: string, life: number) => toast.add({ severity: 'success', summary: t('success'), detail, life })

  function fail(message: string, error: Error, metadata: Record<string, unknown> = {}): void {
    // The person has stopped it.
    if (error.name === 'AbortError')
      return
    void notifications.exposeError({ message, metadata: { ...metadata, reason: error.message || 'Unknown reason' } })
    toast.add({ severity: 'error', summary: t('error'), detail: error.message ? `${message}: ${error.message}` : message, life: 15_000 })
  }

  async function exportData(): Promise<boolean> {
    if (running.value)
      return false
    const exported = await run('export', t('manageData.exportData'), signal => exportAllData({ signal }))
    if (exported.isErr) {
      fail(t('manageData.exportErrorMessage.detail'), exported.error)
      return false
    }
    const details = settings.dataBackupDetails
    await settings.saveDataBackupDetails({ ...details, backupInterval: details?.backupInterval ?? 0, hasBeenBackedUpOnce: true, lastActionTimeStamp: Date.now() })
    succeed(t('manageData.exportSuccessMessage.detail'), 2000)
    return true
  }

  /** All that the page holds is of the old data. */
  const askForRestart = (message: string) => confirmAction({
    header: t('manageData.restart.header'),
    message,
    acceptLabel: t('manageData.restart.accept'),
    acceptSeverity: 'primary',
    rejectLabel: t('close'),
    isAlwaysAsked: true,
    onConfirm: () => isRunningAsApp ? requireDesktopApi().get('restartApp') : refresh('/'),
  })

  async function restore(file: File, keepsLocations: boolean): Promise<void> {
    if (running.value || !await mayLeavePage())
      return
    const restored = await run('restore', t('manageData.restoreData'), signal => importAllData({ zippedDataFile: file, keepCustomWorkspaceLocations: isRunningAsApp && keepsLocations, signal }))
    if (restored.isErr)
      return fail(t('manageData.importDataErrorMessage.detail'), restored.error, { source: 'manageData', kind: 'import', fileName: file.name })
    succeed(t('manageData.importDataSuccessMessage.detail'), 2000)
    await askForRestart(t('manageData.restart.afterRestore'))
  }

  async function clear(): Promise<void> {
    if (running.value || !await mayLeavePage())
      return
    const cleared = await run('clear', t('manageData.clearData'), clearAllData)
    if (cleared.isErr)
      return fail(t('manageData.clearErrorMessage.detail'), cleared.error)
    succeed(t('manageData.clearSuccessMessage.detail'), 3000)
    await askForRestart(t('manageData.restart.afterClear'))
  }

  return {
    running: computed(() => running.value),
    exportData,
    askToRestore: (file: File, keepsLocations: boolean) => confirmTyped({
      confirmationAction: 'RESTORE',
      header: t('manageData.restoreDataConfirmation.header'),
      message: t('manageData.restoreDataConfirmation.message'),
      acceptLabel: t('manageData.restoreDataConfirmation.acceptLabel'),
      onConfirm: () => restore(file, keepsLocations),
    }),
    askToClear: () => confirmTyped({
      confirmationAction: 'CLEAR',
      header: t('manageData.clearDataConfirmation.header'),
      message: t('manageData.clearDataConfirmation.message'),
      acceptLabel: t('delete', { item: '' }).trim(),
      onConfirm: clear,
    }),
  }
}
