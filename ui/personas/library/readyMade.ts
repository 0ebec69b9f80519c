/*
 * Offers ready-made personas and crews and installs them for the user. Each registry pairs a
 * schema with a bundled list that is imported on demand. Installing a crew checks that its
 * personas are on offer, installs those the user lacks and then creates the crew with their ids,
 * so the personas have to come first.
 */
import type { RegistryCrew } from '#registries/crews.ts'
import type { RegistryPersona } from '#registries/personas.ts'
import type { Result as Outcome } from '#ui/core/result.ts'
import type { CrewRow } from '#ui/data/schema/schema.ts'
import { z } from 'zod'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { Result } from '#ui/core/result.ts'
import { createRegistry } from '#ui/data/readyMade/registry.ts'
import { useCrewsStore } from './crewsStore.ts'
import { usePersonaFoldersStore } from './personaFoldersStore.ts'
import { usePersonasStore } from './personasStore.ts'

/**
 * Checks just these fields; a loose object lets the others through unchanged, which is why the
 * type needs the cast.
 */
const persona = z.looseObject({ name: z.string(), description: z.string(), systemPrompt: z.string() }) as unknown as z.ZodType<RegistryPersona>
const crew = z.looseObject({ name: z.string(), description: z.string(), icon: z.string(), personaNames: z.string().array() }) as unknown as z.ZodType<
  RegistryCrew
>

export const personasRegistry = createRegistry({
  name: 'personas',
  schema: persona.array(),
  bundled: async () => (await import('#registries/personas.ts')).builtInPersonas,
})
export const crewsRegistry = createRegistry({ name: 'crews', schema: crew.array(), bundled: async () => (await import('#registries/crews.ts')).builtInCrews })

/** Without `folderId`, the personas go where new ones go. A persona that exists already stays as it is: the user may have changed it. */
export function installMissingPersonas(entries: readonly RegistryPersona[], folderId?: string): Promise<Outcome<unknown>> {
  return Result.from(async () => {
    const store = usePersonasStore()
    if (!await store.loadPersonas()) {
      throw new Error(t('persona.loadError'))
    }
    const folders = usePersonaFoldersStore()
    // The default folder is known only after the folders were loaded. With a given `folderId` it
    // isn't needed.
    if (!folderId)
      await folders.loadFolders()
    // Compares exact names: "Editor" and "editor" count as two personas.
    const missing = entries.filter(({ name }) => !store.personas.some(known => known.name === name))
    await Result.orThrow(store.installPersonas(missing, folderId ?? folders.defaultFolderId))
  })
}

/**
 * Ignores case, unlike the comparison for personas. Searches only the crews already loaded, so
 * `loadCrews` comes first.
 */
export const findInstalledCrew = (name: string) => useCrewsStore().crews.find(crew => crew.name.toLowerCase() === name.toLowerCase())

/** Brings the crew's personas along. It exists with all of them or not at all. One that is there already stays as it is. */
export function installRegistryCrew(
  { name, description, icon, color, responseMode, contextMode, personaNames }: RegistryCrew,
  folderId?: string,
): Promise<Outcome<CrewRow>> {
  return Result.from(async () => {
    const store = useCrewsStore()
    if (!await store.loadCrews())
      throw new Error(t('crew.loadError'))
    const installed = findInstalledCrew(name)
    if (installed)
      return installed
    const offered = await personasRegistry.fetch()
    // One name that is not on offer stops everything before anything is written, and the error
    // lists all such names.
    const unavailable = personaNames.filter(wanted => !offered.some(entry => entry.name === wanted))
    if (unavailable.length > 0) {
      throw new Error(t('crew.unavailablePersonas', { personas: formatList(unavailable) }))
    }
    await Result.orThrow(installMissingPersonas(offered.filter(entry => personaNames.includes(entry.name))))
    // Taken after the installation: the store replaces its array when it reloads, so an earlier
    // one would lack the new personas.
    const { personas } = usePersonasStore()
    // Follows the order of `personaNames`. Each name was found on offer above and is matched just
    // as `installMissingPersonas` matches it.
    const personaIds = personaNames.map(wanted => personas.find(known => known.name === wanted)!.id)
    return (await store.createCrew({ name, description, colorIcon: { name: icon, ...color && { color } }, responseMode, contextMode, personaIds, folderId }))
      .unwrap()
  })
}
