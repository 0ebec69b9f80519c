import type { Ref } from 'vue'
import type { ZodType } from 'zod'
import { readonly, ref } from 'vue'
import { hasAddress } from '#shared/addresses.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { fetchRemoteAsset } from './remoteAssets.ts'

interface RegistryOptions<T> {
  /** The name of the list's document at the assets address, without ".json". */
  name: string
  schema: ZodType<T>
  /** What ships with the program. */
  bundled: () => Promise<T>
}

export interface Registry<T> {
  isLoading: Readonly<Ref<boolean>>
  fetch: () => Promise<T>
}

/** A list of ready-made things. A newer list at the assets address replaces the one that ships with the program. */
export function createRegistry<T>({ name, schema, bundled }: RegistryOptions<T>): Registry<T> {
  const isLoading = ref(false)

  async function read(): Promise<T> {
    if (hasAddress('assets')) {
      try {
        return schema.parse((await fetchRemoteAsset({ assetName: name })).data)
      }
      catch (error) {
        logWarn(`Failed to fetch ${name}, taking the list that ships with the program`, error)
      }
    }
    return bundled()
  }

  return {
    isLoading: readonly(isLoading),
    async fetch() {
      isLoading.value = true
      try {
        return await read()
      }
      finally {
        isLoading.value = false
      }
    },
  }
}
