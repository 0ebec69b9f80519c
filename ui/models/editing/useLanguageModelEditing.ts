import type { ModelPurpose, ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import type { RegistryModel } from '../providers/languageModelProvider.ts'
import { computed, ref } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellDone, tellError } from '#ui/core/notices/toast.ts'
import { purposesOfRecord, recordOfPurposes } from '../purposes/modelPurposes.ts'
import { useLanguageModelsRegistryStore } from '../registry/languageModelsRegistryStore.ts'

interface ModelInEditing {
  id: string
  providerId: string
  label: string
  purpose: ModelPurpose[]
  useResponsesApi: boolean
}

const nothing = (): ModelInEditing => ({ id: '', providerId: '', label: '', purpose: [], useResponsesApi: false })

/** Changes how one model of a provider is named and used. */
export function useLanguageModelEditing() {
  const registry = useLanguageModelsRegistryStore()
  const isModelEditDialogVisible = ref(false)
  const modelToEditInFlight = ref(nothing())

  const findProvider = () => registry.availableLanguageModelInferenceProviders.find(({ id }) => id === modelToEditInFlight.value.providerId)
  const isAzureModel = computed(() => findProvider()?.metadata.providerId === 'azure')
  const isReadOnly = computed(() => findProvider()?.metadata.extras.readOnly === true)

  function handleEditModel({ id, name, providerId, metadata }: RegistryModel): void {
    // Models of earlier versions say nothing of streaming, and stream all the same.
    const purpose = purposesOfRecord({ streaming: metadata.purpose?.text, ...metadata.purpose })
    modelToEditInFlight.value = { id, providerId, label: metadata.label || name, purpose, useResponsesApi: metadata.useResponsesApi === true }
    isModelEditDialogVisible.value = true
  }

  function closeEditModelDialog(): void {
    isModelEditDialogVisible.value = false
    modelToEditInFlight.value = nothing()
  }

  /** The record keeps its models as one list, so all of them are written. It knows more of them than the registry, and sooner. */
  function buildEntries(models: RegistryModel[]): ProviderModelEntry[] {
    const { id: editedId, label, purpose, useResponsesApi } = modelToEditInFlight.value
    const stored = registry.savedLanguageModelsProviders.find(({ id }) => id === modelToEditInFlight.value.providerId)?.models ?? []
    return models.map(({ id, metadata }) => {
      const entry = stored.find(entry => entry.id === id) ?? {
        id,
        label: metadata.label,
        purpose: metadata.purpose ?? {},
        isCustom: metadata.isCustom ?? false,
        useResponsesApi: metadata.useResponsesApi === true,
        supportedReasoningEfforts: metadata.supportedReasoningEfforts,
        maxContextSize: metadata.maxContextSize,
      }
      return id === editedId ? { ...entry, label: label.trim(), purpose: recordOfPurposes(purpose), useResponsesApi } : entry
    })
  }

  async function saveModelChanges(): Promise<void> {
    // A double click presses the button again while the dialog closes.
    if (!isModelEditDialogVisible.value)
      return
    const edited = modelToEditInFlight.value
    const models = findProvider()?.models ?? []
    // Without the provider's other models, saving would take them out of its record.
    const saved = models.some(({ id }) => id === edited.id)
      ? await registry.updateLanguageModelProvider(edited.providerId, { models: buildEntries(models) }, {})
      : undefined
    if (!saved?.isOk)
      return tellError(t('modelEditing.notUpdated'), 3000)
    tellDone(t('modelEditing.updated', { item: t('modelSelector.model') }))
    closeEditModelDialog()
  }

  return { isModelEditDialogVisible, modelToEditInFlight, isAzureModel, isReadOnly, handleEditModel, closeEditModelDialog, saveModelChanges }
}
