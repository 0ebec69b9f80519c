/*
 * Describes the shape that a ready-made live context must have and sets up the registry that
 * delivers such entries. The schema and the bundled list both go to createRegistry, whose fetch
 * and loading state are passed on under names of their own.
 */
import type { RegistryLiveContext } from '#registries/liveContexts.ts'
import { z } from 'zod'
import { createRegistry } from '#ui/data/readyMade/registry.ts'

/**
 * A loose object keeps keys that are not listed here instead of removing them.
 */
const payload = z.looseObject({
  url: z.string(),
  method: z.enum(['get', 'post']).optional(),
  headers: z.record(z.string(), z.string()).nullish(),
  body: z.string().nullish(),
  processingFunction: z.string().nullish(),
})
const entry: z.ZodType<RegistryLiveContext> = z.looseObject({
  name: z.string(),
  type: z.string(),
  notes: z.string().optional(),
  prompt: z.string().optional(),
  payload,
  tags: z.string().array().optional(),
  extras: z.record(z.string(), z.unknown()).optional(),
})

const registry = createRegistry({
  name: 'live-contexts',
  schema: z.object({ liveContexts: entry.array() }),
  // Imported on demand, so the list is loaded only when it is asked for.
  bundled: async () => ({ liveContexts: (await import('#registries/liveContexts.ts')).builtInLiveContexts }),
})

/** The live contexts that are offered ready-made. */
export const fetchLiveContextsRegistry = registry.fetch
export const isLoadingLiveContexts = registry.isLoading
