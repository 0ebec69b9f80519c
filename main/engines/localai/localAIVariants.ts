/*
 * Decides which build of the engine suits a machine. A given wish skips detection; without one,
 * Linux on x64 is examined through its kernel release and command-line tools. Either way the
 * result passes through `resolveVariant`, where the platform and architecture have the last word.
 */
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { LocalAIServiceVariant } from '#shared/engines/localAI.ts'
import { askCommand } from '#main/shell/system/askCommand.ts'

/** `platform` and `arch` as Node names them, `release` as the kernel calls itself. */
export interface Machine { platform: string, arch: string, release: string }

export type CommandRunner = typeof askCommand

interface DetectionOptions {
  machine: Machine
  runCommand?: CommandRunner
  log: Pick<DesktopLogger, 'info' | 'warn'>
}

/**
 * Applies to one command. Up to five run in a row, so detection can take about 100 seconds at
 * worst.
 */
const PATIENCE_MS = 20_000

const VENDORS = { nvidia: { id: '10de', name: /nvidia/i }, amd: { id: '1002', name: /amd/i } }

/** The wish as far as this machine can fulfil it; macOS knows no variants. */
function resolveVariant({ platform, arch }: Omit<Machine, 'release'>, wish: LocalAIServiceVariant = 'cuda'): LocalAIServiceVariant | undefined {
  if (platform === 'darwin')
    return undefined
  if (arch === 'arm64')
    return 'arm64'
  // Without a wish this is `cuda`, the default that Windows on x64 gets, since nothing is detected
  // there.
  if (arch === 'x64')
    return wish
  throw new Error(`Unsupported Local AI service architecture: ${arch}`)
}

/** Without a wish, Linux is asked for its graphics card. */
export async function chooseVariant(wish: LocalAIServiceVariant | undefined, options: DetectionOptions): Promise<LocalAIServiceVariant | undefined> {
  const { platform, arch } = options.machine
  return resolveVariant(options.machine, wish ?? (platform === 'linux' && arch === 'x64' ? await detectVariant(options) : undefined))
}

async function detectVariant({ machine: { release }, runCommand = askCommand, log }: DetectionOptions): Promise<LocalAIServiceVariant> {
  /** Nothing where there is no such command, or it fails. */
  const outputOf = (command: string, args: string[] = []) => runCommand(command, args, { timeout: PATIENCE_MS }).then(({ stdout }) => stdout, () => undefined)

  // `lshw` is asked only if `lspci` does not name the vendor. Its line is matched by id in either
  // case, such as `vendor: … [10DE]`.
  async function hasCard(vendor: keyof typeof VENDORS): Promise<boolean> {
    const { id, name } = VENDORS[vendor]
    return name.test(await outputOf('lspci', ['-d', `${id}:`]) ?? '')
      || new RegExp(`vendor:.*\\[${id}\\]`, 'i').test(await outputOf('lshw', ['-c', 'display', '-numeric', '-disable', 'network']) ?? '')
  }

  // Must come before the broader test for `microsoft`, which a WSL2 kernel would match too.
  if (/microsoft.*wsl2/i.test(release)) {
    const hasCuda = /CUDA Version:\s*\d+\.\d+/i.test(await outputOf('nvidia-smi') ?? '')
    log.info(hasCuda ? 'Detected WSL2 NVIDIA CUDA support for Local AI Service.' : 'WSL2 detected without NVIDIA CUDA support; using Local AI CPU archive.')
    return hasCuda ? 'cuda' : 'cpu'
  }
  if (/microsoft/i.test(release)) {
    log.warn('WSL1 detected; falling back to Local AI CPU archive.')
    return 'cpu'
  }
  // `nvidia-smi` only has to succeed, even with empty output. If it fails, AMD is tried first, so
  // a machine with both cards gets `rocm`.
  const found = await outputOf('nvidia-smi') !== undefined ? 'cuda' : await hasCard('amd') ? 'rocm' : await hasCard('nvidia') ? 'cuda' : 'cpu'
  log.info(`Local AI takes its build for "${found}", by the graphics card`)
  return found
}
