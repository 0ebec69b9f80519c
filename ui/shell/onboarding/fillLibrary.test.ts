/*
 * Fills real stores on a test database from the registries, and checks both that the registries
 * agree with each other and that a repeated fill changes nothing of the user's.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it } from 'vitest'
import { firstLibraries } from '#registries/onboarding.ts'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { usePersonasStore } from '#ui/personas/library/personasStore.ts'
import { personasRegistry } from '#ui/personas/library/readyMade.ts'
import { usePromptsLibraryStore } from '#ui/prompts/library/promptsLibraryStore.ts'
import { fillLibrary, findFirstItems } from './fillLibrary.ts'

// Each test gets its own database and stores, so that no recorded version keeps a later fill from
// running.
beforeEach(async () => {
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
})

it.each(Object.entries(firstLibraries))('knows all that it names for "%s"', async (intent, { personas, prompts, suggested }) => {
  await fillLibrary(intent as keyof typeof firstLibraries)
  const items = await findFirstItems()
  // A name missing from its registry would be skipped without an error, and shows only as a
  // difference between these lists.
  expect([items.personas.sort(), items.prompts.sort()]).toEqual([personas.toSorted(), prompts.toSorted()])
  const names = (await personasRegistry.fetch()).map(({ name }) => name)
  expect(names).toEqual(expect.arrayContaining(Object.keys(suggested)))
})

it('fills a library once, and leaves what the user has made of it, also after all settings were reset', async () => {
  const personas = usePersonasStore()
  const prompts = usePromptsLibraryStore()
  await fillLibrary('work')
  await fillLibrary('developer')
  // The second intent adds nothing, because the first has recorded the version.
  expect([personas.personas.length, prompts.prompts.size]).toEqual([3, 4])

  const persona = personas.personas.find(({ name }) => name === 'Data Analyst')!
  await personas.updatePersona(persona.id, { description: 'Mine' })
  const prompt = [...prompts.prompts.values()].find(({ title }) => title === 'Write an Email')!
  await prompts.updatePrompt(prompt.id, { text: 'Mine' })
  await useSettingsStore().resetAllSettings()
  // After the reset the fill goes through its steps again, but finds the names and titles in
  // place. It adds nothing, so the edits survive and the recorded items are two empty lists.
  await fillLibrary('work')
  expect(personas.personas.find(({ id }) => id === persona.id)?.description).toBe('Mine')
  expect([personas.personas.length, prompts.prompts.size, prompts.prompts.get(prompt.id)?.text]).toEqual([3, 4, 'Mine'])
  expect(await findFirstItems()).toEqual({ personas: [], prompts: [] })
})
