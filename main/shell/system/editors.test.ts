/*
 * Runs the search for editors against made-up surroundings, so that the outcome depends neither on
 * this machine's programs nor on its platform. Each row gives a platform, the commands that can be
 * found and the files that exist, and then the expected start of each editor found.
 */
import type { Surroundings } from './editors.ts'
import { expect, it } from 'vitest'
import { findEditors } from './editors.ts'

/**
 * An editor that is not found gets no key, so the comparison also fails when one too many turns
 * up.
 */
async function startsOf(platform: NodeJS.Platform, commands: Record<string, string>, files: string[] = []) {
  const surroundings: Surroundings = { platform, find: async command => commands[command], exists: path => files.includes(path) }
  return Object.fromEntries((await findEditors(surroundings)).map(({ id, start }) => [id, [start.command, ...start.args].join(' | ')]))
}

// In the first row `code.cmd` lies in `C:\VS\bin`, and the folder above it holds `Code.exe`, which
// is started instead. Nothing known lies beside `subl.cmd`, so the script itself is the start.
it.each<[string, Parameters<typeof startsOf>, Record<string, string>]>([
  ['beside its script on Windows', ['win32', { code: 'C:\\VS\\bin\\code.cmd', subl: 'C:\\Sublime\\subl.cmd' }, ['C:\\VS\\Code.exe']], { vscode: 'C:\\VS\\Code.exe | -r', sublime: 'C:\\Sublime\\subl.cmd' }],
  ['among the apps of macOS', ['darwin', {}, ['/Applications/Zed Preview.app']], { zed: 'open | -a | /Applications/Zed Preview.app' }],
  ['that needs a terminal', ['linux', { vim: '/usr/bin/vim', konsole: '/usr/bin/konsole' }], { vim: '/usr/bin/konsole | -e | /usr/bin/vim' }],
  ['in a terminal with options of its own', ['linux', { vim: '/usr/bin/vim', kitty: '/usr/bin/kitty' }], { vim: '/usr/bin/kitty | /usr/bin/vim' }],
  ['that needs a terminal on Windows, where a script will not do', ['win32', { nvim: 'C:\\nvim\\nvim.exe', vim: 'C:\\vim\\vim.bat' }], { neovim: 'conhost.exe | C:\\nvim\\nvim.exe' }],
  ['that nobody could see', ['linux', { vim: '/usr/bin/vim' }], {}],
])('finds an editor %s', async (_, args, starts) => {
  expect(await startsOf(...args)).toEqual(starts)
})
