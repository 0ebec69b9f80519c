import type { EngineServiceAction } from '#shared/engines/engineSetup.ts'
import type { LlamaCppModelConfigs, LlamaCppServiceConfig, LlamaCppServiceInfo } from '#shared/engines/llamaCpp.ts'
import { promiseTimeout } from '@vueuse/core'
import { defineStore } from 'pinia'
import { computed, ref, shallowRef } from 'vue'
import { LLAMACPP_IPC_CHANNELS } from '#shared/channels/llamaCpp.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'

const LOOK_AGAIN_MS = 300

type Action = EngineServiceAction['action']
type Work = Action | 'save' | 'remove'

/** The llama.cpp server of this machine: what it does, and how it is set. */
export const useLlamaCppServiceStore = defineStore('llamaCppService', () => {
  const info = shallowRef<LlamaCppServiceInfo>()
  /** What the server was told to do and has not done yet. */
  const work = ref<Work>()
  /** Why it does not run, in the desktop process's words. */
  const problem = ref('')

  const isInstalled = computed(() => Boolean(info.value?.serviceVersion))
  const isRunning = computed(() => info.value?.serviceStatus === 'running')

  /** Answers may overtake each other; the one that was asked for last holds. */
  let asked = 0
  let shown = 0
  function take(next: LlamaCppServiceInfo, question = ++asked): void {
    if (question < shown)
      return
    shown = question
    if (next.serviceStatus === 'running' && !isRunning.value)
      problem.value = ''
    info.value = next
  }

  async function refresh(): Promise<Result<LlamaCppServiceInfo>> {
    const question = ++asked
    const answer = await Result.from(async () => {
      const { status, data, message } = await requireDesktopApi().get(LLAMACPP_IPC_CHANNELS.GET_LLAMACPP_INFO)
      if (status !== 200 || !data)
        throw new Error(message ?? 'Unexpected status while fetching LLaMA.cpp service info')
      return data
    })
    if (answer.isErr)
      logError('Error while fetching LLaMA.cpp service info', answer.error)
    else
      take(answer.value, question)
    return answer
  }

  async function ensureLlamaCppInfoLoaded(): Promise<void> {
    if (!info.value)
      await refresh()
  }

  /** One thing at a time: the buttons wait for it, and so do prompts. */
  let current: Promise<unknown> = Promise.resolve()
  async function perform<T>(kind: Work, run: () => Promise<T>): Promise<Result<T>> {
    if (work.value)
      return Result.err(new Error('LLaMA.cpp Service is busy'))
    work.value = kind
    const done = Result.from(run)
    current = done
    const result = await done
    work.value = undefined
    return result
  }

  /** A failure says in the desktop process's own words why, such as a port that another program has. */
  async function orProblem(run: () => Promise<undefined>): Promise<undefined> {
    problem.value = ''
    const done = await Result.from(run)
    if (done.isErr) {
      logError('LLaMA.cpp Service:', done.error)
      await refresh()
      problem.value = done.error.message
    }
    return done.unwrap()
  }

  const performServiceAction = (action: Action) => perform(action, () => orProblem(async () => {
    const { status, data, message } = await requireDesktopApi().sendAndReceive(LLAMACPP_IPC_CHANNELS.PERFORM_SERVICE_ACTION, { action })
    if (status !== 200)
      throw new Error(message ?? `Unexpected status while performing LLaMA.cpp service action: ${action}`)
    if (data)
      take(data)
    else
      await refresh()
    return undefined
  }))

  async function save(request: Promise<{ status: number, message?: string, data?: LlamaCppServiceInfo }>, failure: string): Promise<undefined> {
    const { status, message, data } = await request
    if (status !== 200 || !data)
      throw new Error(message ?? failure)
    take(data)
    return undefined
  }

  /** The server starts again with them. They are kept also where it cannot. */
  const updateServiceConfigs = (configs: LlamaCppServiceConfig) => perform('save', () => orProblem(() =>
    save(requireDesktopApi().sendAndReceive(LLAMACPP_IPC_CHANNELS.UPDATE_SERVICE_CONFIGS, configs), 'Unexpected status while updating LLaMA.cpp service config')))

  /** The server reads them while it runs, so nobody waits for it. */
  const updateModelConfigs = (configs: LlamaCppModelConfigs) => Result.from(() =>
    save(requireDesktopApi().sendAndReceive(LLAMACPP_IPC_CHANNELS.UPDATE_MODEL_CONFIGS, configs), 'Unexpected status while updating LLaMA.cpp model config'))

  const updateModelsPath = (path: string) => perform('save', async () => {
    const { status } = await requireDesktopApi().sendAndReceive(LLAMACPP_IPC_CHANNELS.UPDATE_MODELS_PATH, { path })
    if (status !== 200)
      throw new Error('Unexpected status while updating LLaMA.cpp models path')
    await refresh()
  })

  const removeService = () => perform('remove', async () => {
    const { status, message } = await requireDesktopApi().get(LLAMACPP_IPC_CHANNELS.REMOVE_SERVICE)
    if (status !== 200)
      throw new Error(message ?? 'Failed to remove LLaMA.cpp service')
    problem.value = ''
    await refresh()
  })

  /** The desktop process starts the server by itself, beside the page; it says so only when it is asked. */
  async function awaitOwnStart(): Promise<void> {
    while (info.value?.isStarting && !work.value) {
      await promiseTimeout(LOOK_AGAIN_MS)
      if ((await refresh()).isErr)
        return
    }
  }

  return {
    info,
    work,
    problem,
    isInstalled,
    isRunning,
    refresh,
    ensureLlamaCppInfoLoaded,
    performServiceAction,
    updateServiceConfigs,
    updateModelConfigs,
    updateModelsPath,
    removeService,
    /** Ends when the server has started, restarted or failed to. */
    async untilSettled(): Promise<void> {
      await current
      await refresh()
      await awaitOwnStart()
    },
  }
})
