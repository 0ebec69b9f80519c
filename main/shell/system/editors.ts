import type { DetectedEditor } from '#shared/channels/editors.ts'
import type { DesktopLogger } from '../log/desktopLogger.ts'
import { existsSync } from 'node:fs'
import { win32 } from 'node:path'
import spawn from 'cross-spawn'
import { findCommand } from './commandOnSearchPath.ts'
import { pathExists } from './files.ts'
import { normalizeNativeFilePath, stripPotentialFileLocationSuffix } from './nativePaths.ts'
import { userEnvironment } from './userEnvironment.ts'

interface Editor extends DetectedEditor {
  command: string
  macApps?: string[]
  /** On Windows the command may be a script; the editor itself lies beside it. */
  windowsPrograms?: string[]
  windowsArgs?: string[]
  /** Has no window of its own. */
  needsTerminal?: boolean
}

const KNOWN_EDITORS: Editor[] = [
  {
    id: 'vscode',
    name: 'VS Code',
    command: 'code',
    icon: 'tabler:brand-vscode',
    macApps: ['Visual Studio Code', 'Visual Studio Code - Insiders'],
    windowsPrograms: ['Code.exe', 'Code - Insiders.exe'],
    windowsArgs: ['-r'],
  },
  { id: 'cursor', name: 'Cursor', command: 'cursor', icon: 'tabler:cursor-text', macApps: ['Cursor'], windowsPrograms: ['Cursor.exe'], windowsArgs: ['-r'] },
  { id: 'zed', name: 'Zed', command: 'zed', icon: 'IconZed', macApps: ['Zed', 'Zed Preview'], windowsPrograms: ['Zed.exe', 'Zed Preview.exe'] },
  { id: 'sublime', name: 'Sublime Text', command: 'subl', icon: 'tabler:app-window', macApps: ['Sublime Text'], windowsPrograms: ['sublime_text.exe'] },
  {
    id: 'webstorm',
    name: 'WebStorm',
    command: 'webstorm',
    icon: 'tabler:brand-javascript',
    macApps: ['WebStorm'],
    windowsPrograms: ['webstorm64.exe', 'webstorm.exe'],
  },
  { id: 'neovim', name: 'Neovim', command: 'nvim', icon: 'tabler:code', needsTerminal: true },
  { id: 'vim', name: 'Vim', command: 'vim', icon: 'tabler:terminal', needsTerminal: true },
  { id: 'emacs', name: 'Emacs', command: 'emacs', icon: 'tabler:code', macApps: ['Emacs'], windowsPrograms: ['runemacs.exe', 'emacs.exe'] },
]

/** The terminals, each with what has to stand before the command that it runs. */
const TERMINALS: Record<string, string[]> = {
  'x-terminal-emulator': ['-e'],
  'konsole': ['-e'],
  'gnome-terminal': ['--'],
  'kgx': ['--'],
  'ptyxis': ['--'],
  'xfce4-terminal': ['-x'],
  'kitty': [],
  'foot': [],
  'alacritty': ['-e'],
  'xterm': ['-e'],
}

/** Lets the terminal of macOS run an editor with a file, which follow as arguments. Words of the language, such as "file", cannot be names there. */
const MAC_TERMINAL = [
  'on run {theEditor, theFile}',
  'set theCommand to quoted form of theEditor & " " & quoted form of theFile',
  'tell application "Terminal" to do script theCommand',
  'tell application "Terminal" to activate',
  'end run',
].flatMap(line => ['-e', line])

export interface Surroundings {
  platform: NodeJS.Platform
  /** The path of a command that the user's terminal would find. */
  find: (command: string) => Promise<string | undefined>
  exists: (path: string) => boolean
}

interface EditorStart { command: string, args: string[] }

/** The start of a program without a window of its own. */
async function startInTerminal(launcher: string, { platform, find }: Surroundings): Promise<EditorStart | undefined> {
  if (platform === 'darwin')
    return { command: 'osascript', args: [...MAC_TERMINAL, launcher] }
  // Only programs: a script would take "&" in a file's name for a command.
  if (platform === 'win32')
    return /\.exe$/i.test(launcher) ? { command: 'conhost.exe', args: [launcher] } : undefined
  const found = await Promise.all(Object.entries(TERMINALS).map(async ([name, args]) => ({ command: await find(name), args })))
  const terminal = found.find(({ command }) => command !== undefined)
  return terminal && { command: terminal.command!, args: [...terminal.args, launcher] }
}

/** How an editor starts; nothing when it is not installed, or could not be seen. */
async function startOf(
  { command, macApps = [], windowsPrograms = [], windowsArgs = [], needsTerminal }: Editor,
  surroundings: Surroundings,
): Promise<EditorStart | undefined> {
  const { platform, find, exists } = surroundings
  const launcher = await find(command)
  if (launcher && needsTerminal)
    return startInTerminal(launcher, surroundings)
  if (launcher && platform === 'win32') {
    const folder = win32.dirname(launcher)
    const programs = [win32.dirname(folder), folder].flatMap(place => windowsPrograms.map(name => win32.join(place, name)))
    return { command: (/\.(?:exe|com)$/i.test(launcher) ? undefined : programs.find(exists)) ?? launcher, args: windowsArgs }
  }
  if (launcher)
    return { command: launcher, args: [] }
  const app = platform === 'darwin' ? macApps.map(name => `/Applications/${name}.app`).find(exists) : undefined
  return app ? { command: 'open', args: ['-a', app] } : undefined
}

/** The start of each editor that is installed here. */
export async function findEditors(surroundings: Surroundings): Promise<(DetectedEditor & { start: EditorStart })[]> {
  const starts = await Promise.all(KNOWN_EDITORS.map(editor => startOf(editor, surroundings)))
  return KNOWN_EDITORS.flatMap(({ id, name, icon }, index) => starts[index] ? [{ id, name, icon, start: starts[index] }] : [])
}

function surroundingsOf(env: NodeJS.ProcessEnv): Surroundings {
  return {
    platform: process.platform,
    exists: existsSync,
    find: command => findCommand(command, env),
  }
}

export async function detectAvailableEditors(log: DesktopLogger): Promise<DetectedEditor[]> {
  const editors = await findEditors(surroundingsOf(await userEnvironment(log)))
  return editors.map(({ id, name, icon }) => ({ id, name, icon }))
}

export async function openInEditor({ editorId, filePath }: { editorId: string, filePath: string }, log: DesktopLogger): Promise<{ success: boolean }> {
  const env = await userEnvironment(log)
  const editor = (await findEditors(surroundingsOf(env))).find(({ id }) => id === editorId)
  if (!editor) {
    log.warn(`[editor] There is no editor "${editorId}" here`)
    return { success: false }
  }
  const { command, args } = editor.start
  const named = normalizeNativeFilePath(filePath)
  const withoutLine = normalizeNativeFilePath(stripPotentialFileLocationSuffix(filePath))
  const path = await pathExists(named) ? named : withoutLine
  // An editor would show an empty new file.
  if (!await pathExists(path))
    return { success: false }
  // The editor may outlive the program.
  const child = spawn(command, [...args, path], { env, detached: true, stdio: 'ignore', windowsHide: /\.(?:cmd|bat)$/i.test(command) })
  return new Promise((resolve) => {
    child.once('spawn', () => {
      child.unref()
      resolve({ success: true })
    })
    child.once('error', (error) => {
      log.warn(`[editor] Failed to launch ${command}: ${error.message}`)
      resolve({ success: false })
    })
  })
}
