/*
 * Loads the provider records of the open workspace, has them built into providers and answers
 * lookups of models from the result. A load assigns `savedLanguageModelsProviders`, a watcher
 * passes the records on to `builds`, and `available` and `visible` follow from there. Since that
 * watcher runs later than the assignment, whoever waits for a provider has to let a tick pass
 * first. Loads are shared between callers and tied to a workspace guard, so that results for a
 * workspace that has been left are dropped. Changes to providers and refreshed models come back
 * through a forced load.
 */
import type { LanguageModel } from 'ai'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { LanguageModelProvider, RegistryModel } from '../providers/languageModelProvider.ts'
import type { ProviderRecord } from '../records/providerRecord.ts'
import type { ModelLogos } from './providerBuilds.ts'
import type { WorkspaceGuard } from './workspaceGuard.ts'
import { useEventBus } from '@vueuse/core'
import { defineStore } from 'pinia'
import { computed, nextTick, ref, shallowRef, watch } from 'vue'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { useEnvironmentsStore } from '#ui/data/environments/environmentsStore.ts'
import { repoFetchAllLanguageModelConfigs } from '#ui/data/modelConfigs/modelConfigRepository.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { isSilent } from '../discovery/lastLists.ts'
import { HIDDEN_VENDORS, REGISTRY_FRESH_MS } from '../modelConstants.ts'
import { saveLanguageModelConfig } from '../records/languageModelConfigs.ts'
import { pairWithHalyx } from './halyxPairing.ts'
import { loadProviderRecords } from './loadProviderRecords.ts'
import { createModelsRefresh } from './modelsRefresh.ts'
import { presumeModel } from './presumeModel.ts'
import { createProviderBuilds } from './providerBuilds.ts'
import { createProviderChanges } from './providerChanges.ts'
import { guardWorkspace } from './workspaceGuard.ts'

export interface ModelReference { modelId: string, providerId: string }
interface FoundModel { provider?: LanguageModelProvider, model?: RegistryModel }

/**
 * Seeing images suffices only for a model that makes none: `{ vision: true }` counts as a chat
 * model, `{ vision: true, image: true }` does not, and `{ text: true, image: true }` does.
 */
const isChatModel = ({ metadata: { purpose } }: RegistryModel) => Boolean(purpose?.text || (purpose?.vision && !purpose.image && !purpose.video))
/** Models that draw come last: many servers do not say when a model does nothing else. */
const findChatModel = (models: RegistryModel[]) => models.find(model => isChatModel(model) && !model.metadata.purpose?.image) ?? models.find(isChatModel)

/** The one place where the program finds its models. */
export const useLanguageModelsRegistryStore = defineStore('languageModelsRegistry', () => {
  const environments = useEnvironmentsStore()
  const settings = useSettingsStore()
  const workspaces = useWorkspacesStore()

  const loadStatusState = ref<'pending' | 'success' | 'error'>('pending')
  // Shallow, so the watcher below reacts to a new array but not to a change inside the present
  // one. Assign a whole new value.
  const savedLanguageModelsProviders = shallowRef<ProviderRecord[]>([])
  const modelLogos = shallowRef<ModelLogos>({})
  const hiddenForMe = ref<string[]>([])
  const activeModel = shallowRef<RegistryModel>()

  const builds = createProviderBuilds()
  const available = builds.providers
  // A new environment also needs a rebuild, even with the same records, because the variables go
  // into the builds.
  watch([savedLanguageModelsProviders, modelLogos, () => environments.environmentConfig], ([records, logos, environment]) =>
    builds.rebuild({ records, modelLogos: logos, environment, envVars: environments.getCombinedEnvVars() }))

  // A provider is left out if its record hides it, if its vendor is hidden, or if this user has
  // hidden it. Lookups that must still find such a provider use `available`.
  const visible = computed(() => available.value.filter(({ id, metadata: { providerId, extras } }) =>
    !extras.hide && !HIDDEN_VENDORS.includes(providerId) && !hiddenForMe.value.includes(id)))

  // Loading

  let lastLoad: { at: number, guard: WorkspaceGuard } | undefined
  // The load that is under way, for other callers to wait on. `load` handles its own errors, so a
  // failed load does not reject `end` for them.
  let loading: { guard: WorkspaceGuard, end: Promise<void> } | undefined

  async function loadLogos(): Promise<ModelLogos> {
    const logos: ModelLogos = {}
    for (const { providerId, modelId, logo } of await repoFetchAllLanguageModelConfigs()) {
      if (logo)
        (logos[providerId] ??= {})[modelId] = logo
    }
    return logos
  }

  async function load(guard: WorkspaceGuard, isForced: boolean): Promise<void> {
    try {
      const [records] = await Promise.all([loadProviderRecords(guard), environments.ensureLoaded()])
      const [logos, hidden] = await Promise.all([loadLogos(), settings.findSettingAsJson<string[]>(SETTINGS_KEYS.MODEL_SELECTOR_HIDDEN_PROVIDER_IDS, [])])
      // Checked after the last wait: the assignments below then run without interruption and all
      // belong to the same workspace.
      if (!guard.isCurrent())
        return logInfo('Discarding a stale language-model load after a workspace switch')
      // Expired before the watcher gets to see the new records, so that the rebuild they set off
      // already takes it into account.
      if (isForced)
        builds.expire()
      modelLogos.value = logos
      hiddenForMe.value = hidden
      savedLanguageModelsProviders.value = records
      loadStatusState.value = 'success'
      lastLoad = { at: Date.now(), guard }
    }
    catch (error) {
      // The earlier records and `lastLoad` stay as they were, so a failed load does not count as a
      // fresh one.
      logError('failed to load models', error)
      if (guard.isCurrent())
        loadStatusState.value = 'error'
    }
  }

  /** Never true while a server has not answered: it may do so by now. */
  const isFresh = () =>
    lastLoad !== undefined && !savedLanguageModelsProviders.value.some(({ id }) => isSilent(id)) && lastLoad.guard.isCurrent()
    && Math.abs(Date.now() - lastLoad.at) < REGISTRY_FRESH_MS

  // Starts a load, joins the one under way, or does nothing if the last one is fresh enough. No
  // wait lies between the test of `loading` and its assignment, so two callers cannot both start
  // one.
  async function loadLanguageModels(force = false): Promise<void> {
    await workspaces.ensureLoaded()
    if (loading) {
      // Taken out before the wait, because `loading` is emptied when the load ends. A forced
      // caller then loads once more: the load it found may have read the records before the
      // caller's change.
      const { guard, end } = loading
      await end
      // A load that was begun for another workspace is of no use here.
      return force || !guard.isCurrent() ? loadLanguageModels(force) : undefined
    }
    const guard = guardWorkspace()
    if (!guard || (!force && isFresh()))
      return
    // Only a registry without records goes back to `pending`; otherwise the former providers stay
    // in use during the load.
    if (savedLanguageModelsProviders.value.length === 0) {
      loadStatusState.value = 'pending'
      logInfo('loading models')
    }
    else {
      logInfo('Refreshing language models silently (no blocking UI)')
    }
    loading = { guard, end: load(guard, force).finally(() => loading = undefined) }
    await loading.end
  }

  /** Ends when every record has a provider, or the one that is named. Nobody waits for a mere renewal. */
  async function ensureInferenceProvidersReady(providerId?: string): Promise<void> {
    // The renewal is awaited only if nothing has been loaded for this workspace yet, or if the
    // named provider's server was silent and may answer now.
    const renewal = loadLanguageModels()
    if (!lastLoad?.guard.isCurrent() || (providerId && isSilent(providerId)))
      await renewal
    // Gives the watcher time to pass new records to `builds`; without it the wait below could end
    // on the former state.
    await nextTick()
    await builds.whenReady(providerId)
  }

  /** To be awaited before sending: a request could still go to the provider's former server. */
  async function untilProviderMoved(providerId: string): Promise<void> {
    // As above, the watcher has to run first, or a move that has just been saved would not be
    // known to `builds`.
    await nextTick()
    await builds.whenMoved(providerId)
  }

  // Keys and endpoints can be read only while the workspace is unlocked.
  useEventBus(BUS_MESSAGES.SYNC_ENCRYPTION_STATUS).on(() => void loadLanguageModels(true))

  // Once the switch is over, loads again what was loaded for the former workspace. If nothing has
  // been loaded so far, the first load is left to whoever needs it.
  watch(() => workspaces.workspaceDbTransitionInProgress, (isChanging) => {
    if (!isChanging && lastLoad && !lastLoad.guard.isCurrent())
      void loadLanguageModels()
  })

  // Finding

  const findLanguageModelProvider = ({ providerId }: { providerId: string }) => available.value.find(({ id }) => id === providerId)

  // The result tells two cases apart: without a `provider` the whole provider is missing, with one
  // but no `model` only the model is.
  function findIn(providers: LanguageModelProvider[], { modelId, providerId }: ModelReference): FoundModel {
    const provider = providers.find(({ id }) => id === providerId)
    const model = provider?.models.find(({ id }) => id === modelId)
    // A silent server may well have the model. Asking it shows the user what is wrong, and no other provider is taken.
    return { provider, model: model ?? (provider && isSilent(provider.id) ? presumeModel(provider, modelId) : undefined) }
  }

  /** While its provider is still being built, a model does not count as gone. */
  function isModelGone(reference: ModelReference): boolean {
    // A saved record without a built provider means that the build is still to come. Before a load
    // has succeeded nothing counts as gone either.
    const isAwaited = !findLanguageModelProvider(reference) && savedLanguageModelsProviders.value.some(({ id }) => id === reference.providerId)
    return loadStatusState.value === 'success' && !isAwaited && !findIn(available.value, reference).model
  }

  function findCoreLanguageModel({ id, providerId }: Pick<ModelInfo, 'id' | 'providerId'>) {
    // The provider is looked up at each call, not when the function is made, so a provider that
    // has been rebuilt meanwhile is used.
    return (callSettings?: Record<string, unknown>): { coreLanguageModel?: LanguageModel, languageModelProvider?: LanguageModelProvider } => {
      const languageModelProvider = findLanguageModelProvider({ providerId })
      return { languageModelProvider, coreLanguageModel: languageModelProvider?.metadata.coreLanguageModel(id, callSettings) }
    }
  }

  /** The model, or else another one of the same provider; nothing if the provider is gone. */
  async function findOrReplace(wanted: ModelReference | null): Promise<RegistryModel | undefined> {
    if (!wanted)
      return undefined
    // Waits for this provider alone: the server of another one may not answer.
    await ensureInferenceProvidersReady(wanted.providerId)
    // Searched among the visible providers, so a hidden one is treated like one that is gone.
    const { provider, model } = findIn(visible.value, wanted)
    if (!provider || (model && isChatModel(model)))
      return model
    // Reached when the model is missing or cannot chat. If the provider has no chat model at all,
    // the wanted id is presumed to exist there.
    return findChatModel(provider.models) ?? presumeModel(provider, wanted.modelId)
  }

  // Waits for all providers, unlike `findOrReplace`, and so comes last in `loadActiveModel`.
  async function findFirst(): Promise<RegistryModel | undefined> {
    await ensureInferenceProvidersReady()
    return findChatModel(visible.value.flatMap(({ models }) => models))
  }

  /** The model of new conversations: the user's default, else the one that they have had so far. */
  async function loadActiveModel(): Promise<void> {
    await workspaces.ensureLoaded()
    const [chosen, last] = await Promise.all(
      [SETTINGS_KEYS.DEFAULT_MODEL, SETTINGS_KEYS.LAST_DEFAULT_MODEL].map(key => settings.findSettingAsJson<ModelReference | null>(key, null)),
    )
    // Tried one after the other: if the default's provider is gone, the last model is next, and
    // the first chat model of any visible provider stands in only when both fail.
    const model = await findOrReplace(chosen!) ?? await findOrReplace(last!) ?? await findFirst()
    activeModel.value = model
    // Saved only when it differs. If the default was not found and the last model was, nothing is
    // written; a default that differs from the last model becomes the new last one.
    if (model && (model.id !== last?.modelId || model.providerId !== last.providerId)) {
      (await settings.setSettingAsJson(SETTINGS_KEYS.LAST_DEFAULT_MODEL, { modelId: model.id, providerId: model.providerId })).unwrap(
        undefined,
        error => logError('The model of new conversations was not kept', error),
      )
    }
  }

  const isProviderHiddenForMe = (id: string): boolean =>
    hiddenForMe.value.includes(id) || Boolean(findLanguageModelProvider({ providerId: id })?.metadata.extras.hide)

  // Hiding concerns this user's own list, whereas showing may also have to change the record.
  // Errors thrown inside end up in the returned `Result`.
  function setProviderVisibilityForMe(id: string, isVisible: boolean): Promise<Result<boolean>> {
    return Result.from(async () => {
      // Older records were hidden for everybody.
      const { extras } = savedLanguageModelsProviders.value.find(record => record.id === id) ?? {}
      if (isVisible && extras?.hide)
        await Result.orThrow(changes.updateLanguageModelProvider(id, { extras: { ...extras, hide: false } }))
      // Repeats are dropped and the id is taken out before it may be added, so it occurs at most
      // once: hiding `a` in `['a', 'b', 'a']` gives `['b', 'a']`.
      const others = [...new Set(hiddenForMe.value)].filter(hidden => hidden !== id)
      hiddenForMe.value = isVisible ? others : [...others, id]
      await Result.orThrow(settings.setSettingAsJson(SETTINGS_KEYS.MODEL_SELECTOR_HIDDEN_PROVIDER_IDS, hiddenForMe.value))
      return true
    })
  }

  const getLanguageModelLogo = (providerId: string, modelId: string) => modelLogos.value[providerId]?.[modelId] ?? null

  async function updateLanguageModelLogo(providerId: string, modelId: string, logo?: string | null) {
    const saved = await saveLanguageModelConfig({ providerId, modelId, logo: logo ?? null })
    if (saved.isOk) {
      // Builds new objects, since `modelLogos` is shallow and a change in place would not be
      // noticed. A provider that loses its last logo loses its entry too: removing `m` from `{ p:
      // { m: 'x' } }` leaves `{}`.
      const { [modelId]: _, ...others } = modelLogos.value[providerId] ?? {}
      const { [providerId]: __, ...otherProviders } = modelLogos.value
      const logos = logo ? { ...others, [modelId]: logo } : others
      modelLogos.value = Object.keys(logos).length > 0 ? { ...otherProviders, [providerId]: logos } : otherProviders
    }
    return saved
  }

  // The reload is forced, because right after a load an ordinary one would be skipped as still
  // fresh.
  const changes = createProviderChanges({ saved: savedLanguageModelsProviders, reload: () => loadLanguageModels(true) })
  const { refreshModels, hasFailed } = createModelsRefresh({
    saved: savedLanguageModelsProviders,
    update: changes.updateLanguageModelProvider,
    reload: () => loadLanguageModels(true),
  })

  return {
    loadStatusState,
    savedLanguageModelsProviders,
    availableLanguageModelInferenceProviders: available,
    visibleLanguageModelInferenceProviders: visible,
    isBuildingProviders: builds.isBuilding,
    activeModel,
    loadLanguageModels,
    ensureInferenceProvidersReady,
    untilProviderMoved,
    loadActiveModel,
    findLanguageModelProvider,
    findCoreLanguageModel,
    // Finds models of hidden providers too; the visible variant below does not.
    findModelAndProvider: (reference: ModelReference) => findIn(available.value, reference),
    isModelGone,
    findVisibleModelAndProvider: (reference: ModelReference) => findIn(visible.value, reference),
    ...changes,
    setProviderVisibilityForMe,
    isProviderHiddenForMe,
    updateLanguageModelLogo,
    getLanguageModelLogo,
    hasCustomModelLogo: (providerId: string, modelId: string) => getLanguageModelLogo(providerId, modelId) !== null,
    /** Providers whose servers did not answer when they were last asked for their models. */
    findUnansweredProviders: () => savedLanguageModelsProviders.value.filter(({ id }) => isSilent(id) || hasFailed(id)),
    // The load comes first, so that the servers are asked on the basis of the current records. Its
    // flag also tells `refreshModels` whether the user wanted this.
    async refreshLocalFetchableProviderModels({ reloadProviders = true } = {}) {
      if (reloadProviders)
        await loadLanguageModels(true)
      // Only the user's own button loads the providers anew.
      return refreshModels(reloadProviders)
    },
    pairWithHalyx,
  }
})
