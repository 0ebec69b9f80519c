/*
 * Puts a first set of personas and prompts, picked by the user's intent, into a workspace and
 * records what it added. Calls line up behind one shared promise, and a stored version lets a
 * finished fill be skipped. Readers wait for the same promise, so they don't see a half-filled
 * library.
 */
import type { OnboardingIntent } from '#registries/onboarding.ts'
import { firstLibraries } from '#registries/onboarding.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { usePersonasStore } from '#ui/personas/library/personasStore.ts'
import { installMissingPersonas, personasRegistry } from '#ui/personas/library/readyMade.ts'
import { fetchPromptsRegistry, installRegistryPrompt } from '#ui/prompts/library/defaultPrompts.ts'
import { usePromptsLibraryStore } from '#ui/prompts/library/promptsLibraryStore.ts'

/** What a first start has put into the library, by names and titles. */
export interface FirstItems { personas: string[], prompts: string[] }

/** Raised when workspaces that have been filled already are to get something new. */
const VERSION = 1
const { PRE_SEED_VERSION, SEEDED_ITEMS } = SETTINGS_KEYS.ONBOARDING

const NOTHING: FirstItems = { personas: [], prompts: [] }

/**
 * The end of the queue. It never stays rejected, since fillLibrary catches each failure before the
 * next fill is chained on.
 */
let filling = Promise.resolve()

/** Waits for what is just being added. */
export async function findFirstItems(): Promise<FirstItems> {
  await filling
  const settings = useSettingsStore()
  // Items count only with a version that is high enough; a workspace without one reads as '0' and
  // gives empty lists.
  return Number(await settings.findSetting(PRE_SEED_VERSION, '0')) >= VERSION ? settings.findSettingAsJson(SEEDED_ITEMS, NOTHING) : NOTHING
}

async function addPersonas(names: readonly string[]): Promise<string[]> {
  const store = usePersonasStore()
  await store.loadPersonas()
  // Compared by name alone, so a persona of the user's with the same name counts as present. The
  // store has to be loaded first, or everything would look missing.
  const missing = (await personasRegistry.fetch()).filter(({ name }) => names.includes(name) && !store.personas.some(known => known.name === name))
  const added: string[] = []
  for (const entry of missing)
    (await installMissingPersonas([entry])).unwrap(() => added.push(entry.name), error => logWarn('A first persona was not added', error))
  return added
}

async function addPrompts(titles: readonly string[]): Promise<string[]> {
  const library = usePromptsLibraryStore()
  await library.ensureLoaded()
  const known = new Set([...library.prompts.values()].map(({ title }) => title))
  // Only what was really installed is listed. An entry that fails is logged, and the rest still
  // follow.
  const added: string[] = []
  for (const entry of (await fetchPromptsRegistry()).filter(({ act }) => titles.includes(act) && !known.has(act)))
    (await installRegistryPrompt(entry)).unwrap(({ title }) => added.push(title), error => logWarn('A first prompt was not added', error))
  return added
}

async function fill(intent: OnboardingIntent): Promise<void> {
  const settings = useSettingsStore()
  if (Number(await settings.findSetting(PRE_SEED_VERSION, '0')) >= VERSION)
    return
  const { personas, prompts } = firstLibraries[intent]
  const items: FirstItems = { personas: await addPersonas(personas), prompts: await addPrompts(prompts) }
  // The items go first and the version last, as the version marks the fill as complete. If it
  // stops in between, the next call runs again.
  await settings.setSettingAsJson(SEEDED_ITEMS, items)
  await settings.setSetting(PRE_SEED_VERSION, String(VERSION))
}

/** Once for each workspace. What is there already stays as the user has made it. */
export function fillLibrary(intent: OnboardingIntent): Promise<void> {
  // Assigned before anything is awaited, so two calls in a row run one after the other and the
  // second sees the version of the first.
  return filling = filling.then(() => fill(intent)).catch(error => logWarn('The library was not filled', error))
}
