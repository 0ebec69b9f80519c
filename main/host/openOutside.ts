import { existsSync } from 'node:fs'
import { dirname } from 'node:path'
import { pathToFileURL } from 'node:url'
import { runCommand, startDetached } from './runCommand.ts'

type CommandLine = [command: string, ...args: string[]]

/** How the system opens a path or an address with the program that the user chose for it. */
export function openCommand(platform: string, target: string): CommandLine {
  if (platform === 'darwin')
    return ['open', target]
  if (platform === 'win32')
    return ['rundll32', 'url.dll,FileProtocolHandler', target]
  return ['xdg-open', target]
}

/** Linux has no command of its own for this: file managers answer it on the session bus. */
export function revealCommand(platform: string, path: string): CommandLine {
  if (platform === 'darwin')
    return ['open', '-R', path]
  if (platform === 'win32')
    return ['explorer', `/select,${path}`]
  const address = pathToFileURL(path).href.replaceAll(',', '%2C')
  return ['dbus-send', '--session', '--print-reply', '--dest=org.freedesktop.FileManager1', '/org/freedesktop/FileManager1', 'org.freedesktop.FileManager1.ShowItems', `array:string:${address}`, 'string:']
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
  const { code } = await runCommand(command, args)
  // Explorer reports 1 even when it has shown the file.
  if (code !== 0 && process.platform !== 'win32')
    await open(dirname(path))
}

async function open(target: string) {
  const [command, ...args] = openCommand(process.platform, target)
  if (process.platform !== 'linux')
    return startDetached(command, args)
  const { code } = await runCommand(command, args)
  if (code === undefined)
    throw new Error('The command "xdg-open" is missing: install the package xdg-utils.')
  if (code !== 0)
    throw new Error('The system has no program that opens this')
}
