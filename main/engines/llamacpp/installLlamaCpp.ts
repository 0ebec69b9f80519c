/*
 * Gets llama.cpp's server onto this machine and reads the version of the installed one. The
 * archives are either local ones or those of a release build found for the variant;
 * `installEngine` receives them together with `assemble`, which makes the engine's folder out of
 * the unpacked files. Along the way the server's program gets its own name, and from then on it is
 * looked for under that name.
 */
import type { LocalArchivePaths } from '#shared/engines/engineSetup.ts'
import type { LlamaCppVariant } from '#shared/engines/llamaCpp.ts'
import type { ProgramQuestion } from '../install/assertRuns.ts'
import type { EngineInstall } from '../install/installEngine.ts'
import type { Machine } from './llamaCppBuilds.ts'
import { execFile } from 'node:child_process'
import { access, chmod, constants, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { pathExists, renamePatiently } from '#main/shell/system/files.ts'
import { installEngine } from '../install/installEngine.ts'
import { findBuild, parseLlamaCppVersion } from './llamaCppBuilds.ts'

const extension = process.platform === 'win32' ? '.exe' : ''
const RELEASED_PROGRAM = `llama-server${extension}`

/** Its own name, by which users find it among their processes. */
export const llamaCppProgram = (folder: string): string => join(folder, `vorn-llama-server${extension}`)

interface LlamaCppInstall extends Omit<EngineInstall, 'archives' | 'assemble'> {
  variant: LlamaCppVariant
  machine: Machine
  localArchivePaths?: LocalArchivePaths
}

/**
 * Only Linux depends on the processor: `linux arm64` is refused, while `darwin` and `win32` pass
 * with any.
 */
export const isSupported = ({ platform, arch }: Machine): boolean => platform !== 'linux' || arch === 'x64'

export async function installLlamaCpp({ variant, machine, localArchivePaths, ...install }: LlamaCppInstall): Promise<void> {
  if (!isSupported(machine))
    throw new Error('This function currently only supports Linux x64.')
  // With local archives `findBuild` is never called, so no release is looked up. The second
  // archive is dropped when it is undefined.
  const chosen = localArchivePaths && [localArchivePaths.primary, localArchivePaths.cudart].filter(path => path !== undefined)
  await installEngine({ ...install, archives: chosen ?? await findBuild(variant, machine, install.log), assemble })
}

async function assemble(unpacked: string, next: string): Promise<ProgramQuestion> {
  const folder = await findServerFolder(unpacked)
  if (!folder)
    throw new Error(`${RELEASED_PROGRAM} was not found in the archive`)
  // When the server lies in `unpacked` itself, this moves that whole folder, so the loop below
  // finds nothing left to move.
  await renamePatiently(folder, next)
  // Some archives for Windows keep libraries beside the server's folder.
  for (const name of ['lib', 'dll']) {
    if (await pathExists(join(unpacked, name)) && !await pathExists(join(next, name)))
      await renamePatiently(join(unpacked, name), join(next, name))
  }
  const program = llamaCppProgram(next)
  // The search also accepts a folder where the program already has its own name; then there is
  // nothing to rename.
  if (await pathExists(join(next, RELEASED_PROGRAM)))
    await renamePatiently(join(next, RELEASED_PROGRAM), program)
  await chmod(program, 0o755)
  await access(program, constants.X_OK)
  return { program, option: '--version' }
}

async function findServerFolder(unpacked: string): Promise<string | undefined> {
  const inner = (await readdir(unpacked, { withFileTypes: true })).filter(entry => entry.isDirectory()).map(({ name }) => join(unpacked, name))
  // Looks one level deep at most, in each folder first in `bin`, then `build/bin`, then the folder
  // itself. `unpacked` comes before its inner folders.
  for (const folder of [unpacked, ...inner].flatMap(folder => [join(folder, 'bin'), join(folder, 'build', 'bin'), folder])) {
    if (await pathExists(join(folder, RELEASED_PROGRAM)) || await pathExists(llamaCppProgram(folder)))
      return folder
  }
}

export async function installedLlamaCppVersion(folder: string): Promise<string | undefined> {
  try {
    const { stdout, stderr } = await promisify(execFile)(llamaCppProgram(folder), ['--version'], { windowsHide: true, timeout: 20_000 })
    // Both streams are searched, so it does not matter where the server prints: `version: 4567
    // (abc)` gives `b4567`. A missing program, a failed start or 20 seconds without an end give
    // undefined.
    return parseLlamaCppVersion(stdout + stderr)
  }
  catch {
    return undefined
  }
}
