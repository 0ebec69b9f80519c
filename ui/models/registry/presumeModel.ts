import type { LanguageModelProvider, RegistryModel } from '../providers/languageModelProvider.ts'
import { findNonOllamaModelDetailsRegistry, findOllamaModelDetailsFromRegistry } from '../discovery/modelCatalogue.ts'
import { isOllamaCompatibleProvider } from '../providers/providerKinds.ts'

/** A model that its provider does not list at the moment, as far as its name tells what it is. */
export function presumeModel({ id: providerId, metadata: { providerId: vendorId } }: LanguageModelProvider, modelId: string): RegistryModel {
  return {
    id: modelId,
    name: modelId,
    providerId,
    providerSpecificId: `${providerId}::${modelId}`,
    metadata: isOllamaCompatibleProvider(vendorId)
      ? findOllamaModelDetailsFromRegistry(modelId)
      : findNonOllamaModelDetailsRegistry(vendorId, { id: modelId, label: modelId }),
  }
}
