/*
 * Checks the quoting of commands for desktop entries and the registry, and the window name under
 * Wayland.
 */
import { expect, it } from 'vitest'
import { desktopEntry, registryEntries } from './deepLinks.ts'
import { nameUnderWayland } from './windowEntry.ts'

it('names the program safely in the system\'s tables, whatever its folder is called', () => {
  const command = ['/opt/a b/node', '/home/$me/100%"\\x/index.ts']
  // The `$` gets a backslash for the quotes, which the file's own escaping doubles. The percent
  // sign is doubled too, unlike the real placeholder `%u`.
  expect(desktopEntry('vorn', 'Test', command)).toContain(String.raw`Exec="/opt/a b/node" "/home/\\$me/100%%\\"\\\\x/index.ts" %u`)
  expect(registryEntries('vorn', 'Test', ['C:\\Program Files\\node.exe', 'C:\\app\\index.ts']).at(-1)).toContain('"C:\\Program Files\\node.exe" "C:\\app\\index.ts" "%1"')
})

it('knows the name that a browser gives the window under Wayland', () => {
  expect(nameUnderWayland('ZideZarezi', '/usr/bin/chromium')).toBe('chrome-_text_html,%3Ctitle%3EZideZarezi%3C%2Ftitle%3E-Default')
})
