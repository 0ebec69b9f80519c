import type { RegistryTurnstile } from '#registries/turnstiles.ts'
import type { Result } from '#ui/core/result.ts'
import type { TurnstileRow } from '#ui/data/schema/schema.ts'
import type { NewTurnstile, TurnstileWithFolder } from '#ui/data/turnstiles/turnstiles.ts'
import { defineStore } from 'pinia'
import { shallowRef } from 'vue'
import { z } from 'zod'
import { logError } from '#ui/core/log/log.ts'
import * as data from '#ui/data/turnstiles/turnstiles.ts'
import { createRegistry } from '#ui/models/assets/registry.ts'

const registryTurnstile = z.object({
  name: z.string(),
  description: z.string(),
  category: z.string().optional(),
  colorIcon: z.object({ name: z.string(), color: z.string().optional() }).optional(),
  // Checked once more when it is stored.
  entries: z.array(z.looseObject({})),
}) as unknown as z.ZodType<RegistryTurnstile>

const registry = createRegistry({ name: 'turnstiles', schema: registryTurnstile.array(), bundled: async () => (await import('#registries/turnstiles.ts')).builtInTurnstiles })

/** The saved turnstiles. */
export const useTurnstilesStore = defineStore('turnstilesStore', () => {
  const turnstiles = shallowRef<TurnstileWithFolder[]>([])
  let isLoaded = false

  async function forceLoadTurnstiles(): Promise<void> {
    const fetched = await data.fetchTurnstiles()
    isLoaded = fetched.isOk
    if (fetched.isOk)
      turnstiles.value = fetched.value
    else
      logError('turnstilesStore: forceLoadTurnstiles', fetched.error)
  }

  async function thenLoad<T>(writing: Promise<Result<T>>): Promise<Result<T>> {
    const written = await writing
    if (written.isOk)
      await forceLoadTurnstiles()
    return written
  }

  return {
    turnstiles,
    /** Reads them once. */
    loadTurnstiles: async (): Promise<void> => isLoaded ? undefined : forceLoadTurnstiles(),
    forceLoadTurnstiles,
    saveTurnstile: (record: NewTurnstile): Promise<Result<TurnstileRow>> => thenLoad(data.addTurnstile(record)),
    deleteTurnstiles: (ids: string[]): Promise<Result<TurnstileRow[]>> => thenLoad(data.deleteTurnstiles(ids)),
    importOOTBTurnstiles: async (): Promise<Result<TurnstileRow[]>> => thenLoad(data.installOOTBTurnstiles(await registry.fetch())),
  }
})
