import type { ModelPurpose, ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatNumber } from '#ui/core/i18n/languageFormats.ts'
import { findModelLogo } from '#ui/models/avatar/modelLogos.ts'
import { purposesOfRecord } from '#ui/models/purposes/modelPurposes.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'

/** A model that an engine has, as the open workspace names it. */
export interface InstalledModel {
  id: string
  label: string
  icon?: string
  hasOwnLogo: boolean
  purposes: ModelPurpose[]
  /** In bytes. */
  size?: number
  /** Parameters, quantization and family, as far as they are known. */
  details: { label: string, value: string }[]
  /** The provider that offers the model to chats. Missing while the engine is not installed or the workspace is locked. */
  providerId?: string
  entry: ProviderModelEntry
}

interface ModelFacts {
  /** The model's entry, in which the user's changes win. */
  entry: ProviderModelEntry
  providerId?: string
  details?: { fileSize?: number, parameterSize?: string, quantizationLevel?: string, family?: string, fileCount?: number }
}

export function describeInstalledModel({ entry, providerId, details = {} }: ModelFacts): InstalledModel {
  const { fileCount = 1 } = details
  const { id, label, purpose } = entry
  const logo = providerId ? useLanguageModelsRegistryStore().getLanguageModelLogo(providerId, id) : null
  return {
    id,
    label: label || id,
    icon: logo ?? findModelLogo(id),
    hasOwnLogo: logo !== null,
    purposes: purposesOfRecord(purpose),
    size: details.fileSize,
    details: [
      { label: t('modelHub.localModels.modelDetail.parameterSize'), value: details.parameterSize ?? '' },
      { label: t('modelHub.localModels.modelDetail.quantizationLevel'), value: details.quantizationLevel ?? '' },
      { label: t('modelHub.localModels.modelDetail.family'), value: details.family ?? '' },
      {
        label: t('modelHub.localModels.modelDetail.files'),
        value: fileCount > 1 ? t('modelHub.localModels.modelDetail.fileCount', { count: formatNumber(fileCount) }) : '',
      },
    ].filter(({ value }) => value),
    providerId,
    entry,
  }
}
