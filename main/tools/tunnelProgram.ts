import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import { chmod, rm, stat, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { outsideFetch } from '#main/shell/outsideFetch.ts'
import { untar } from '#main/shell/system/archives.ts'
import { findCommand } from '#main/shell/system/commandOnSearchPath.ts'
import { createDownloads } from '#main/shell/system/downloads.ts'
import { renamePatiently } from '#main/shell/system/files.ts'
import { addressOf } from '#shared/addresses.ts'

const PROGRAM = 'cloudflared'
const ANSWER_LIMIT_MS = 30_000
/** The tunnel service accepts a version of its program for a year. */
const LASTS_MS = 180 * 24 * 60 * 60_000

const latestRelease = z.object({ assets: z.array(z.object({ name: z.string(), browser_download_url: z.string(), digest: z.string().nullish() })) })

interface TunnelProgramOptions {
  /** Keeps the program that was fetched. */
  folder: string
  env: NodeJS.ProcessEnv
  signal: AbortSignal
  log: DesktopLogger
}

/** The program that opens tunnels: the one that the user has installed, else one that is fetched at the first use. */
export async function findTunnelProgram({ folder, env, signal, log }: TunnelProgramOptions): Promise<string> {
  // npm brings a script, which only a shell can run.
  const installed = await findCommand(PROGRAM, env, { extensions: ['.com', '.exe'] })
  if (installed)
    return installed
  const kept = join(folder, process.platform === 'win32' ? `${PROGRAM}.exe` : PROGRAM)
  const age = await stat(kept).then(({ mtimeMs }) => Date.now() - mtimeMs, () => undefined)
  if (age !== undefined && age < LASTS_MS)
    return kept
  try {
    await fetchProgram(kept, { folder, signal, log })
  }
  catch (error) {
    signal.throwIfAborted()
    if (age === undefined)
      throw new Error(`Tunnel not started. The program for it could not be fetched: ${(error as Error).message}`, { cause: error })
    log.warn('The tunnel program could not be renewed:', error)
  }
  return kept
}

/** As the project names the files of a release. */
function tunnelAssetName({ platform, arch }: { platform: string, arch: string }): string {
  // Windows runs this build on all of its processors.
  if (platform === 'win32')
    return `${PROGRAM}-windows-amd64.exe`
  return `${PROGRAM}-${platform}-${arch === 'x64' ? 'amd64' : arch}${platform === 'darwin' ? '.tgz' : ''}`
}

async function fetchProgram(place: string, { folder, signal, log }: Omit<TunnelProgramOptions, 'env'>): Promise<void> {
  const response = await outsideFetch(addressOf('tunnelProgram'), { signal: AbortSignal.any([signal, AbortSignal.timeout(ANSWER_LIMIT_MS)]) })
    .catch((error) => {
      throw new Error('GitHub cannot be reached', { cause: error })
    })
  if (!response.ok)
    throw new Error(`GitHub answers ${response.status}`)
  const name = tunnelAssetName(process)
  const asset = latestRelease.parse(await response.json()).assets.find(asset => asset.name === name)
  const sha256 = /^sha256:([0-9a-f]{64})$/i.exec(asset?.digest ?? '')?.[1]
  if (!asset || !sha256)
    throw new Error(asset ? `The release names no checksum for ${name}` : `There is none for this computer (${name})`)

  const file = join(folder, name)
  await createDownloads({ log })(asset.browser_download_url, file, { sha256, isResumable: true, signal })
  if (name.endsWith('.tgz')) {
    await untar(file, folder, log)
    await rm(file)
  }
  else {
    await renamePatiently(file, place)
  }
  await chmod(place, 0o755)
  // The archive gives the file the time of its build, but `LASTS_MS` counts from the download.
  await utimes(place, new Date(), new Date())
}
