import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { firstAddress } from './browserFlags.ts'
import { applicationsFolder, quoteForDesktopEntry } from './deepLinks.ts'
import { commandIn } from './relaunch.ts'

/** Under Wayland browsers ignore the name that we give the window, and make one of its first address. */
export function nameUnderWayland(name: string, browser: string): string {
  const [, brand = 'chrome'] = /(msedge|brave)/.exec(browser.replace('microsoft-edge', 'msedge')) ?? []
  return `${brand}-_${firstAddress(name).slice('data:'.length).replaceAll('/', '_')}-Default`
}

/** Tells the desktop which name and icon such a window has. */
export async function writeWindowEntry({ name, icon, browser }: { name: string, icon: string, browser: string }): Promise<void> {
  const folder = applicationsFolder()
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, `zidezarezi-window-${name.replace(/\W+/g, '-')}.desktop`), [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${name}`,
    `Icon=${icon}`,
    `Exec=${commandIn().map(quoteForDesktopEntry).join(' ')}`,
    `StartupWMClass=${nameUnderWayland(name, browser)}`,
    'NoDisplay=true',
    '',
  ].join('\n'))
}
