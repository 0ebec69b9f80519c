/*
 * Keeps the environments in memory and fills their variables into texts. Changes go through
 * `inTurn`, which loads the stored config first if need be, and mostly through `change`, which
 * stores the new config before showing it; copying and restoring store it themselves and then load
 * again. A change of the encryption status puts the defaults back and starts a new load.
 * Substitution reads only the memory, so `ensureLoaded` has to run before the user's variables can
 * take part.
 */
import type { Environment, EnvironmentConfig, EnvironmentVariable } from './environmentConfig.ts'
import { useEventBus } from '@vueuse/core'
import { defineStore } from 'pinia'
import { computed, ref } from 'vue'
import { createOrder } from '#shared/createOrder.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { logDebug, logError, logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { formatDateParts } from '#ui/core/texts/formatDateParts.ts'
import { BASE_VORN_ENVIRONMENT_ID, copyEnvironment, defaultEnvironmentConfig, loadEnvironmentConfig, replaceEnvironmentsFromFile, saveEnvironmentConfig } from './environmentConfig.ts'
import { substituteEnvVars as substitute } from './substituteEnvVars.ts'

/** Named sets of variables that the user's settings refer to; one set is active. */
export const useEnvironmentsStore = defineStore('environmentsStore', () => {
  // The defaults stand here until a load succeeds; `isLoaded` tells the two states apart, and
  // nothing may be saved on top of them before that.
  const environmentConfig = ref<EnvironmentConfig>(defaultEnvironmentConfig())
  const isLoaded = ref(false)
  let whyNotLoaded: Error | undefined

  const availableEnvironments = computed(() => environmentConfig.value.environments)
  // Without an active id the first environment counts as active. An id that matches none gives
  // undefined, and then no variables are filled in.
  const activeEnvironment = computed(() => {
    const { activeId, environments } = environmentConfig.value
    return activeId === undefined ? environments[0] : environments.find(({ id }) => id === activeId)
  })

  // Reads the storage even when something is loaded already. A failure leaves the shown config as
  // it was and `isLoaded` false, so the next `ensureLoaded` tries again.
  async function load(): Promise<void> {
    logDebug('storeEnvironments: forceLoadEnvironmentConfig')
    const loaded = await loadEnvironmentConfig()
    isLoaded.value = loaded.isOk
    if (loaded.isOk)
      environmentConfig.value = loaded.value
    else
      logError('storeEnvironments: forceLoadEnvironmentConfig', whyNotLoaded = loaded.error)
  }

  // Answers false when there was nothing to do. It does not throw when the load fails, so a caller
  // that depends on the data must look at `isLoaded` afterwards.
  async function ensureLoaded(): Promise<false | void> {
    if (isLoaded.value)
      return false
    await load()
  }

  // The variables of a locked workspace leave the memory, and come back when it is unlocked.
  useEventBus(BUS_MESSAGES.SYNC_ENCRYPTION_STATUS).on(() => {
    isLoaded.value = false
    // Happens before the load, which fails while the stored row cannot be decrypted; the defaults
    // then stay.
    environmentConfig.value = defaultEnvironmentConfig()
    void load()
  })

  const inOrder = createOrder()

  /** Each change starts from what the one before it has left. On top of what was never read it would replace the stored environments. */
  function inTurn<T>(run: () => Promise<Result<T>>): Promise<Result<T>> {
    // The load belongs to the turn, so `run` can rely on the stored config being in memory.
    return inOrder(async () => {
      await ensureLoaded()
      return isLoaded.value ? run() : Result.err<T>(whyNotLoaded)
    })
  }

  /** What could not be stored does not show either: it would be gone after a restart. */
  async function change<T>(changes: Partial<EnvironmentConfig>, answer: T): Promise<Result<T>> {
    // Fields that are not among the changes keep their value: `{ activeId }` leaves the
    // environments alone, and `{ environments }` the active id.
    const next = { ...environmentConfig.value, ...changes }
    const saved = await saveEnvironmentConfig(next)
    if (saved.isErr)
      return Result.err(saved.error)
    environmentConfig.value = next
    return Result.ok(answer)
  }

  const setActiveEnvironment = (id: string): Promise<Result<Environment>> => inTurn(async () => {
    const environment = availableEnvironments.value.find(other => other.id === id)
    if (!environment)
      return Result.err(new Error('Active environment not found'))
    return change({ activeId: id }, environment)
  })

  const saveEnvironment = (environment: Environment): Promise<Result<Environment>> => inTurn(async () => {
    const exists = availableEnvironments.value.some(({ id }) => id === environment.id)
    // A known id is replaced in its place, so the order stays; a new one goes to the end.
    const environments = exists
      ? availableEnvironments.value.map(other => other.id === environment.id ? environment : other)
      : [...availableEnvironments.value, environment]
    return change({ environments }, environment)
  })

  const cloneEnvironment = ({ id }: Environment): Promise<Result<Environment>> => inTurn(async () => {
    const copy = await copyEnvironment(environmentConfig.value, id)
    // `copyEnvironment` has written to the storage only, so the memory has to catch up. The copy
    // is answered even if this load fails.
    if (copy.isOk)
      await load()
    return copy
  })

  const restoreEnvironmentsFromFile = (file: Blob): Promise<Result<EnvironmentConfig>> => inTurn(async () => {
    const restored = await replaceEnvironmentsFromFile(file)
    if (restored.isOk)
      await load()
    return restored
  })

  const deleteEnvironments = (ids: string[]): Promise<Result<Environment[]>> => inTurn(async () => {
    const isDeleted = ({ id }: Environment) => ids.includes(id) && id !== BASE_VORN_ENVIRONMENT_ID
    const remaining = availableEnvironments.value.filter(environment => !isDeleted(environment))
    logDebug('storeEnvironments: deleteEnvironments', ids)
    // Equal lengths mean that the ids were unknown or the base one, and nothing is written.
    if (remaining.length === availableEnvironments.value.length)
      return Result.err(new Error('No environments to delete'))
    const { activeId } = environmentConfig.value
    const isActiveLeft = activeId === undefined || remaining.some(({ id }) => id === activeId)
    // With base, `a` and `b`, deleting the active `a` makes the base active, as the first one
    // left. An undefined active id stays undefined.
    return change({ environments: remaining, activeId: isActiveLeft ? activeId : remaining[0]?.id ?? BASE_VORN_ENVIRONMENT_ID }, remaining)
  })

  /** The active environment's variables, the base ones and the built-in ones; the first of a name wins. */
  function getCombinedEnvVars(): EnvironmentVariable[] {
    const active = activeEnvironment.value
    if (!active) {
      logWarn('storeEnvironments: substituteEnvVars: no active environment found')
      return []
    }
    const base = availableEnvironments.value.find(({ id }) => id === BASE_VORN_ENVIRONMENT_ID)
    const { date, dateTime, timeZone } = formatDateParts(new Date())
    // The order decides which value wins. When the base environment is active its variables are
    // listed twice, and the filter below drops the second set.
    const variables = [
      ...active.variables,
      ...base?.variables ?? [],
      { key: 'ENVIRONMENT_NAME', value: active.name },
      { key: 'LOCAL_DATE', value: date },
      { key: 'LOCAL_DATE_TIME', value: dateTime },
      { key: 'LOCAL_TIMEZONE', value: timeZone },
    ]
    const seen = new Set<string>()
    // `add` answers the set itself, which is truthy, so the first of a name passes. After
    // `API_KEY`, a later `api_key` is dropped.
    return variables.filter(({ key }) => !seen.has(key.toLowerCase()) && seen.add(key.toLowerCase()))
  }

  return {
    environmentConfig,
    activeEnvironment,
    availableEnvironments,
    ensureLoaded,
    setActiveEnvironment,
    saveEnvironment,
    cloneEnvironment,
    restoreEnvironmentsFromFile,
    deleteEnvironments,
    getCombinedEnvVars,
    // A text without a reference, null or undefined gets an empty list, which spares the merging
    // and its warning about a missing active environment.
    substituteEnvVars: <T extends string | null | undefined>(text: T) => substitute(text, text?.includes('{VORN_') ? getCombinedEnvVars() : []),
  }
})
