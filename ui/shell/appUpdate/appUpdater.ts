import type { UpdateCheckOptions } from '#shared/channels/appUpdater.ts'
import { readonly, ref } from 'vue'
import { APP_UPDATER_IPC_CHANNELS } from '#shared/channels/appUpdater.ts'
import { mayLeavePage } from '#ui/core/background/jobs.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { useNotificationLogger } from '#ui/data/notifications/notificationLogger.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'

const { APPLY, CHECK, DOWNLOAD, ON_AVAILABLE, ON_DOWNLOADED, ON_ERROR, ON_NOT_AVAILABLE, ON_PROGRESS, ON_SKIPPED } = APP_UPDATER_IPC_CHANNELS

export type UpdatePhase = 'none' | 'available' | 'downloading' | 'downloaded'

/** The program can fetch newer versions of itself; otherwise nothing of updates shows. */
export const offersUpdates = globalThis.desktopApi?.offersUpdates ?? false

const phase = ref<UpdatePhase>('none')
const version = ref<string>()
/** From 0 to 100. */
const percent = ref(0)
const errorMessage = ref<string>()
const isChecking = ref(false)
/** The user has asked for the check, and is told the result. */
let isManual = false
let downloadsItself = true
/** How many checks and downloads have failed since the server last answered. */
let failures = 0

const text = (name: string): string => t(`applicationInfo.appVersion.${name}`)
type Toast = Parameters<ReturnType<typeof useAppToast>['add']>[0]

function tell(message: Toast, { isEnd = true } = {}): void {
  if (isManual)
    useAppToast().add(message)
  if (isEnd)
    isManual = false
}

function tellFailure(detail?: string): void {
  tell({ severity: 'error', summary: text('errorCheckingUpdates'), detail, life: 8000 })
}

function forgetFailures(): void {
  failures = 0
  errorMessage.value = undefined
}

/** The desktop process looks for updates and installs them; this follows what it tells. */
function listen(desktopApi: NonNullable<typeof globalThis.desktopApi>): void {
  desktopApi.on(ON_SKIPPED, () => {
    isChecking.value = false
    tellFailure()
  })
  desktopApi.on(ON_AVAILABLE, (_, found) => {
    isChecking.value = false
    forgetFailures()
    version.value = found.version
    percent.value = 0
    phase.value = downloadsItself ? 'downloading' : 'available'
    tell(
      { severity: 'info', summary: text('updateAvailable'), detail: downloadsItself ? text('updateDownloading') : undefined, life: 5000 },
      { isEnd: !downloadsItself },
    )
  })
  desktopApi.on(ON_PROGRESS, (_, progress) => {
    phase.value = 'downloading'
    percent.value = progress.percent
  })
  desktopApi.on(ON_DOWNLOADED, (_, found) => {
    version.value = found.version
    phase.value = 'downloaded'
    tell({ severity: 'success', summary: text('updateDownloaded'), life: 5000 })
  })
  desktopApi.on(ON_NOT_AVAILABLE, () => {
    isChecking.value = false
    forgetFailures()
    phase.value = 'none'
    tell({ severity: 'success', summary: text('noUpdatesAvailable'), life: 3000 })
  })
  desktopApi.on(ON_ERROR, (_, { message, metadata }) => {
    failures++
    // One check that nobody asked for may fail without a reason to worry: a laptop that wakes has no network yet.
    if (isManual || phase.value !== 'none' || failures > 1)
      errorMessage.value = message
    if (isManual) {
      void useNotificationLogger().exposeError({
        message: text('errorCheckingUpdates'),
        metadata: { ...metadata, component: 'appUpdater', updaterMessage: message },
      })
    }
    isChecking.value = false
    phase.value = 'none'
    tellFailure(message)
  })
}

if (offersUpdates)
  listen(globalThis.desktopApi!)

function check(): void {
  const { isAutoUpdatesEnabled, updateTrack } = useSettingsStore()
  const options: UpdateCheckOptions = { autoDownload: isAutoUpdatesEnabled, updateTrack }
  isChecking.value = true
  downloadsItself = isAutoUpdatesEnabled
  globalThis.desktopApi?.send(CHECK, options)
}

/** Tells the user only of a new version. A version that is known already is not looked for again. */
export function checkForUpdatesSilently(): void {
  if (offersUpdates && phase.value === 'none')
    check()
}

/** Tells the user any result. */
export function checkForUpdates(): void {
  const known: Partial<Record<UpdatePhase, string>> = { available: 'updateAvailable', downloading: 'updateAlreadyDownloading', downloaded: 'updateDownloaded' }
  const summary = known[phase.value]
  useAppToast().add(summary ? { severity: 'info', summary: text(summary), life: 5000 } : { severity: 'info', summary: text('checkingForUpdates'), life: 3000 })
  if (summary)
    return
  isManual = true
  errorMessage.value = undefined
  if (!isChecking.value)
    check()
}

export function downloadUpdate(): void {
  phase.value = 'downloading'
  percent.value = 0
  globalThis.desktopApi?.send(DOWNLOAD)
}

/** The next start takes the new version in any case. */
export async function restartToUpdate(): Promise<void> {
  if (await mayLeavePage())
    globalThis.desktopApi?.send(APPLY)
}

export const updateState = { phase: readonly(phase), version: readonly(version), percent: readonly(percent), errorMessage: readonly(errorMessage) }
