import { globSync, readFileSync } from 'node:fs'
import { afterEach, expect, it } from 'vitest'
import texts from '#locales/en-US/desktopErrors.json'
import { translateDesktopError } from './desktopErrors.ts'
import { i18n } from './i18n.ts'
import { BASE_LOCALE } from './localeCodes.ts'

afterEach(() => void (i18n.global.locale.value = BASE_LOCALE))

it('knows what the desktop process says, to the letter', () => {
  const root = new URL('../../../', import.meta.url)
  const said = globSync('{main,bridge}/**/*.ts', { cwd: root }).map(file => readFileSync(new URL(file, root), 'utf8')).join()
  expect(Object.values(texts).filter(text => !said.includes(text))).toEqual([])
})

it('leaves as it is what it does not know, and sizes out', () => {
  i18n.global.setLocaleMessage('de-DE' as typeof BASE_LOCALE, { desktopErrors: { noRoom: 'Kein Platz' } } as never)
  i18n.global.locale.value = 'de-DE' as typeof BASE_LOCALE
  expect(['There is not enough free space: 1,200 MB are needed', 'Something else'].map(translateDesktopError)).toEqual(['Kein Platz', 'Something else'])
})
