export const APP_UPDATER_IPC_CHANNELS = {
  CHECK: 'appUpdater:checkForUpdates',
  DOWNLOAD: 'appUpdater:downloadUpdate',
  APPLY: 'appUpdater:applyUpdatesAndRestart',
  SIMULATE: 'appUpdater:simulate',
  ON_AVAILABLE: 'appUpdater:onUpdateAvailable',
  ON_PROGRESS: 'appUpdater:onDownloadProgress',
  ON_DOWNLOADED: 'appUpdater:onUpdateDownloaded',
  ON_NOT_AVAILABLE: 'appUpdater:onUpdateNotAvailable',
  ON_SKIPPED: 'appUpdater:onCheckSkipped',
  ON_ERROR: 'appUpdater:onError',
} as const

export interface UpdateInfo {
  version: string
  releaseDate: string
}

export interface UpdateProgress {
  /** From 0 to 100. */
  percent: number
  /** In bytes, as the next two. */
  transferred: number
  total: number
  bytesPerSecond: number
}

export interface UpdateCheckOptions {
  /** "legacy-2" or "v" and a major version; anything else stands for the running version's own. */
  updateTrack?: string | null
  /** True without a choice. */
  autoDownload?: boolean
}

export interface AppUpdaterMessages {
  /** Is always followed by one of the events. */
  [APP_UPDATER_IPC_CHANNELS.CHECK]: (options?: UpdateCheckOptions) => void
  [APP_UPDATER_IPC_CHANNELS.DOWNLOAD]: () => void
  [APP_UPDATER_IPC_CHANNELS.APPLY]: () => void
  /** Plays a scenario. Only heard where updates are simulated. */
  [APP_UPDATER_IPC_CHANNELS.SIMULATE]: (scenario: string) => void
}

export interface AppUpdaterEvents {
  [APP_UPDATER_IPC_CHANNELS.ON_AVAILABLE]: UpdateInfo
  [APP_UPDATER_IPC_CHANNELS.ON_PROGRESS]: UpdateProgress
  [APP_UPDATER_IPC_CHANNELS.ON_DOWNLOADED]: UpdateInfo
  [APP_UPDATER_IPC_CHANNELS.ON_NOT_AVAILABLE]: undefined
  [APP_UPDATER_IPC_CHANNELS.ON_SKIPPED]: { reason: 'offline' }
  [APP_UPDATER_IPC_CHANNELS.ON_ERROR]: { message: string, metadata: Record<string, unknown> }
}
