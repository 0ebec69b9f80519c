import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { PromptVersionRow } from '#ui/data/schema/schema.ts'
import type { NewPromptTestRun, PromptTestRun } from './testRunRows.ts'
import { defineStore } from 'pinia'
import { onScopeDispose, reactive, ref } from 'vue'
import { runJob } from '#ui/core/background/jobs.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { callParamsOf, runPrompt } from './runPrompt.ts'
import { usePromptTestRunStore } from './testRunStore.ts'

export const MAX_RUNS = 8

/** A reply of a model to a prompt, saved or not. */
export interface ShownRun extends NewPromptTestRun {
  id: string
  version?: PromptVersionRow | null
  notes?: string | null
  /** Only saved runs have a date. */
  createdAt?: string
}

/** A run that was just started. It keeps its prompt and settings, whatever the user chooses afterwards. */
export interface LiveRun extends ShownRun {
  isRunning: boolean
  startedAt: number
  /** The id of the stored run. */
  savedId?: string
}

interface RunRequest {
  promptId: string
  version: PromptVersionRow
  resolvedPrompt: string
  variableValues: Record<string, string>
  systemPrompt: string
  isSystemPromptOn: boolean
}

interface RunBatch { isBlind: boolean, runs: LiveRun[] }

function shuffled<T>(items: T[]): T[] {
  return items.map(item => ({ item, place: Math.random() })).sort((a, b) => a.place - b.place).map(({ item }) => item)
}

/** The latest runs of each prompt. They go on while another prompt or page is open. */
export const useLiveRunsStore = defineStore('promptLiveRunsStore', () => {
  const registry = useLanguageModelsRegistryStore()
  const batches = ref(new Map<string, RunBatch>())
  const stoppers = new Map<string, AbortController>()
  const savings = new Map<string, Promise<Result<string>>>()

  const batchOf = (promptId: string): RunBatch | undefined => batches.value.get(promptId)
  const stop = ({ id }: LiveRun): void => stoppers.get(id)?.abort()
  const stopAll = (promptId: string): void => batchOf(promptId)?.runs.forEach(stop)

  function clear(promptId: string): void {
    stopAll(promptId)
    batches.value.delete(promptId)
  }
  onScopeDispose(onDeleted('prompt', ids => ids.forEach(clear)))

  function createRun(modelInfo: ModelInfo, { version, systemPrompt, isSystemPromptOn, ...request }: RunRequest): LiveRun {
    const { temperature, maxOutputTokens } = callParamsOf(modelInfo)
    const { model } = registry.findModelAndProvider({ modelId: modelInfo.id, providerId: modelInfo.providerId })
    return reactive({
      ...request,
      id: generateId(),
      version,
      versionId: version.id,
      modelId: modelInfo.id,
      modelName: model?.name || modelInfo.id,
      providerId: modelInfo.providerId,
      temperature,
      maxTokens: maxOutputTokens,
      systemPromptEnabled: isSystemPromptOn,
      systemPrompt: isSystemPromptOn ? systemPrompt : undefined,
      isRunning: true,
      startedAt: Date.now(),
    })
  }

  async function perform(run: LiveRun, modelInfo: ModelInfo): Promise<void> {
    const stopper = new AbortController()
    stoppers.set(run.id, stopper)
    // The page itself shows the reply. The job only asks before the page is left.
    await runJob({ name: t('promptStudio.runs.job', { model: run.modelName }), isQuiet: true }, async ({ signal }) => {
      const { output, error, latencyMs, inputTokens, outputTokens } = await runPrompt(
        { modelInfo, prompt: run.resolvedPrompt, systemPrompt: run.systemPrompt ?? undefined },
        { signal: AbortSignal.any([signal, stopper.signal]), onText: text => run.output = text },
      )
      Object.assign(run, { output: output || undefined, error, latencyMs, inputTokens, outputTokens, isRunning: false })
    })
    stoppers.delete(run.id)
  }

  function store(run: LiveRun): Promise<Result<string>> {
    return Result.from(async () => {
      if (run.savedId)
        return run.savedId
      const { id, version, notes, isRunning, startedAt, savedId, ...row } = run
      const saved = (await usePromptTestRunStore().saveTestRun(row)).unwrap()
      return run.savedId = saved.id
    })
  }

  return {
    batchOf,
    stop,
    stopAll,
    clear,
    /** Runs the prompt on all models at once. Replaces the prompt's earlier runs; resolves when all have ended. */
    async start(models: readonly ModelInfo[], request: RunRequest, isBlind = false): Promise<void> {
      stopAll(request.promptId)
      const started = models.slice(0, MAX_RUNS).map(modelInfo => ({ modelInfo, run: createRun(modelInfo, request) }))
      const runs = started.map(({ run }) => run)
      batches.value.set(request.promptId, { isBlind, runs: isBlind ? shuffled(runs) : runs })
      await Promise.all(started.map(({ run, modelInfo }) => perform(run, modelInfo)))
    },
    reveal(promptId: string): void {
      const batch = batchOf(promptId)
      if (batch)
        batch.isBlind = false
    },
    /** Shows a saved run again, as the last one. */
    show({ promptId, ...run }: PromptTestRun): void {
      stopAll(promptId)
      batches.value.set(promptId, { isBlind: false, runs: [{ ...run, promptId, isRunning: false, startedAt: 0, savedId: run.id }] })
    },
    /** After saved runs were deleted, they can be saved again. */
    forgetSaved(promptId: string, ids: readonly string[]): void {
      for (const run of batchOf(promptId)?.runs ?? []) {
        if (run.savedId && ids.includes(run.savedId))
          run.savedId = undefined
      }
    },
    /** Answers the id of the stored run. A run that is being saved is not saved again. */
    save(run: LiveRun): Promise<Result<string>> {
      const saving = savings.get(run.id) ?? store(run).finally(() => savings.delete(run.id))
      savings.set(run.id, saving)
      return saving
    },
  }
})
