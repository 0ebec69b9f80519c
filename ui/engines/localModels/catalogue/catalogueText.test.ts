// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { loadAllTexts } from '#ui/core/i18n/i18n.ts'
import { useLocalePacks } from '#ui/core/i18n/useLocalePacks.ts'
import { catalogueText } from './catalogueText.ts'

it('says in the program\'s language what the program brought, and the rest as it came', async () => {
  await useLocalePacks().switchToLocale('de-DE')
  // A switch of the language asks for all texts, and the test must not end while they load.
  await loadAllTexts()
  expect(['Made for coding agents.', 'Newer than this program.'].map(catalogueText)).toEqual(['Für Coding-Agenten gemacht.', 'Newer than this program.'])
})
