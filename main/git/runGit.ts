import { execFile, spawn } from 'node:child_process'
import { promisify } from 'node:util'
import { commandOnSearchPath, findCommand } from '#main/shell/system/commandOnSearchPath.ts'
import { pathExists } from '#main/shell/system/files.ts'
import { interruptCommand } from '#main/shell/system/processGuard.ts'
import { gitEnvironment } from './gitEnvironment.ts'

const isWindows = process.platform === 'win32'
/** How long output is still read after git has ended. */
const LAST_WORDS_MS = 1000

/** Names of files from the input, since there may be more than a command line can hold. */
export const FILES_FROM_INPUT = ['--pathspec-from-file=-', '--pathspec-file-nul', '--']

interface GitResult {
  stdout: string
  stderr: string
  exitCode: number
  /** The command as typed in a terminal, for messages only. */
  command: string
}

interface GitOptions {
  input?: string
  /** Exit codes besides 0 that are answers and no failures. */
  accepts?: readonly number[] | 'any'
  /** What failed, for the details. */
  context?: string
  /** "latin1" keeps the bytes of files whose encoding nobody knows. */
  encoding?: 'utf8' | 'latin1'
  signal?: AbortSignal
}

export class GitError extends Error {
  readonly details: string
  constructor(message: string, details: string) {
    super(message)
    this.details = details
  }
}

function formatGitCommand(args: readonly string[]): string {
  return ['git', ...args.map(arg => /^[\w./:=,-]+$/.test(arg) ? arg : `'${arg.replaceAll('\'', String.raw`'\''`)}'`)].join(' ')
}

export function createGitError(context: string, { stdout, stderr, exitCode, command }: GitResult): GitError {
  const [errors, output] = [stderr.trim(), stdout.trim()]
  const details = [`Context: ${context}`, `Command: ${command}`, `Exit code: ${exitCode}`, errors && `STDERR:\n${errors}`, output && `STDOUT:\n${output}`]
  return new GitError(errors || output || `${context} (exit ${exitCode})`, details.filter(Boolean).join('\n\n'))
}

let isInstalled = false

/** Without its developer tools macOS has only a stand-in for git, which asks the user at each call to install them. */
export async function refuseStandIn(env: NodeJS.ProcessEnv, platform = process.platform): Promise<void> {
  if (platform !== 'darwin' || isInstalled)
    return
  isInstalled = await findCommand('git', env) !== '/usr/bin/git' || await promisify(execFile)('xcode-select', ['-p'], { env }).then(() => true, () => false)
  if (!isInstalled)
    throw new GitError('Git is not installed. Type "xcode-select --install" in a terminal to install it.', 'The developer tools are missing')
}

/** Runs git in a folder. What follows `--` are names of files, never patterns. */
export async function runGit(
  cwd: string,
  args: readonly string[],
  { input, accepts = [], context = 'git command failed', encoding = 'utf8', signal }: GitOptions = {},
): Promise<GitResult> {
  signal?.throwIfAborted()
  const command = formatGitCommand(args)
  const env = await gitEnvironment()
  await refuseStandIn(env)
  // On a drive that does not answer, starting a program would block the work on all other repositories.
  if (!await pathExists(cwd))
    throw new Error(`The folder ${cwd} does not exist`)
  const output: Buffer[] = []
  const errors: Buffer[] = []
  const [exitCode, endedBy] = await new Promise<[number | null, NodeJS.Signals | null]>((resolve, reject) => {
    // Detached, git has no terminal, so nothing that it starts can wait for a password there.
    const child = spawn(commandOnSearchPath('git', env, { extensions: ['.com', '.exe'] }), [...args.includes('--') ? ['--literal-pathspecs'] : [], ...args], {
      cwd,
      env,
      detached: !isWindows,
      windowsHide: true,
    })
    // Also ends what git has started.
    const interrupt = () => void interruptCommand(child)
    signal?.addEventListener('abort', interrupt)
    if (signal?.aborted)
      interrupt()
    child.stdout.on('data', (bytes: Buffer) => output.push(bytes))
    child.stderr.on('data', (bytes: Buffer) => errors.push(bytes))
    child.on('error', error => reject(new GitError(`Failed to run git command: ${command}`, String(error))))
    function finish(...end: [number | null, NodeJS.Signals | null]): void {
      signal?.removeEventListener('abort', interrupt)
      for (const pipe of [child.stdout, child.stderr])
        pipe.removeAllListeners('data').resume()
      resolve(end)
    }
    child.on('close', finish)
    // A program that a hook has left running keeps the output open, and "close" never comes.
    child.on('exit', (...end) => setTimeout(finish, LAST_WORDS_MS, ...end).unref())
    // Git may end without reading all; its exit code says why.
    child.stdin.on('error', () => {})
    child.stdin.end(input, encoding)
  })
  const stderr = Buffer.concat(errors).toString()
  const result = { stdout: Buffer.concat(output).toString(encoding), stderr, exitCode: exitCode ?? -1, command }
  if (exitCode === null)
    throw createGitError(context, { ...result, stderr: `${stderr}\ngit was ended by ${endedBy}` })
  if (result.exitCode !== 0 && accepts !== 'any' && !accepts.includes(result.exitCode))
    throw createGitError(context, result)
  return result
}

/** The one line that git answers; nothing when it refuses. Names may begin and end with blanks. */
export async function askGit(cwd: string, args: readonly string[]): Promise<string | null> {
  const { stdout, exitCode } = await runGit(cwd, args, { accepts: 'any' })
  return exitCode === 0 ? stdout.replace(/\r?\n$/, '') || null : null
}
