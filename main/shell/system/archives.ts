import type { Writable } from 'node:stream'
import type { DesktopLogger } from '../log/desktopLogger.ts'
import { spawn } from 'node:child_process'
import { createReadStream } from 'node:fs'
import { mkdir, open } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { createZstdDecompress } from 'node:zlib'
import { whenFull } from './files.ts'
import { readZip } from './zipFiles.ts'

/** The first bytes of what zstd has packed. */
const ZSTD_MARK = Buffer.from([0x28, 0xB5, 0x2F, 0xFD])

type Log = Pick<DesktopLogger, 'info' | 'warn' | 'error'>

interface Outcome { status: number | null, errorText: string }

/** Starts a program with its arguments as they are, without a shell in between. */
function run(program: string, args: string[], takeInput?: (input: Writable) => void): Promise<Outcome> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { windowsHide: true })
    takeInput?.(child.stdin)
    let output = ''
    let errors = ''
    child.stdout.on('data', text => output += text)
    child.stderr.on('data', text => errors += text)
    child.on('error', reject)
    child.on('close', status => resolve({ status, errorText: errors.trim() || output.trim() }))
  })
}

const failure = ({ status, errorText }: Outcome) => new Error(errorText || `exit code ${status}`)

/** Windows has no `unzip` that every user may run. */
export async function unzip(archive: string, destination: string, log: Log, platform = process.platform): Promise<void> {
  log.info(`Extracting ${archive} to ${destination}...`)
  try {
    await mkdir(destination, { recursive: true })
    if (platform === 'win32')
      await readZip(archive, destination, { isWanted: () => true })
    else
      await unzipWithProgram(archive, destination, log)
    log.info('Extraction complete.')
  }
  catch (error) {
    log.error(`Error extracting zip file ${archive}:`, error)
    const advice = platform === 'win32' ? (error as Error).message : 'Ensure \'unzip\' command is installed and the file is a valid archive.'
    throw whenFull(error) ?? new Error(`Failed to extract ${archive}. ${advice}`, { cause: error })
  }
}

/** Keeps links, and which files are programs. */
async function unzipWithProgram(archive: string, destination: string, log: Log): Promise<void> {
  const outcome = await run('unzip', ['-o', archive, '-d', destination])
  // Status 1: everything is there, with a remark.
  if (outcome.status === 1)
    log.warn(`unzip finished with warnings: ${outcome.errorText}`)
  else if (outcome.status !== 0)
    throw failure(outcome)
}

/** On Windows the search path may lead to a `tar` that takes "C:\…" for another computer. */
const tarProgram = () => process.platform === 'win32' ? join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'tar.exe') : 'tar'

/** A tar archive, compressed in any way that the system's program knows, or with zstd, for which it may lack the means. */
export async function untar(archive: string, destination: string, log: Log): Promise<void> {
  log.info(`Extracting ${archive} to ${destination} using 'tar'...`)
  try {
    await mkdir(destination, { recursive: true })
    const outcome = await isZstd(archive) ? await untarZstd(archive, destination) : await run(tarProgram(), ['-xf', archive, '-C', destination])
    if (outcome.status !== 0)
      throw failure(outcome)
    log.info('Extraction complete.')
  }
  catch (error) {
    log.error(`Error extracting tar file ${archive}:`, error)
    throw whenFull(error)
      ?? new Error(
        `Failed to extract ${archive}. Ensure 'tar' command is available and the file is a valid ${/\.tar\.\w+$/.exec(archive)?.[0] ?? '.tar.gz'} archive.`,
      )
  }
}

async function isZstd(path: string): Promise<boolean> {
  await using file = await open(path)
  const { buffer } = await file.read(Buffer.alloc(ZSTD_MARK.length), 0, ZSTD_MARK.length, 0)
  return buffer.equals(ZSTD_MARK)
}

async function untarZstd(archive: string, destination: string): Promise<Outcome> {
  let damage: Error | undefined
  const outcome = await run(tarProgram(), ['-xf', '-', '-C', destination], (input) => {
    pipeline(createReadStream(archive), createZstdDecompress(), input).catch((error: NodeJS.ErrnoException) => {
      // These errors only say that `tar` has ended: it had the last file, or reports itself what is wrong.
      if (!['EPIPE', 'ERR_STREAM_PREMATURE_CLOSE'].includes(error.code ?? ''))
        damage = error
    })
  })
  if (damage)
    throw damage
  return outcome
}
