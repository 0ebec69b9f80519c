import type { ProgramQuestion } from '../install/assertRuns.ts'
import type { ReleaseAsset } from '../install/engineReleases.ts'
import type { EngineInstall } from '../install/installEngine.ts'
import { chmod, mkdir, readdir } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { renamePatiently } from '#main/shell/system/files.ts'
import { engineReleases } from '../install/engineReleases.ts'
import { installEngine } from '../install/installEngine.ts'
import { proxyEnvironment } from './proxyFiles.ts'

const PROJECT = 'router-for-me/CLIProxyAPI'
const extension = process.platform === 'win32' ? '.exe' : ''
const RELEASED_PROGRAM = `cli-proxy-api${extension}`

export interface Machine { platform: string, arch: string }

/** Its own name, by which users find it among their processes. */
export const cliProxyProgram = (folder: string): string => join(folder, `vorn-cli-proxy-studio${extension}`)

export function findCLIProxyAsset(assets: ReleaseAsset[], { platform, arch }: Machine): ReleaseAsset | undefined {
  const [system, ending] = platform === 'win32' ? ['windows', '.zip'] : [platform === 'darwin' ? 'darwin' : 'linux', '.tar.gz']
  const processors = arch === 'arm64' ? ['arm64', 'aarch64'] : [arch === 'x64' ? 'amd64' : arch]
  return processors.map(processor => assets.find(({ name }) => name.toLowerCase().endsWith(`${system}_${processor}${ending}`)))
    .find(asset => asset !== undefined)
}

interface CLIProxyInstall extends Omit<EngineInstall, 'archives' | 'assemble'> {
  machine: Machine
  /** Chosen by the user on this disk. */
  archivePath?: string
}

export async function installCLIProxy({ machine, archivePath, ...install }: CLIProxyInstall): Promise<void> {
  const archive = archivePath ?? findCLIProxyAsset((await engineReleases(PROJECT).latest())?.assets ?? [], machine)
  if (!archive)
    throw new Error(`No CLIProxyAPI asset found for ${machine.platform}/${machine.arch}`)
  await installEngine({ ...install, archives: [archive], assemble })
}

/** Some editions of the program have a longer name, such as "cli-proxy-api-plus". */
const isEdition = (name: string) => name.replace(/[^a-z0-9]/g, '').startsWith('cliproxyapi') && extname(name) === extension

/** Installs only the program: settings from the archive would take effect if they lay beside it. */
async function assemble(unpacked: string, next: string): Promise<ProgramQuestion> {
  const files = (await readdir(unpacked, { recursive: true, withFileTypes: true })).filter(entry => entry.isFile())
  const program = files.find(({ name }) => name === RELEASED_PROGRAM) ?? files.find(({ name }) => isEdition(name.toLowerCase()))
  if (!program)
    throw new Error(`Unable to locate ${RELEASED_PROGRAM} inside archive`)
  await mkdir(next)
  await renamePatiently(join(program.parentPath, program.name), cliProxyProgram(next))
  await chmod(cliProxyProgram(next), 0o755)
  return { program: cliProxyProgram(next), option: '-h', env: proxyEnvironment() }
}
