import type { UpdateCheckOptions, UpdateInfo, UpdateProgress } from '#shared/channels/appUpdater.ts'
import type { NotifyToWindow } from '../channelRegistry.ts'
import type { DesktopLogger } from '../log/desktopLogger.ts'
import type { Release } from './signedRelease.ts'
import { networkInterfaces } from 'node:os'
import { APP_UPDATER_IPC_CHANNELS } from '#shared/channels/appUpdater.ts'
import { outsideFetch } from '../outsideFetch.ts'
import { createReleaseFolders, isNewer } from './releaseFolders.ts'
import { findFeed } from './updateFeed.ts'

const { ON_AVAILABLE, ON_DOWNLOADED, ON_ERROR, ON_NOT_AVAILABLE, ON_PROGRESS, ON_SKIPPED } = APP_UPDATER_IPC_CHANNELS
const ANSWER_LIMIT_MS = 30_000

interface AppUpdaterOptions {
  /** The version that runs. */
  version: string
  userDataPath: string
  publicKey: string
  notifyToWindow: NotifyToWindow
  log: DesktopLogger
  machine?: { platform: string, arch: string }
  isOffline?: () => boolean
}

interface FoundRelease extends Release { feed: string }

const infoOf = ({ version, releaseDate }: Release): UpdateInfo => ({ version, releaseDate })

const hasNoNetwork = () => Object.values(networkInterfaces()).flat().every(address => address?.internal)

/** Finds newer releases and installs them beside the version that runs. The next start takes them. */
export function createAppUpdater({ version, userDataPath, publicKey, notifyToWindow, log, machine = process, isOffline = hasNoNetwork }: AppUpdaterOptions) {
  const folders = createReleaseFolders({ userDataPath, log })
  const leaving = new AbortController()
  // Kept here, since a reloaded page has forgotten these and asks again.
  let found: FoundRelease | undefined
  let progress: UpdateProgress | undefined
  let isReady = false
  let checking: Promise<void> | undefined
  let downloading: Promise<void> | undefined

  function tellError(error: Error) {
    if (leaving.signal.aborted)
      return
    log.error('The program could not be updated:', error)
    notifyToWindow(ON_ERROR, {
      message: error.message || 'Failed to check for updates',
      metadata: { component: 'appUpdater', errorName: error.name, stack: error.stack, platform: machine.platform },
    })
  }

  /** Nothing when the server has no release for this machine. */
  async function findRelease(updateTrack: UpdateCheckOptions['updateTrack']): Promise<FoundRelease | undefined> {
    const feed = await findFeed(updateTrack, version, machine)
    const answer = await outsideFetch(`${feed}/${machine.arch}.json`, {
      cache: 'no-store',
      signal: AbortSignal.any([leaving.signal, AbortSignal.timeout(ANSWER_LIMIT_MS)]),
    })
    if (answer.status === 404)
      return undefined
    if (!answer.ok)
      throw new Error(`The update server answers with status ${answer.status}`)
    const { readSignedRelease } = await import('./signedRelease.ts')
    return { ...readSignedRelease(await answer.text(), publicKey, machine), feed }
  }

  async function check({ updateTrack, autoDownload = true }: UpdateCheckOptions) {
    try {
      if (!found) {
        const release = await findRelease(updateTrack)
        // An older version would not know the databases.
        if (!release || !isNewer(release.version, version))
          return notifyToWindow(ON_NOT_AVAILABLE, undefined)
        if (await folders.isInstalled(release.version))
          throw new Error(`Version ${release.version} is installed, but did not start`)
        found = release
      }
      notifyToWindow(ON_AVAILABLE, infoOf(found))
      if (isReady)
        notifyToWindow(ON_DOWNLOADED, infoOf(found))
      else if (autoDownload)
        void download()
      if (downloading && progress)
        notifyToWindow(ON_PROGRESS, progress)
    }
    catch (error) {
      if (isOffline())
        notifyToWindow(ON_SKIPPED, { reason: 'offline' })
      else
        tellError(error as Error)
    }
  }

  async function install(release: FoundRelease) {
    const { size: total, feed } = release
    const start = performance.now()
    let begun: number | undefined
    try {
      await folders.install(release, {
        feed,
        signal: leaving.signal,
        onProgress(percent) {
          const transferred = Math.round(total * percent / 100)
          begun ??= transferred
          progress = { percent, transferred, total, bytesPerSecond: Math.round((transferred - begun) / (performance.now() - start + 1) * 1000) }
          notifyToWindow(ON_PROGRESS, progress)
        },
      })
      isReady = true
      log.info(`Version ${release.version} is installed. The next start takes it.`)
      notifyToWindow(ON_DOWNLOADED, infoOf(release))
    }
    catch (error) {
      // A later check may find another release.
      found = undefined
      progress = undefined
      tellError(error as Error)
    }
  }

  async function download(): Promise<void> {
    if (found && !isReady)
      await (downloading ??= install(found).finally(() => downloading = undefined))
  }

  return {
    init: () => folders.removeOlderThan(version),
    /** A second check joins the first. */
    check: (options: UpdateCheckOptions = {}): Promise<void> => checking ??= check(options).finally(() => checking = undefined),
    download,
    findSuccessor: () => folders.findSuccessor(version),
    /** Where the version lies that the next start takes, when it is another one. */
    nextFolder: (): string | undefined => found && isReady ? folders.folderOf(found.version) : undefined,
    stop: async () => leaving.abort(),
  }
}

export type AppUpdater = ReturnType<typeof createAppUpdater>
