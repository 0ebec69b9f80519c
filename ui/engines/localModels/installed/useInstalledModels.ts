import type { ModelPurpose, ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import { computed } from 'vue'
import { findModelLogo } from '#ui/core/constants/modelLogos.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { purposesOfRecord } from '#ui/models/purposes/modelPurposes.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useLlamaCppModelsStore } from '../../llamaCpp/llamaCppModelsStore.ts'
import { isManagedLlamaCppProvider } from '../../llamaCpp/managedProvider.ts'
import { installedLabelOf, installedPurposeOf } from '../../llamaCpp/modelOrigin.ts'

/** A model file of this machine, as the open workspace names it. */
export interface InstalledModel {
  id: string
  path: string
  label: string
  icon?: string
  hasOwnLogo: boolean
  purposes: ModelPurpose[]
  size: number
  /** Parameters and quantization, as far as they are known. */
  details: { label: string, value: string }[]
  /** The provider that offers it to chats, and how it stands there. Missing while the engine is not installed or the workspace is locked. */
  providerId?: string
  entry: ProviderModelEntry
}

/** All installed models; what the user changed of them wins. */
export function useInstalledModels() {
  const store = useLlamaCppModelsStore()
  const registry = useLanguageModelsRegistryStore()
  const provider = computed(() => registry.savedLanguageModelsProviders.find(isManagedLlamaCppProvider))

  return computed(() => store.installed.map(({ id, path, isEmbedding, metadata: { details } }): InstalledModel => {
    const providerId = provider.value?.id
    const entry = provider.value?.models?.find(model => model.id === id) ?? { id, label: installedLabelOf(id), purpose: installedPurposeOf(id, isEmbedding) }
    const logo = providerId ? registry.getLanguageModelLogo(providerId, id) : null
    return {
      id,
      path,
      label: entry.label || installedLabelOf(id),
      icon: logo ?? findModelLogo(id),
      hasOwnLogo: logo !== null,
      purposes: purposesOfRecord(entry.purpose),
      size: details.fileSize,
      details: [
        { label: t('modelHub.localModels.modelDetail.parameterSize'), value: details.parameterSize ?? '' },
        { label: t('modelHub.localModels.modelDetail.quantizationLevel'), value: details.quantizationLevel ?? '' },
      ].filter(({ value }) => value),
      providerId,
      entry,
    }
  }))
}
