/*
 * Keeps adapters as executables below `folder`, one subfolder for each agent, fetched from the
 * latest GitHub release of the adapter's project. A fetch builds the new adapter in a folder
 * beside the old one, starts it as a trial, and replaces the old one only after that. Finding an
 * adapter goes through the same trial start, so what is returned has just run, and its version
 * comes from the program itself or else from the manifest. Fetches under way are shared by agent.
 */
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { AdapterAgentId } from '#shared/agents/adapters.ts'
import type { AdapterOrigin } from './adapterManifest.ts'
import type { AdapterRelease } from './releaseAsset.ts'
import { execFile } from 'node:child_process'
import { chmod, mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { applicationName } from '#main/shell/identity.ts'
import { outsideFetch } from '#main/shell/outsideFetch.ts'
import { untar, unzip } from '#main/shell/system/archives.ts'
import { createDownloads } from '#main/shell/system/downloads.ts'
import { pathExists, renamePatiently } from '#main/shell/system/files.ts'
import { addressOf } from '#shared/addresses.ts'
import { parseVersion } from '../parseVersion.ts'
import { ADAPTERS } from './adapterCatalogue.ts'
import { findReleaseAsset } from './releaseAsset.ts'

/**
 * Limits the trial start. At the limit execFile kills the program and rejects, so a hanging
 * adapter counts as one that does not run.
 */
const START_LIMIT_MS = 10_000
/**
 * Covers the question for the newest release with its answer's body, not the download that
 * follows.
 */
const PATIENCE_MS = 60_000

interface KeptAdapter { path: string, version?: string }

/** Adapters as programs of their own, for machines on which npx cannot run them. */
export function createKeptAdapters({ folder, log }: { folder: string, log: DesktopLogger }) {
  const fetches = new Map<AdapterAgentId, Promise<KeptAdapter>>()
  const fileName = (agentId: AdapterAgentId) => `${ADAPTERS[agentId].binaryName}${process.platform === 'win32' ? '.exe' : ''}`

  /** Nothing when the adapter is missing or does not run on this system. */
  async function look(path: string): Promise<KeptAdapter | undefined> {
    if (!await pathExists(path))
      return undefined
    try {
      // The promise of a promisified execFile also carries the child process, so its input can be
      // closed before the result is awaited.
      const asked = promisify(execFile)(path, ['--version'], { timeout: START_LIMIT_MS, windowsHide: true })
      // Older adapters do not know `--version` and wait for input until it is closed.
      asked.child.stdin?.end()
      const { stdout } = await asked
      return { path, version: parseVersion(stdout) }
    }
    catch (error) {
      // An adapter that refuses `--version` does run.
      if ((error as { stderr?: string }).stderr?.includes('--version'))
        return { path }
      log.warn(`The adapter ${path} does not run on this machine:`, error)
      return undefined
    }
  }

  /** Only logs a failure: the adapter works all the same. */
  function noteVersion(agentId: AdapterAgentId, path: string, version: string, origin?: AdapterOrigin): Promise<void> {
    return import('./adapterManifest.ts')
      .then(({ writeToldVersion }) => writeToldVersion(agentId, path, version, log, origin))
      .catch(error => log.warn('The version of an adapter could not be noted:', error))
  }

  async function fetchNewest(agentId: AdapterAgentId): Promise<KeptAdapter> {
    const { project } = ADAPTERS[agentId]
    if (!project)
      throw new Error('This adapter comes only through npm')
    const response = await outsideFetch(`${addressOf('gitHubApi')}/repos/${project}/releases/latest`, {
      headers: { 'user-agent': applicationName },
      signal: AbortSignal.timeout(PATIENCE_MS),
    })
    if (!response.ok)
      throw new Error(`GitHub does not tell the newest release of ${project}: ${response.status}`)
    const release = await response.json() as AdapterRelease
    const asset = findReleaseAsset(release)

    // Lies beside the final folder, so that putting it in place is a mere rename.
    const unfinished = join(folder, `${agentId}.new`)
    const archive = join(unfinished, asset.name)
    const binary = join(unfinished, fileName(agentId))
    try {
      // A run that was killed may have left its files here, and they must not mix with the new
      // ones.
      await rm(unfinished, { recursive: true, force: true })
      await mkdir(unfinished, { recursive: true })
      await createDownloads({ log })(asset.address, archive, { sha256: asset.sha256 })
      if (/\.(?:tar\.gz|tgz)$/.test(asset.name))
        await untar(archive, unfinished, log)
      else if (asset.name.endsWith('.zip'))
        await unzip(archive, unfinished, log)
      else if (archive !== binary)
        await renamePatiently(archive, binary)
      await chmod(binary, 0o755)
      // The trial comes before the old adapter is removed. When it fails, the old one stays as it
      // was.
      if (!await look(binary))
        throw new Error('The downloaded adapter does not run on this machine')
      // A bare program may already bear the final name. Then the archive is the binary itself and
      // must not be deleted.
      if (archive !== binary)
        await rm(archive, { force: true })
      // The tag without its "v" is the version: "v1.2.3" becomes "1.2.3".
      await noteVersion(agentId, binary, release.tag_name.replace(/^v/i, ''), { source: 'github-release', releaseTag: release.tag_name, assetName: asset.name })
      // A rename cannot replace a folder that has files in it, so the old one goes first.
      await rm(join(folder, agentId), { recursive: true, force: true })
      await renamePatiently(unfinished, join(folder, agentId))
    }
    finally {
      // After a success the folder has been renamed and is gone, which `force` allows.
      await rm(unfinished, { recursive: true, force: true })
    }
    // Looks again because the earlier look saw the program at its temporary path.
    return (await find(agentId))!
  }

  async function find(agentId: AdapterAgentId): Promise<KeptAdapter | undefined> {
    const path = join(folder, agentId, fileName(agentId))
    // Older versions of this program kept the adapter without ".exe".
    if (process.platform === 'win32' && !await pathExists(path))
      await renamePatiently(join(folder, agentId, ADAPTERS[agentId].binaryName), path).catch(() => {})
    const found = await look(path)
    return found
      && {
        ...found,
        version: found.version
          ?? await import('./adapterManifest.ts').then(({ readToldVersion }) => readToldVersion(agentId, path, log)).catch(() => undefined),
      }
  }

  return {
    find,
    /** Keeps the version that a running adapter reports: some do not answer `--version`. */
    noteVersion,
    /** Replaces the kept adapter by the newest one. Calls at the same time share one download. */
    fetch(agentId: AdapterAgentId): Promise<KeptAdapter> {
      // The entry goes once the fetch settles, even when it fails, so a later call tries anew.
      // `finally` runs its callback asynchronously, hence after the `set` below.
      const fetch = fetches.get(agentId) ?? fetchNewest(agentId).finally(() => fetches.delete(agentId))
      fetches.set(agentId, fetch)
      return fetch
    },
  }
}
