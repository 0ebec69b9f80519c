/*
 * Turns a stored record into a provider with the shape of a callable one. The record's models are
 * mapped to registry models with names and icons, while the functions that would reach a server
 * are replaced by one that throws the given reason.
 */
import type { ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import type { LanguageModelProvider, RegistryModel } from '../providers/languageModelProvider.ts'
import type { ProviderRecord } from '../records/providerRecord.ts'
import { findNonOllamaModelDetailsRegistry, findOllamaModelDetailsFromRegistry } from '../discovery/modelCatalogue.ts'
import { HALYX_VENDOR_ID } from '../modelConstants.ts'
import { isOllamaCompatibleProvider } from '../providers/providerKinds.ts'

/** Stands for a record whose models cannot be called, so that they keep their names. Each call fails with the reason. */
export function placeholderProvider(record: ProviderRecord, reason: Error, modelLogos: Record<string, string> = {}): LanguageModelProvider {
  const { id, name, providerId: vendorId, credentials, models, extras, logo, createdAt } = record
  // A record of this vendor gets an empty model list and the extra mark "unavailable", whatever
  // models it has stored.
  const isHalyx = vendorId === HALYX_VENDOR_ID

  function toModel(entry: ProviderModelEntry): RegistryModel {
    const modelId = entry.id ?? ''
    // Ollama-compatible vendors are looked up by model id alone; others need the vendor and the
    // whole entry.
    const details = isOllamaCompatibleProvider(vendorId) ? findOllamaModelDetailsFromRegistry(modelId) : findNonOllamaModelDetailsRegistry(vendorId, entry)
    // An empty label counts as none, so { id: 'm', label: '' } is shown as "m".
    const label = entry.label || modelId
    return {
      id: modelId,
      name: label,
      providerId: id,
      providerSpecificId: `${id}::${modelId}`,
      metadata: {
        label,
        purpose: entry.purpose ?? {},
        supportedReasoningEfforts: details.supportedReasoningEfforts,
        icon: modelLogos[modelId] ?? (extras?.logoCascade === false ? undefined : logo) ?? details.icon,
      },
    }
  }

  // The error is thrown at the call, not while the provider is built, so the registry can list it.
  function refuse(): never {
    throw reason
  }

  return {
    id,
    name,
    createdAt,
    transformHook: async call => call,
    models: isHalyx ? [] : (models ?? []).map(toModel),
    metadata: {
      providerId: vendorId,
      credentials,
      coreInferenceProvider: refuse,
      imageGenerationModel: refuse,
      coreLanguageModel: refuse,
      extras: { ...extras, placeholder: true, ...isHalyx ? { unavailable: true } : {} },
      logo,
    },
  }
}
