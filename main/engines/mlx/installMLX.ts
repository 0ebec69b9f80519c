/*
 * Installs the MLX bundle and finds out which version is installed. The general installer gets one
 * archive, either chosen by the user or downloaded, and a callback that turns the unpacked files
 * into the finished folder. That callback returns a question for the program's version, and the
 * later version check asks the same question, so both run the program with the same variables.
 */
import type { LocalArchivePaths } from '#shared/engines/engineSetup.ts'
import type { ProgramQuestion } from '../install/assertRuns.ts'
import type { ReleaseAsset } from '../install/engineReleases.ts'
import type { EngineInstall } from '../install/installEngine.ts'
import { execFile } from 'node:child_process'
import { chmod, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { pathExists, renamePatiently } from '#main/shell/system/files.ts'
import { addressOf } from '#shared/addresses.ts'
import { readAssetText } from '../install/engineReleases.ts'
import { installEngine } from '../install/installEngine.ts'
import { bundleVariables } from './mlxCommand.ts'

const PROGRAM = 'vorn-mlx-studio'
const ARCHIVE = `${PROGRAM}.tgz`
const SERVER = 'The server for MLX'

export const mlxProgram = (folder: string): string => join(folder, PROGRAM)

/** The archive's digest lies beside it, as "sha256sum" writes it. */
async function findArchive(): Promise<ReleaseAsset> {
  const address = `${addressOf('mlxEngine')}/${ARCHIVE}`
  const text = await readAssetText({ name: ARCHIVE, browser_download_url: `${address}.sha256` }, SERVER)
  // Only the part before the first blank is the digest: "ab12  file.tgz" becomes "sha256:ab12".
  return { name: ARCHIVE, browser_download_url: address, digest: text && `sha256:${text.split(/\s/)[0]}` }
}

interface MLXInstall extends Omit<EngineInstall, 'archives' | 'assemble' | 'server'> { localArchivePaths?: LocalArchivePaths }

export async function installMLX({ localArchivePaths, ...install }: MLXInstall): Promise<void> {
  // A chosen archive wins, and then the digest of the published one is not even read.
  await installEngine({ ...install, server: SERVER, archives: [localArchivePaths?.primary ?? await findArchive()], assemble })
}

/** The files lie at the top of the archive, or in one folder. */
async function assemble(unpacked: string, next: string): Promise<ProgramQuestion> {
  // With a single entry "bundle" that holds the program, the content is "bundle". If the single
  // entry is the program itself, nothing lies below it, and the unpacked folder is the content. An
  // empty archive ends in the error below.
  const [only, ...others] = await readdir(unpacked)
  const isInside = only !== undefined && others.length === 0 && await pathExists(mlxProgram(join(unpacked, only)))
  const content = isInside ? join(unpacked, only) : unpacked
  if (!await pathExists(mlxProgram(content)))
    throw new Error(`'${PROGRAM}' was not found in the archive`)
  await chmod(mlxProgram(content), 0o755)
  // Unlike the program above, Python may be missing at this place without ending the installation.
  await chmod(join(content, 'python/bin/python3'), 0o755).catch(() => {})
  // The system starts nothing that it has marked as coming from outside. Only a chosen archive can bring such marks.
  await promisify(execFile)('xattr', ['-dr', 'com.apple.quarantine', content]).catch(() => {})
  // Done last, so the folder gets its new place only with its rights set and its marks removed.
  await renamePatiently(content, next)
  // Built from the new folder, as the variables hold full paths and the old place is gone after
  // the move.
  return versionQuestion(next)
}

/**
 * The bundle's variables come last and win over inherited ones of the same name.
 */
const versionQuestion = (folder: string) => ({ program: mlxProgram(folder), option: '--version', env: { ...process.env, ...bundleVariables(folder) } })

/** The program also tells the names of its parts. */
export const parseMLXVersion = (output: string): string | undefined => output.replaceAll('mlxk2', '').replace('cli.py', '').trim() || undefined

/**
 * Gives undefined when the program is missing, fails, prints nothing useful or takes longer than
 * 20 seconds, so callers need no error handling.
 */
export async function installedMLXVersion(folder: string): Promise<string | undefined> {
  try {
    const { program, option, env } = versionQuestion(folder)
    const { stdout } = await promisify(execFile)(program, [option], { timeout: 20_000, env })
    return parseMLXVersion(stdout)
  }
  catch {
    return undefined
  }
}
