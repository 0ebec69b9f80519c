/*
 * Installs Ollama under a program name of the app's own, from archives that the user has or from
 * the latest release. Variant and machine decide the list of archive names; local archives fill
 * its first places, and only the rest is looked up. The shared installer gets these archives
 * together with `assemble`, which turns the unpacked files into the finished folder. The functions
 * at the end ask an installed program for its version.
 */
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { LocalArchivePaths } from '#shared/engines/engineSetup.ts'
import type { LocalAIServiceVariant } from '#shared/engines/localAI.ts'
import type { ProgramQuestion } from '../install/assertRuns.ts'
import type { ReleaseAsset } from '../install/engineReleases.ts'
import type { EngineInstall } from '../install/installEngine.ts'
import type { Machine } from './localAIVariants.ts'
import { execFile } from 'node:child_process'
import { chmod, readdir, readFile, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { pathExists, renamePatiently } from '#main/shell/system/files.ts'
import { engineReleases } from '../install/engineReleases.ts'
import { installEngine } from '../install/installEngine.ts'

type System = Pick<Machine, 'platform' | 'arch'>
type JetPack = 'jetpack5' | 'jetpack6'

const extensionOf = ({ platform }: Pick<Machine, 'platform'>) => platform === 'win32' ? '.exe' : ''
const programFolder = (folder: string, { platform }: Pick<Machine, 'platform'>) => platform === 'linux' ? join(folder, 'bin') : folder

/** Its own name, by which users find it among their processes. */
export function localAIProgram(folder: string, system: Pick<Machine, 'platform'> = process): string {
  return join(programFolder(folder, system), `vorn-local-studio${extensionOf(system)}`)
}

/** The files of a release that the variant needs; later ones add to the first. */
export function archiveNames(variant: LocalAIServiceVariant | undefined, { platform, arch }: System, jetPack?: JetPack): string[] {
  if (platform === 'darwin')
    return ['ollama-darwin.tgz']
  const [system, ending] = platform === 'win32' ? ['windows', 'zip'] : ['linux', 'tar.zst']
  const main = `ollama-${system}-${arch === 'arm64' ? 'arm64' : 'amd64'}`
  // On arm64 the variant has no say, and only a JetPack adds an archive; on other processors only
  // `rocm` does.
  const addition = arch === 'arm64' ? jetPack : variant === 'rocm' ? 'rocm' : undefined
  // Linux on x64 with `rocm` gives `ollama-linux-amd64.tar.zst`, then
  // `ollama-linux-amd64-rocm.tar.zst`. The main archive has to come first, since `installLocalAI`
  // counts local archives against this order.
  return [main, ...addition ? [`${main}-${addition}`] : []].map(name => `${name}.${ending}`)
}

/** NVIDIA's small boards need libraries of their own, by the system that they run. */
export function jetPackOf(releaseText: string, log: Pick<DesktopLogger, 'warn'>): JetPack | undefined {
  const jetPack = releaseText.includes('R36') ? 'jetpack6' : releaseText.includes('R35') ? 'jetpack5' : undefined
  if (!jetPack)
    log.warn('Unsupported JetPack version detected. GPU may not be supported.')
  return jetPack
}

async function findJetPack({ platform, arch }: System, log: Pick<DesktopLogger, 'warn'>): Promise<JetPack | undefined> {
  if (platform !== 'linux' || arch !== 'arm64')
    return undefined
  try {
    return jetPackOf(await readFile('/etc/nv_tegra_release', 'utf8'), log)
  }
  catch (error) {
    // Without this file the machine is no such board, which is nothing to warn of. Other errors
    // are logged, and the installation goes on without the additional archive.
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT')
      log.warn('Could not read JetPack release information:', error)
  }
}

async function findAssets(names: string[]): Promise<ReleaseAsset[]> {
  // When local archives cover all names, the release isn't asked for at all.
  if (names.length === 0)
    return []
  const release = await engineReleases('ollama/ollama').latest()
  // If there is no release, `find` isn't reached and the same error names the first archive.
  return names.map((name) => {
    const asset = release?.assets.find(asset => asset.name === name)
    if (!asset)
      throw new Error(`The latest release of Ollama has no ${name}`)
    return asset
  })
}

/**
 * `archives` and `assemble` are worked out here; the other options pass through to the installer
 * unchanged.
 */
interface LocalAIInstall extends Omit<EngineInstall, 'archives' | 'assemble'> {
  variant: LocalAIServiceVariant | undefined
  machine: System
  localArchivePaths?: LocalArchivePaths
}

export async function installLocalAI({ variant, machine, localArchivePaths, ...install }: LocalAIInstall): Promise<void> {
  const isRocm = variant === 'rocm'
  if (localArchivePaths && !localArchivePaths.primary)
    throw new Error('Primary archive path is required when installing from a local archive')
  if (localArchivePaths && isRocm && !localArchivePaths.rocm)
    throw new Error('Additional ROCm archive is required for this installation type')
  const chosen = localArchivePaths ? [localArchivePaths.primary, ...isRocm ? [localArchivePaths.rocm!] : []] : []
  const names = archiveNames(variant, machine, await findJetPack(machine, install.log))
  // With a local primary archive on a JetPack 6 board, `names` has two entries and `chosen` one,
  // so `slice(1)` leaves `ollama-linux-arm64-jetpack6.tar.zst` to be found in the release.
  await installEngine({
    ...install,
    archives: [...chosen, ...await findAssets(names.slice(chosen.length))],
    assemble: (unpacked, next) => assemble(unpacked, next, machine, isRocm),
  })
}

async function assemble(unpacked: string, next: string, machine: System, isRocm: boolean): Promise<ProgramQuestion> {
  const program = localAIProgram(unpacked, machine)
  const released = join(dirname(program), `ollama${extensionOf(machine)}`)
  if (!await pathExists(released))
    throw new Error(`'ollama${extensionOf(machine)}' was not found in the archive`)
  if (isRocm)
    await keepRocmAlone(join(unpacked, 'lib', 'ollama'))
  await renamePatiently(released, program)
  // The owner may read, change and run it, all others only run it.
  await chmod(program, 0o711)
  // Moved last, so that a check that throws above leaves `next` without a half-prepared engine.
  // The program's path is then worked out anew, as the old one is gone.
  await renamePatiently(unpacked, next)
  return { program: localAIProgram(next, machine), option: '-v' }
}

/** Deletes the libraries for other cards, which the engine would try, too. Their folders' names have a version in them. */
async function keepRocmAlone(libraries: string): Promise<void> {
  // A missing folder counts as an empty one and ends in the error below.
  const names = await readdir(libraries).catch(() => [])
  if (!names.some(name => name.startsWith('rocm')))
    throw new Error('\'rocm\' was not found in the ROCm archive')
  // Matches `cuda_v12`, but not `cuda_jetpack6`.
  await Promise.all(names.filter(name => /^cuda_v\d+$/.test(name)).map(name => rm(join(libraries, name), { recursive: true })))
}

/** The output may also name the version of a server that runs at the usual address. */
export function parseLocalAIVersion(output: string): string | undefined {
  // The client's version wins: "version is 0.9.0" followed by "client version is 0.9.1" gives
  // 0.9.1.
  return (/client version is (\d+\.\d+\.\d+)/.exec(output) ?? /version is (\d+\.\d+\.\d+)/.exec(output))?.[1]
}

/**
 * A program that is missing, fails or takes longer than 20 seconds gives undefined, just like
 * output without a version.
 */
export async function installedLocalAIVersion(program: string): Promise<string | undefined> {
  try {
    const { stdout } = await promisify(execFile)(program, ['-v'], { windowsHide: true, timeout: 20_000 })
    return parseLocalAIVersion(stdout)
  }
  catch {
    return undefined
  }
}
