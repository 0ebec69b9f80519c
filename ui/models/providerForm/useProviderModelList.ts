import type { Ref } from 'vue'
import type { ProviderCredentials, ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import type { ProviderDefinition } from '../providers/providerDefinitions.ts'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { firstChatModels } from '#registries/onboarding.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { logError } from '#ui/core/log/log.ts'
import { isWebAddress } from '#ui/core/texts/webAddresses.ts'
import { useEnvironmentsStore } from '#ui/data/environments/environmentsStore.ts'
import { inferModelPurposes } from '../discovery/inferModelPurposes.ts'
import { mergeProviderModels } from '../discovery/mergeProviderModels.ts'
import { findCatalogueModels } from '../discovery/modelCatalogue.ts'
import { ModelListError } from '../discovery/modelListRequest.ts'
import { vendorName } from '../discovery/vendorLooks.ts'
import { liveModelsFetchFns } from './liveModelsFetchFns.ts'
import { isRegionCode } from './providerFormState.ts'

interface ProviderModelListOptions {
  definition: ProviderDefinition
  extras: Ref<Record<string, unknown>>
  credentials: Ref<ProviderCredentials>
  /** The models that the provider will have. */
  chosen: Ref<ProviderModelEntry[]>
  /** For a new provider one model is ticked at first, so that a new user can save and begin. */
  isNew?: boolean
}

/** How long the user may pause while typing an address or a key. */
const TYPING_PAUSE = 500
const BEDROCK_FIELDS = ['authMode', 'apiKey', 'accessKeyId', 'secretAccessKey', 'region', 'sessionToken'] as const

/** The newest of the models that are meant for a first chat. */
function findFirstModel(vendorId: string, models: readonly ProviderModelEntry[]): ProviderModelEntry | undefined {
  const { compare } = new Intl.Collator('en', { numeric: true })
  return models.filter(({ id }) => firstChatModels[vendorId]?.test(id)).toSorted((a, b) => compare(b.id, a.id))[0]
}

/** The models that a provider offers, asked for anew whenever its address or credentials change. */
export function useProviderModelList({ definition, extras, credentials, chosen, isNew = false }: ProviderModelListOptions) {
  const environments = useEnvironmentsStore()
  const available = shallowRef<ProviderModelEntry[]>([])
  const isLoading = ref(false)
  /** Whether the provider itself has listed all its models. */
  const isComplete = ref(false)
  /** Why the last request brought nothing, for the user. */
  const problem = ref<string>()

  const fill = (text: unknown): string => environments.substituteEnvVars(typeof text === 'string' ? text : '').trim()
  const filled = computed(() =>
    Object.fromEntries(BEDROCK_FIELDS.map(field => [field, fill(credentials.value[field])])) as Record<typeof BEDROCK_FIELDS[number], string>,
  )
  // If an entered address comes out empty, since its variable is, the vendor's own is not asked instead.
  const endpoint = computed(() => fill(String(extras.value.inferenceEndpoint ?? '').trim() || definition.modelsEndpoint))
  const headers = computed(() => {
    const stored = definition.takesHeaders ? tryParseJson(credentials.value.customHeaders) as Record<string, string> | null : null
    return stored ? Object.fromEntries(Object.entries(stored).map(([name, value]) => [name, fill(value)])) : undefined
  })
  const isBedrock = definition.id === 'amazonBedrock'
  const fetchModels = definition.modelsFetchFn ?? (definition.type && liveModelsFetchFns[definition.type])
  const needsKey = definition.credentials?.apiKey !== undefined && definition.credentialRequirements?.apiKey !== false && !definition.listsWithoutKey
  const canAsk = computed(() => {
    if (!fetchModels)
      return false
    const { region, authMode, apiKey, accessKeyId, secretAccessKey } = filled.value
    return isBedrock
      ? Boolean(isRegionCode(region) && (authMode === 'apiKey' ? apiKey : accessKeyId && secretAccessKey))
      : isWebAddress(endpoint.value) && Boolean(apiKey || !needsKey)
  })

  /** Only the newest request may change anything. */
  let request = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined

  function stop(): void {
    clearTimeout(timer)
    timer = undefined
    request.abort()
    request = new AbortController()
    isLoading.value = false
    isComplete.value = false
    problem.value = undefined
  }

  const customModels = () => chosen.value.filter(({ isCustom }) => isCustom)

  function show(models: ProviderModelEntry[], isFetched: boolean): void {
    isComplete.value = isFetched
    // A model that was entered by hand may be listed as well.
    const distinct = [...new Map(models.map(model => [model.id, model])).values()]
    const complete = inferModelPurposes(distinct, definition.id).map(model => model.purpose?.text && model.purpose.streaming === undefined
      ? { ...model, purpose: { ...model.purpose, streaming: true } }
      : model)
    const merged = mergeProviderModels({ availableModels: complete, selectedModels: chosen.value, preserveMissingSelectedModels: !isFetched })
    available.value = merged.availableModels
    chosen.value = merged.selectedModels
  }

  let mayChoose = isNew
  /** Ticks a first model, but only once: the user may untick it. Waits for a key, since some providers list their models to everybody. */
  function chooseFirst(): void {
    if (!mayChoose || !filled.value.apiKey)
      return
    const first = chosen.value.length ? undefined : findFirstModel(definition.id, available.value)
    if (first)
      chosen.value = [first]
    mayChoose = chosen.value.length === 0
  }

  /** Shows the models that the program itself knows, while the provider has not answered. */
  function showKnownModels(): void {
    show([...(definition.hasDeployments ? [] : findCatalogueModels(definition.id)), ...customModels()], false)
  }

  async function fetchNow(): Promise<void> {
    stop()
    if (!canAsk.value) {
      if (!isBedrock && !isWebAddress(endpoint.value))
        problem.value = t('modelHub.languageModelsProviders.providerForm.problem.endpoint')
      return showKnownModels()
    }
    const { signal } = request
    isLoading.value = true
    try {
      const models = await fetchModels!(isBedrock
        ? { endpoint: endpoint.value, credentials: { ...filled.value, authMode: credentials.value.authMode === 'apiKey' ? 'apiKey' : 'sigv4' }, signal }
        : { endpoint: endpoint.value, token: filled.value.apiKey, headers: headers.value, signal })
      if (signal.aborted)
        return
      // Some vendors answer a wrong key with an empty list. It must not take the chosen models away.
      if (models.length) {
        show([...models, ...customModels()], true)
        chooseFirst()
      }
      else {
        problem.value = t(`modelHub.languageModelsProviders.providerForm.fetchProblem.${definition.type ? 'emptyServer' : 'empty'}`, {
          providerName: vendorName(definition.id),
        })
      }
      if (!available.value.length)
        showKnownModels()
    }
    catch (error) {
      if (signal.aborted)
        return
      logError('Failed to fetch models for provider', error)
      problem.value = (error instanceof Error && error.cause instanceof ModelListError ? error.cause : error as Error).message
      if (!available.value.length)
        showKnownModels()
    }
    isLoading.value = false
  }

  function fetchSoon(): void {
    stop()
    if (!canAsk.value)
      return showKnownModels()
    isLoading.value = true
    timer = setTimeout(fetchNow, TYPING_PAUSE)
  }

  if (isBedrock) {
    watch(() => JSON.stringify(filled.value), () => {
      available.value = customModels()
      fetchSoon()
    }, { immediate: true })
  }
  else {
    watch(endpoint, (_, before) => {
      // The models of the former server are no longer offered.
      if (before !== undefined)
        available.value = customModels()
      fetchSoon()
    }, { immediate: true })
    // A request that waits because the address has changed still goes out, but without the key that was just removed.
    watch(() => filled.value.apiKey, apiKey => apiKey || definition.listsWithoutKey || (timer && canAsk.value) ? fetchSoon() : stop())
    watch(() => JSON.stringify(headers.value), fetchSoon)
  }
  onScopeDispose(stop)

  function addCustomModel(model: ProviderModelEntry): void {
    const [custom] = inferModelPurposes([{ ...model, isCustom: true }], definition.id)
    const others = (models: ProviderModelEntry[]) => models.filter(({ id }) => id !== model.id)
    available.value = [custom!, ...others(available.value)]
    chosen.value = [custom!, ...others(chosen.value)]
  }

  function removeCustomModel({ id }: ProviderModelEntry): void {
    available.value = available.value.filter(model => model.id !== id)
    chosen.value = chosen.value.filter(model => model.id !== id)
  }

  return { available, isComplete, isLoading, problem, fetchNow, addCustomModel, removeCustomModel }
}
