/*
 * Keeps a provider for the MLX server in the workspace and finds its saved record, both by the
 * same vendor id.
 */
import type { ProviderRecord } from '#ui/models/records/providerRecord.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { createProviderKeeper } from '../service/keepProvider.ts'
import { useMLXServiceStore } from './mlxServiceStore.ts'

export const MLX_VENDOR_ID = 'mlx'

export const ensureMLXProviderIfMissing = createProviderKeeper({
  vendorId: MLX_VENDOR_ID,
  name: 'MLX',
  // Gives no port before the service info is loaded or while no server is installed, so refresh
  // the service store first.
  findPort() {
    const { info } = useMLXServiceStore()
    return info?.isInstalled ? info.port : undefined
  },
})

export function findMLXRecord(): ProviderRecord | undefined {
  return useLanguageModelsRegistryStore().savedLanguageModelsProviders.find(({ providerId }) => providerId === MLX_VENDOR_ID)
}
