/*
 * Checks the translation of errors from the desktop process: that the English catalogue matches
 * the wording in the sources, and that known messages are translated while others pass unchanged.
 */
import { globSync, readFileSync } from 'node:fs'
import { afterEach, expect, it } from 'vitest'
import texts from '#locales/en-US/desktopErrors.json'
import { reasonOr, translateDesktopError } from './desktopErrors.ts'
import { i18n } from './i18n.ts'
import { BASE_LOCALE } from './localeCodes.ts'

// The locale is shared by the whole module, so a test that switches it must not leave it switched.
afterEach(() => void (i18n.global.locale.value = BASE_LOCALE))

it('knows what the desktop process says, to the letter', () => {
  const root = new URL('../../../', import.meta.url)
  const said = globSync('{main,bridge,shared}/**/*.ts', { cwd: root }).map(file => readFileSync(new URL(file, root), 'utf8')).join()
  // Lists the catalogue texts found nowhere in the sources; one reworded on either side alone
  // turns up here.
  expect(Object.values(texts).filter(text => !said.includes(text))).toEqual([])
})

it('leaves as it is what it does not know or others have said, and sizes out', () => {
  i18n.global.setLocaleMessage('de-DE' as typeof BASE_LOCALE, { labelled: '{label}: {value}', desktopErrors: { noRoom: 'Kein Platz', fullDisk: 'Die Platte ist voll', toolServerRefuses: 'Prüfe den Schlüssel' } } as never)
  i18n.global.locale.value = 'de-DE' as typeof BASE_LOCALE
  const said = ['There is not enough free space: 1,200 MB are needed', 'The server refuses access. Check its key: Key 7: expired', 'Something else: new', 'SQLITE_FULL: database or disk is full', 'ENOSPC: no space left on device, write', 'ENOSPC: System limit for number of file watchers reached']
  // The needed megabytes are dropped, but the server's detail is kept with its own colon. The last
  // ENOSPC is about file watchers, not a full disk, and stays as it is.
  expect(said.map(translateDesktopError)).toEqual(['Kein Platz', 'Prüfe den Schlüssel: Key 7: expired', 'Something else: new', 'Die Platte ist voll', 'Die Platte ist voll', 'ENOSPC: System limit for number of file watchers reached'])
  expect(['The disk is full', 'Invalid JSON'].map(message => reasonOr(new Error(message), 'Check the file'))).toEqual(['Die Platte ist voll', 'Check the file'])
})
