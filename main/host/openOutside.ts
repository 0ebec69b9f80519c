import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { pathToFileURL } from 'node:url'
import { findBrowsers } from './browserLookup.ts'
import { runCommand, startDetached } from './runCommand.ts'

type CommandLine = [command: string, ...args: string[]]

/** What cannot be opened fails soon. An opener that still runs then has become the program that shows it. */
const FAILURE_LIMIT_MS = 5000

/** How the system opens a path or an address with the program that the user chose for it. */
function openCommand(platform: string, target: string): CommandLine {
  if (platform === 'win32')
    return ['rundll32', 'url.dll,FileProtocolHandler', target]
  return ['xdg-open', target]
}

/** The application to which a program belongs. */
const bundleOf = (program = '') => /^.*?\.app(?=\/)/.exec(program)?.[0]

/**
 * macOS hands everything to the running instance of an application. That may be the one that shows our window,
 * from which an address would come back to us without end: such a browser is started anew.
 */
export function macOpenCommand(target: string, application: string | undefined, browsers: string[]): CommandLine {
  const bundle = application ?? (/^https?:/.test(target) ? bundleOf(browsers[0]) : undefined)
  return bundle && browsers.some(path => path.includes(`/${basename(bundle)}/`)) ? ['open', '-n', '-a', bundle, '--args', target] : ['open', target]
}

/** The same holds for an icon in the Dock: it leads to our window, and only a new instance has one of the user's own. */
export function openMacBrowser(program: string): void {
  const bundle = bundleOf(program)
  if (bundle)
    void startDetached('open', ['-n', '-a', bundle]).catch(() => {})
}

const APPLICATION_SCRIPT = `function run([target]) {
  ObjC.import('AppKit')
  const address = target.startsWith('/') ? $.NSURL.fileURLWithPath(target) : $.NSURL.URLWithString(target)
  return $.NSWorkspace.sharedWorkspace.URLForApplicationToOpenURL(address).path.js
}`

async function findMacApplication(target: string): Promise<string | undefined> {
  const { output } = await runCommand('osascript', ['-l', 'JavaScript', '-e', APPLICATION_SCRIPT, target])
  const path = output.trim()
  return path.startsWith('/') ? path : undefined
}

function installedBrowsers(): string[] {
  try {
    return findBrowsers()
  }
  catch {
    return []
  }
}

/** Linux has no command of its own for this: file managers answer it on the session bus. */
export function revealCommand(platform: string, path: string): CommandLine {
  if (platform === 'darwin')
    return ['open', '-R', path]
  // Explorer knows quotes only around the path.
  if (platform === 'win32')
    return ['explorer', `/select,"${path}"`]
  const address = pathToFileURL(path).href.replaceAll(',', '%2C')
  return [
    'dbus-send',
    '--session',
    '--print-reply',
    '--dest=org.freedesktop.FileManager1',
    '/org/freedesktop/FileManager1',
    'org.freedesktop.FileManager1.ShowItems',
    `array:string:${address}`,
    'string:',
  ]
}

export async function openAddress(address: string) {
  const target = URL.parse(address)
  // The system would run a program for "file:" and for schemes that others have registered.
  if (!target || !['http:', 'https:', 'mailto:'].includes(target.protocol))
    throw new Error(`This is not an address for a browser: ${address}`)
  await open(target.href)
}

/** Answers why it could not be opened, else empty text. */
export async function openPath(path: string): Promise<string> {
  if (!existsSync(path))
    return `There is no such file or folder: ${path}`
  try {
    await open(path)
    return ''
  }
  catch (error) {
    return (error as Error).message
  }
}

export async function revealPath(path: string) {
  const [command, ...args] = revealCommand(process.platform, path)
  if (process.platform === 'win32')
    return startDetached(command, args, { windowsVerbatimArguments: true })
  const { code } = await runCommand(command, args)
  if (code !== 0)
    await open(dirname(path))
}

async function open(target: string) {
  if (process.platform === 'darwin') {
    const [command, ...args] = macOpenCommand(target, await findMacApplication(target), installedBrowsers())
    return startDetached(command, args)
  }
  const [command, ...args] = openCommand(process.platform, target)
  if (process.platform !== 'linux')
    return startDetached(command, args)
  const code = await runOpener(command, args)
  if (code === undefined)
    throw new Error('The command "xdg-open" is missing: install the package xdg-utils.')
  if (code !== 0)
    throw new Error('The system has no program that opens this')
}

/** Runs the command apart from us, since Ctrl+C in our terminal would also end what it opens. No code when there is no such command. */
function runOpener(command: string, args: string[]): Promise<number | undefined> {
  return new Promise((resolve) => {
    const opener = spawn(command, args, { detached: true, stdio: 'ignore' })
    opener.unref()
    const limit = setTimeout(resolve, FAILURE_LIMIT_MS, 0)
    function finish(code: number | undefined) {
      clearTimeout(limit)
      resolve(code)
    }
    opener.once('error', () => finish(undefined))
    opener.once('exit', code => finish(code ?? 1))
  })
}
