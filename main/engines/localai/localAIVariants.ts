import type { LocalAIServiceVariant } from '#shared/engines/localAI.ts'
import type { DesktopLogger } from '../../shell/log/desktopLogger.ts'
import { exec } from 'node:child_process'
import { promisify } from 'node:util'

/** `platform` and `arch` as Node names them, `release` as the kernel calls itself. */
export interface Machine { platform: string, arch: string, release: string }

/** Runs a line in the system's shell; fails when the command does. */
export type CommandRunner = (command: string) => Promise<{ stdout: string, stderr: string }>

interface DetectionOptions {
  machine: Machine
  runCommand?: CommandRunner
  log: Pick<DesktopLogger, 'info' | 'warn'>
}

const runInShell: CommandRunner = command => promisify(exec)(command, { timeout: 20_000, windowsHide: true })

const VENDORS = { nvidia: { id: '10de', name: /nvidia/i }, amd: { id: '1002', name: /amd/i } }

/** The wish as far as this machine can fulfil it; macOS knows no variants. */
function resolveVariant({ platform, arch }: Omit<Machine, 'release'>, wish: LocalAIServiceVariant = 'cuda'): LocalAIServiceVariant | undefined {
  if (platform === 'darwin')
    return undefined
  if (arch === 'arm64')
    return 'arm64'
  if (arch === 'x64')
    return wish
  throw new Error(`Unsupported Local AI service architecture: ${arch}`)
}

/** Without a wish, Linux is asked for its graphics card. */
export async function chooseVariant(wish: LocalAIServiceVariant | undefined, options: DetectionOptions): Promise<LocalAIServiceVariant | undefined> {
  const { platform, arch } = options.machine
  return resolveVariant(options.machine, wish ?? (platform === 'linux' && arch === 'x64' ? await detectVariant(options) : undefined))
}

async function detectVariant({ machine: { release }, runCommand = runInShell, log }: DetectionOptions): Promise<LocalAIServiceVariant> {
  const outputOf = (command: string) => runCommand(command).then(({ stdout, stderr }) => `${stdout}\n${stderr}`, () => undefined)

  async function hasCard(vendor: keyof typeof VENDORS): Promise<boolean> {
    const { id, name } = VENDORS[vendor]
    const isThere = async (command: string) => await outputOf(`command -v ${command}`) !== undefined
    return (await isThere('lspci') && name.test(await outputOf(`lspci -d '${id}:'`) ?? ''))
      || (await isThere('lshw') && new RegExp(`vendor:.*\\[${id}\\]`, 'i').test(await outputOf('lshw -c display -numeric -disable network') ?? ''))
  }

  if (/microsoft.*wsl2/i.test(release)) {
    const hasCuda = /CUDA Version:\s*\d+\.\d+/i.test(await outputOf('nvidia-smi') ?? '')
    log.info(hasCuda ? 'Detected WSL2 NVIDIA CUDA support for Local AI Service.' : 'WSL2 detected without NVIDIA CUDA support; using Local AI CPU archive.')
    return hasCuda ? 'cuda' : 'cpu'
  }
  if (/microsoft/i.test(release)) {
    log.warn('WSL1 detected; falling back to Local AI CPU archive.')
    return 'cpu'
  }
  const found = await outputOf('nvidia-smi') !== undefined ? 'cuda' : await hasCard('amd') ? 'rocm' : await hasCard('nvidia') ? 'cuda' : 'cpu'
  log.info(`Local AI takes its build for "${found}", by the graphics card`)
  return found
}
