import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import type { EngineServiceAction } from '#shared/engines/engineSetup.ts'
import { promiseTimeout } from '@vueuse/core'
import { computed, ref, shallowRef } from 'vue'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'

const LOOK_AGAIN_MS = 300

type Action = EngineServiceAction['action']
type Work = Action | 'save' | 'remove'

interface EngineInfo { serviceStatus: 'running' | 'stopped', isStarting?: true }

/** How the desktop process is asked. */
interface EngineRequests<Info, Configs> {
  getInfo: () => Promise<IpcStatusResult<Info>>
  performServiceAction: (request: EngineServiceAction) => Promise<IpcStatusResult<Info>>
  updateServiceConfigs: (configs: Configs) => Promise<IpcStatusResult<Info>>
  updateModelsPath: (request: { path: string }) => Promise<IpcStatusResult>
  removeService: () => Promise<IpcStatusResult>
}

/** An engine of this machine: what it does, and how it is set. Belongs into a store, which adds what only this engine has. */
export function createEngineService<Info extends EngineInfo, Configs>(name: string, requests: EngineRequests<Info, Configs>) {
  const info = shallowRef<Info>()
  /** What the engine was told to do and has not done yet. */
  const work = ref<Work>()
  /** Why the engine does not run, in the desktop process's words. */
  const problem = ref('')
  const isRunning = computed(() => info.value?.serviceStatus === 'running')

  /** Answers may overtake each other; the one that was asked for last holds. */
  let asked = 0
  let shown = 0
  function take(next: Info, question = ++asked): void {
    if (question < shown)
      return
    shown = question
    if (next.serviceStatus === 'running' && !isRunning.value)
      problem.value = ''
    info.value = next
  }

  async function refresh(): Promise<Result<Info>> {
    const question = ++asked
    const answer = await Result.from(async () => {
      const { status, data, message } = await requests.getInfo()
      if (status !== 200 || !data)
        throw new Error(message ?? `Unexpected status while fetching ${name} service info`)
      return data
    })
    if (answer.isErr)
      logError(`Error while fetching ${name} service info`, answer.error)
    else
      take(answer.value, question)
    return answer
  }

  async function ensureInfoLoaded(): Promise<void> {
    if (!info.value)
      await refresh()
  }

  /** The engine does one thing at a time; buttons and prompts wait for its end. */
  let current: Promise<unknown> = Promise.resolve()
  async function perform<T>(kind: Work, run: () => Promise<T>): Promise<Result<T>> {
    if (work.value)
      return Result.err(new Error(`${name} Service is busy`))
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
      logError(`${name} Service:`, done.error)
      await refresh()
      problem.value = done.error.message
    }
    return done.unwrap()
  }

  const performServiceAction = (action: Action) => perform(action, () => orProblem(async () => {
    const { status, data, message } = await requests.performServiceAction({ action })
    if (status !== 200)
      throw new Error(message ?? `Unexpected status while performing ${name} service action: ${action}`)
    if (data)
      take(data)
    else
      await refresh()
    return undefined
  }))

  async function save(request: Promise<IpcStatusResult<Info>>): Promise<undefined> {
    const { status, message, data } = await request
    if (status !== 200 || !data)
      throw new Error(message ?? `Unexpected status while updating the settings of ${name}`)
    take(data)
    return undefined
  }

  /** The engine restarts with the new settings, which are kept even if it cannot. */
  const updateServiceConfigs = (configs: Configs) => perform('save', () => orProblem(() => save(requests.updateServiceConfigs(configs))))

  const updateModelsPath = (path: string) => perform('save', async () => {
    const { status } = await requests.updateModelsPath({ path })
    if (status !== 200)
      throw new Error(`Unexpected status while updating ${name} models path`)
    await refresh()
  })

  const removeService = () => perform('remove', async () => {
    const { status, message } = await requests.removeService()
    if (status !== 200)
      throw new Error(message ?? `Failed to remove ${name} service`)
    problem.value = ''
    await refresh()
  })

  /** Waits while the desktop process starts the engine on its own, which no event tells. */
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
    isRunning,
    refresh,
    ensureInfoLoaded,
    /** For settings that do not interrupt the engine. */
    save,
    performServiceAction,
    updateServiceConfigs,
    updateModelsPath,
    removeService,
    /** Ends when the engine has started, restarted or failed to. Returns whether it had to wait for any of this. */
    async untilSettled(): Promise<boolean> {
      const isWorking = work.value !== undefined
      await current
      await refresh()
      const isStarting = info.value?.isStarting === true
      await awaitOwnStart()
      return isWorking || isStarting
    },
  }
}
