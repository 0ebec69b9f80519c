import type { ProviderRecord } from '#ui/models/records/providerRecord.ts'
import { fetchLanguageModelProvidersByProviderId } from '#ui/models/records/languageModelProviders.ts'
import { useLlamaCppServiceStore } from './llamaCppServiceStore.ts'

export const LLAMACPP_VENDOR_ID = 'llamacpp'

const THIS_MACHINE = ['localhost', '127.0.0.1', '[::1]', '0.0.0.0']

/** Whether a provider leads to the server that this program runs. Users may have others, here and elsewhere. */
export function isManagedLlamaCppProvider({ providerId, extras }: Pick<ProviderRecord, 'providerId' | 'extras'>): boolean {
  const endpoint = extras?.inferenceEndpoint
  const port = useLlamaCppServiceStore().info?.port
  if (providerId !== LLAMACPP_VENDOR_ID || typeof endpoint !== 'string' || port === undefined)
    return false
  const url = URL.parse(endpoint.startsWith('http') ? endpoint : `http://${endpoint}`)
  return url !== null && THIS_MACHINE.includes(url.hostname) && Number(url.port || (url.protocol === 'https:' ? 443 : 80)) === port
}

/** The open workspace's providers that lead to this server; none while it is locked, since no endpoint can be read then. */
export async function findManagedProviders(): Promise<ProviderRecord[]> {
  await useLlamaCppServiceStore().ensureLlamaCppInfoLoaded()
  return (await fetchLanguageModelProvidersByProviderId(LLAMACPP_VENDOR_ID)).filter(isManagedLlamaCppProvider)
}
