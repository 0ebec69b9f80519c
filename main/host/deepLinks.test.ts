import { expect, it } from 'vitest'
import { desktopEntry, registryEntries } from './deepLinks.ts'

it('names the program safely in the system\'s tables, whatever its folder is called', () => {
  const command = ['/opt/a b/node', '/home/$me/100%"\\x/index.ts']
  expect(desktopEntry('vorn', 'Test', command)).toContain(String.raw`Exec="/opt/a b/node" "/home/\\$me/100%%\\"\\\\x/index.ts" %u`)
  expect(registryEntries('vorn', 'Test', ['C:\\Program Files\\node.exe', 'C:\\app\\index.ts']).at(-1)).toContain('"C:\\Program Files\\node.exe" "C:\\app\\index.ts" "%1"')
})
