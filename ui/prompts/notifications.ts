/*
 * Turns events of the prompts screens into translated toasts. Small factories bind a message key
 * to a severity and return a function, and these functions are gathered in one object that all
 * callers share. Events that need a number or a message of their own are written out as functions.
 */
import type { ToastMessage } from '#ui/core/notices/toast.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'

/**
 * The toast service is fetched at each call, not when the module loads. A toast stays for 3000 ms
 * unless told otherwise; errors get 5000.
 */
const show = (severity: ToastMessage['severity'], summary: string, detail: string, life = 3000): void => useAppToast().add({ severity, summary, detail, life })

const showError = (detail: string): void => show('error', t('error'), detail, 5000)
const showSuccess = (detail: string): void => show('success', t('done'), detail)
const showInfo = (detail: string): void => show('info', t('done'), detail)
const showWarning = (summary: string, detail: string): void => show('warn', summary, detail)

/**
 * Puts the common prefix before the key: 'version.deleted' becomes
 * 'promptsLibrary.version.deleted'.
 */
const text = (key: string, values?: Record<string, unknown>, count?: number): string => t(`promptsLibrary.${key}`, values, count)
/**
 * Returns a function, so the text is looked up when the event happens and not at import, when the
 * language may not be settled.
 */
const error = (key: string) => (): void => showError(text(key))
const success = (key: string) => (): void => showSuccess(text(key))
const info = (key: string) => (): void => showInfo(text(key))
/**
 * Needs two texts under its key: 'testRun.noModel' reads 'testRun.noModel.summary' and
 * 'testRun.noModel.detail'.
 */
const warning = (key: string) => (): void => showWarning(text(`${key}.summary`), text(`${key}.detail`))

const notifications = {
  showError,
  showSuccess,
  showWarning,
  showInfo,
  versionDeleted: (version: number) => showInfo(text('version.deleted', { version })),
  versionDeleteError: error('version.deleteError'),
  versionCannotDeleteLast: warning('version.cannotDeleteLast'),
  versionMarkedActive: success('version.markedActive'),
  versionSetActiveError: error('version.setActiveError'),
  versionUpdateError: error('version.updateError'),
  versionSaved: (version: number) => showSuccess(text('version.savedAs', { version })),
  versionSaveError: error('version.saveError'),
  testRunDeleted: info('testRun.deleted'),
  testRunDeleteError: error('testRun.deleteError'),
  // The empty object only fills the place of the values, so that the number arrives as the count.
  testRunsDeleted: (count: number) => showInfo(text('testRun.deletedMany', {}, count)),
  testRunsDeleteError: error('testRun.deleteManyError'),
  testRunSaved: success('testRun.saved'),
  // An empty message also falls back to the general text.
  testRunSaveError: (message?: string) => showError(message || text('testRun.saveError')),
  noVersionSelected: warning('testRun.noVersion'),
  noModelSelected: warning('testRun.noModel'),
  missingVariables: warning('testRun.missingVariables'),
  noRunToSave: warning('testRun.nothingToSave'),
  promptUpdateError: error('updateError'),
  promptTagError: error('tagError'),
  promptUpdateSuccess: info('updated'),
  promptCreateError: error('createError'),
  promptCreateSuccess: success('created'),
  importSuccess: (count: number) => showSuccess(text('defaultsImported', {}, count)),
  importError: error('defaultsImportError'),
  cloneSuccess: success('cloned'),
  cloneError: error('cloneError'),
}

/** What the screens of the prompts room report, each event in the same words everywhere. */
export const usePromptStudioNotifications = (): typeof notifications => notifications
