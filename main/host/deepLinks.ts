import { mkdir, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { runCommand } from './runCommand.ts'

/** Where desktops look for the user's own programs. */
export const applicationsFolder = (): string => join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications')

/** The page for signing in waits for the registration. */
const PATIENCE_MS = 5000

/** Makes the program the system's handler of `scheme:` addresses, which then arrive as its last argument. */
export async function registerScheme(scheme: string, name: string, command: string[]): Promise<boolean> {
  if (process.platform === 'linux') {
    const folder = applicationsFolder()
    const fileName = `zidezarezi-${scheme}.desktop`
    await mkdir(folder, { recursive: true })
    await writeFile(join(folder, fileName), desktopEntry(scheme, name, command))
    return (await runCommand('xdg-mime', ['default', fileName, `x-scheme-handler/${scheme}`], {}, PATIENCE_MS)).code === 0
  }
  if (process.platform === 'win32') {
    for (const args of registryEntries(scheme, name, command)) {
      if ((await runCommand('reg', args, {}, PATIENCE_MS)).code !== 0)
        return false
    }
    return true
  }
  // macOS opens addresses of a scheme only with application bundles.
  return false
}

export function desktopEntry(scheme: string, name: string, command: string[]): string {
  return [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name.replace(/\s+/g, ' ')}`,
    `Exec=${command.map(quoteForDesktopEntry).join(' ')} %u`,
    'NoDisplay=true',
    'Terminal=false',
    `MimeType=x-scheme-handler/${scheme};`,
    '',
  ].join('\n')
}

/** The file's own escapes come on top of those inside the quotes. */
export function quoteForDesktopEntry(argument: string): string {
  const quoted = argument.replace(/["`$\\]/g, '\\$&').replaceAll('\\', '\\\\').replaceAll('%', '%%')
  return `"${quoted}"`
}

export function registryEntries(scheme: string, name: string, command: string[]): string[][] {
  const key = `HKCU\\Software\\Classes\\${scheme}`
  const line = [...command, '%1'].map(argument => `"${argument}"`).join(' ')
  return [
    ['add', key, '/ve', '/d', `URL:${name}`, '/f'],
    ['add', key, '/v', 'URL Protocol', '/d', '', '/f'],
    ['add', `${key}\\shell\\open\\command`, '/ve', '/d', line, '/f'],
  ]
}

/** Separates the opened addresses from a launch's other arguments. */
export function splitDeepLinks(args: string[], schemes: Iterable<string>): { addresses: string[], others: string[] } {
  const prefixes = [...schemes].map(scheme => `${scheme}:`)
  const isAddress = (arg: string) => prefixes.some(prefix => arg.toLowerCase().startsWith(prefix))
  return { addresses: args.filter(isAddress), others: args.filter(arg => !isAddress(arg)) }
}
