/*
 * Builds a registry of skill templates from a schema that checks each item by itself and from a
 * bundled list, then passes on the registry's loading state and fetch function.
 */
import type { SkillTemplate } from '#registries/skillTemplates.ts'
import { z } from 'zod'
import { createRegistry } from '#ui/data/readyMade/registry.ts'

/**
 * Zod drops keys that are not named here, so a template with extra fields still passes without
 * them.
 */
const template: z.ZodType<SkillTemplate> = z.object({
  id: z.string(),
  name: z.string(),
  description: z.string(),
  tags: z.string().array().optional(),
  icon: z.string().optional(),
  draft: z.object({ skillId: z.string(), description: z.string(), instructions: z.string() }),
})

/** Leaves out templates that this version cannot read: a downloaded list may be newer. */
const readable = z.unknown().array().transform(items => items.flatMap(item => template.safeParse(item).data ?? []))

const registry = createRegistry({
  name: 'skillTemplates',
  schema: readable as unknown as z.ZodType<SkillTemplate[]>,
  // Imported inside the function, so this module does not load the list by itself.
  bundled: async () => (await import('#registries/skillTemplates.ts')).builtInSkillTemplates,
})

export const isLoadingSkillTemplates = registry.isLoading
export const fetchSkillTemplatesRegistry = registry.fetch
