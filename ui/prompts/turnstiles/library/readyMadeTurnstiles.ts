/*
 * Supplies the ready-made turnstiles and turns them into records that can be stored. The registry
 * checks what it fetches against the schema here; each item then gets an icon and a colour before
 * it is shown or converted.
 */
import type { RegistryTurnstile } from '#registries/turnstiles.ts'
import type { NewTurnstile } from '#ui/data/turnstiles/turnstiles.ts'
import { z } from 'zod'
import { createRegistry } from '#ui/data/readyMade/registry.ts'
import { getPromptCategoryColor } from '../../library/promptCategories.ts'

const registryTurnstile = z.object({
  name: z.string(),
  description: z.string(),
  category: z.string().optional(),
  colorIcon: z.object({ name: z.string(), color: z.string().optional() }).optional(),
  // The steps are checked when the turnstile is stored.
  entries: z.array(z.looseObject({})),
}) as unknown as z.ZodType<RegistryTurnstile>

const registry = createRegistry({
  name: 'turnstiles',
  schema: registryTurnstile.array(),
  // Imported on demand, so the bundled list is loaded only when the registry asks for it.
  bundled: async () => (await import('#registries/turnstiles.ts')).builtInTurnstiles,
})

export const isLoadingTurnstiles = registry.isLoading

/** Each in the colour of its category. */
export async function fetchTurnstilesRegistry(): Promise<RegistryTurnstile[]> {
  // Without an icon an item gets the playlist one; without a category colour it keeps its own.
  return (await registry.fetch()).map(({ colorIcon = { name: 'tabler:playlist' }, ...item }) => ({
    ...item,
    colorIcon: { ...colorIcon, color: getPromptCategoryColor(item.category) ?? colorIcon.color },
  }))
}

/**
 * Leaves out the category, which served only to pick the colour.
 */
export function convertRegistryTurnstile({ name, description, colorIcon, entries }: RegistryTurnstile): NewTurnstile {
  return {
    name,
    description,
    colorIcon,
    entries,
  }
}
