import type { Result } from '#ui/core/result.ts'
import type { ProviderCredentials, ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import type { WorkspaceRow } from '#ui/data/schema/schema.ts'
import type { LanguageModelProvider, RegistryModel } from '../providers/languageModelProvider.ts'
import type { ProviderDefinition } from '../providers/providerDefinitions.ts'
import type { CustomHeadersState, ProviderFormProblems, ProviderFormState } from './providerFormState.ts'
import { computed, ref, toRaw } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellDone, tellError } from '#ui/core/notices/toast.ts'
import { useEnvironmentsStore } from '#ui/data/environments/environmentsStore.ts'
import { useWorkspaceLockStore } from '#ui/data/lock/workspaceLockStore.ts'
import { makeUniqueName } from '#ui/data/tools/uniqueName.ts'
import { memoizedFindModelItemByProviderId, PROVIDER_GROUPS } from '../providers/providerDefinitions.ts'
import { PROVIDER_SOURCES } from '../records/providerRecord.ts'
import { useLanguageModelsRegistryStore } from '../registry/languageModelsRegistryStore.ts'
import { teamProviders } from '../registry/teamProviders.ts'
import { findProviderFormProblems, ODD_CHARACTER } from './providerFormState.ts'

/** Without an id it is a preset for a new provider, of which kind and name count. */
export type ProviderInFlight = Pick<LanguageModelProvider, 'id' | 'name'> & Partial<Pick<LanguageModelProvider, 'models'>> & {
  metadata: Pick<LanguageModelProvider['metadata'], 'providerId'> & Partial<LanguageModelProvider['metadata']>
}

export interface SavingOptions {
  isSilent?: boolean
  hasChosenModels?: boolean
  /** What the provider has told of itself. */
  listedModels?: ProviderModelEntry[]
}

const TEXTS = 'modelHub.languageModelsProviders.providerForm'

function toEntry({ id, name, metadata }: RegistryModel, vendorId: string): ProviderModelEntry {
  const { label, purpose, status, supportedReasoningEfforts, frameImages, maxContextSize, isCustom, useResponsesApi } = metadata
  return {
    id,
    label: label || name,
    purpose: purpose ?? {},
    status: status === 'available' ? status : undefined,
    supportedReasoningEfforts,
    ...(frameImages && { frameImages }),
    ...(vendorId !== 'llamacpp' && { maxContextSize }),
    ...(isCustom === true && { isCustom }),
    ...(useResponsesApi === true && { useResponsesApi }),
  }
}

function beginWith(definition: ProviderDefinition, name: string): ProviderFormState {
  return structuredClone({ name, credentials: definition.credentials ?? {}, models: [], extras: definition.extras ?? {} })
}

/** The state of the provider form, from opening to saving. */
export function useProviderForm(provider: ProviderInFlight | undefined) {
  const registry = useLanguageModelsRegistryStore()
  const environments = useEnvironmentsStore()
  void environments.ensureLoaded()
  const lock = useWorkspaceLockStore()

  const isEditing = Boolean(provider?.id)
  const definition = ref(memoizedFindModelItemByProviderId(provider?.metadata.providerId) ?? PROVIDER_GROUPS[0]!.providers[0]!)
  const state = ref<ProviderFormState>(isEditing ? openProvider(provider!) : beginWith(toRaw(definition.value), provider?.name ?? ''))
  const headers = ref<CustomHeadersState>({ hasHeaders: false, valid: true })
  const workspaces = ref<WorkspaceRow[]>([])
  const isSaving = ref(false)
  /** Of the models only the choice counts: the provider's answer may say more about them. */
  const fingerprint = () => JSON.stringify({ ...state.value, models: state.value.models.map(({ id }) => id) })
  let opened = fingerprint()

  function openProvider({ name, models = [], metadata }: ProviderInFlight): ProviderFormState {
    // The registry adds these; they are no part of the stored record.
    const { providerTools, placeholder, unavailable, ...extras } = metadata.extras ?? {}
    return {
      name,
      // Keys that a record was saved without get their field all the same.
      credentials: { ...definition.value.credentials, ...structuredClone(toRaw(metadata.credentials)) },
      models: models.map(model => toEntry(model, metadata.providerId)),
      extras: { ...extras },
    }
  }

  /** Only the team's catalogue has the whole entry of its providers. */
  async function loadCatalogueEntry(): Promise<void> {
    const entry = await teamProviders()?.fetchCatalogProvider(provider!.id)
    if (!entry?.isOk || isDirty())
      return
    const { providerId, providerName, credentials, models, extras } = entry.value
    definition.value = memoizedFindModelItemByProviderId(providerId) ?? definition.value
    state.value = {
      name: providerName,
      credentials: credentials ?? {},
      models: (models ?? []).map(({ isCustom, ...model }) => ({ ...model, label: model.label || model.id, purpose: model.purpose ?? {} })),
      extras: extras ?? {},
    }
    opened = fingerprint()
  }
  if (isEditing && provider?.metadata.extras?.source === PROVIDER_SOURCES.CATALOG)
    void loadCatalogueEntry()

  function chooseKind(vendorId: string): void {
    definition.value = memoizedFindModelItemByProviderId(vendorId)!
    const wasTouched = isDirty()
    state.value = beginWith(toRaw(definition.value), state.value.name)
    headers.value = { hasHeaders: false, valid: true }
    isChecked.value = false
    if (!wasTouched)
      opened = fingerprint()
  }

  const problems = computed(() => findProviderFormProblems({
    definition: definition.value,
    state: state.value,
    headers: headers.value,
    isEditing,
    substitute: text => environments.substituteEnvVars(text),
  }))
  /** What is missing is said once the user wants to save, not while they fill in the form. */
  const isChecked = ref(false)
  const shownProblems = computed<ProviderFormProblems>(() =>
    isChecked.value ? problems.value : Object.fromEntries(Object.entries(problems.value).filter(([, text]) => text === ODD_CHARACTER)),
  )
  const isValid = () => Object.keys(problems.value).length === 0
  const isDirty = (): boolean => fingerprint() !== opened

  function fail(reason?: string): false {
    tellError([t(isEditing ? `${TEXTS}.updateFailed` : `${TEXTS}.addFailed`), reason].filter(Boolean).join('. '))
    return false
  }

  /** Administrators of a team add providers for the whole team. */
  async function add(
    record: Parameters<typeof registry.addNewLanguageModelsProvider>[0],
    options: Parameters<typeof registry.addNewLanguageModelsProvider>[1],
  ): Promise<Result<unknown>> {
    const team = teamProviders()
    if (!(await team?.fetchActiveTeam())?.isAdmin)
      return registry.addNewLanguageModelsProvider(record, options)
    const { name: providerName, providerId, credentials = null, models = null, extras = null } = record
    const saved = await team!.upsertCatalogProviders([{ providerId, providerName, credentials, models, extras }])
    if (saved.isOk)
      await registry.loadLanguageModels(true)
    return saved
  }

  /** If nothing is ticked for a new server with an address of its own, all its models are taken. */
  const takesAllModels = computed(() => !isEditing && !definition.value.type && state.value.models.length === 0 && !problems.value.models)

  /** Answers whether the provider is saved. Of a provider that is asked again for its models, only the chosen ones are renewed. */
  async function save(
    { isSilent = false, hasChosenModels = state.value.extras.hasChosenModels as boolean | undefined, listedModels = [] }: SavingOptions = {},
  ): Promise<boolean> {
    // The secrets of a locked workspace were not readable when the form opened; saving would blank them.
    if (lock.isWorkspaceLocked)
      return fail(t(`${TEXTS}.locked`))
    isChecked.value = true
    if (isSaving.value || !isValid())
      return false
    isSaving.value = true
    try {
      const { name, credentials, models, extras } = structuredClone(toPlain(state.value))
      const record = {
        name: name.trim()
          || makeUniqueName(definition.value.label, registry.savedLanguageModelsProviders.flatMap(other => other.id === provider?.id ? [] : other.name)),
        credentials: trimmed(credentials),
        models: takesAllModels.value ? toPlain(listedModels) : models,
        extras: {
          ...extras,
          ...(hasChosenModels !== undefined && { hasChosenModels }),
          ...(!isEditing && { openaiCompatible: definition.value.openaiCompatible ?? false }),
        },
      }
      const options = { copyTo: toPlain(workspaces.value) }
      const saved = isEditing
        ? await registry.updateLanguageModelProvider(provider!.id, record, options)
        : await add({ ...record, providerId: definition.value.id }, options)
      if (saved.isErr)
        return fail(saved.error.message)
      // The new provider has no models yet: servers close by are asked once more.
      if (!isEditing && !record.models.length)
        await registry.refreshLocalFetchableProviderModels({ reloadProviders: false })
      if (!isSilent)
        tellDone(t(isEditing ? `${TEXTS}.updated` : `${TEXTS}.added`, { providerName: record.name }))
      return true
    }
    finally {
      isSaving.value = false
    }
  }

  return { definition, state, headers, workspaces, isEditing, isSaving, shownProblems, takesAllModels, chooseKind, isDirty, save }
}

const toPlain = <T>(value: T): T => JSON.parse(JSON.stringify(value)) as T

/** Copied keys often bring a blank or line break along, and no vendor takes them so. */
function trimmed(credentials: ProviderCredentials): ProviderCredentials {
  return Object.fromEntries(
    Object.entries(credentials).map(([key, value]) => [key, typeof value === 'string' && key !== 'customHeaders' ? value.trim() : value]),
  )
}
