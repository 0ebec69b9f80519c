import { promiseTimeout } from '@vueuse/core'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { syncCLIProxyProviders } from './syncCLIProxyProviders.ts'

/** The proxy lists the models of a service some time after its start or a sign-in. */
const PAUSES_MS = [0, 2000, 5000]

let latest = 0

/** Lets chats find what the proxy serves now. */
export async function bringProxyModels(): Promise<void> {
  const call = ++latest
  for (const pause of PAUSES_MS) {
    await promiseTimeout(pause)
    // A newer call looks for the models instead.
    if (call !== latest)
      return
    const isComplete = await syncCLIProxyProviders()
    await useLanguageModelsRegistryStore().loadLanguageModels(true)
    if (isComplete)
      return
  }
}
