import type { StandIn } from '#test/world/standIn.ts'
import { createPinia, setActivePinia } from 'pinia'
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { createTestModelProvider } from '#test/testModelProvider.ts'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { runningJobs } from '#ui/core/background/jobs.ts'
import { saveNewPromptsLibraryPrompt } from '#ui/data/prompts/prompts.ts'
import { createPromptVersion } from '#ui/data/prompts/promptVersions.ts'
import { useLiveRunsStore } from './liveRunsStore.ts'
import { usePromptTestRunStore } from './testRunStore.ts'

/**
 * Assigned in beforeAll. The mock below may refer to it because its functions read it only when
 * they are called.
 */
let provider: ReturnType<typeof createTestModelProvider>
vi.mock('#ui/models/registry/languageModelsRegistryStore.ts', () => ({
  useLanguageModelsRegistryStore: () => ({
    untilProviderMoved: async () => {},
    ensureInferenceProvidersReady: async () => {},
    // An unknown id such as 'm-gone' gives a provider but an undefined model.
    findModelAndProvider: ({ modelId }: { modelId: string }) => ({ provider, model: provider.models.find(({ id }) => id === modelId) }),
    findCoreLanguageModel: ({ id }: { id: string }) => () => ({ coreLanguageModel: provider.metadata.coreLanguageModel(id), languageModelProvider: provider }),
  }),
}))
vi.mock('#ui/models/usage/insightsLanguageModelUsageStore.ts', () => ({ useInsightsLanguageModelUsageStore: () => ({ saveInsightsLanguageModelUsage: () => {} }) }))

let server: StandIn
beforeAll(async () => {
  // The server has to run first, since the provider needs its address.
  server = await startOpenAICompatible()
  provider = createTestModelProvider({ address: server.address, models: { 'm-ok': {}, 'm-slow': {}, 'm-error': {}, 'm-empty': {} } })
})
beforeEach(async () => {
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
})
afterAll(() => server.stop())

const model = (id: string, modelParams = {}) => ({ id, providerId: 'record', modelParams })

async function ask() {
  await saveNewPromptsLibraryPrompt([{ id: 'p', title: 'P', text: 'Hi {{name}}' }])
  const version = (await createPromptVersion({ promptId: 'p', title: 'P', text: 'Hi {{name}}' })).unwrap()
  // The variables are already filled in here. The system prompt is switched on but blank, to cover
  // that case as well.
  return { promptId: 'p', version, resolvedPrompt: 'Hi Ann', variableValues: { name: 'Ann' }, systemPrompt: ' ', isSystemPromptOn: true }
}

it('runs models side by side, and one that fails or never ends leaves the others alone', async () => {
  const live = useLiveRunsStore()
  // Not awaited, since 'm-slow' does not end by itself. The batch and its jobs are set up before
  // the first await inside start, so both can be read right away.
  const ended = live.start([model('m-ok', { temperature: 0.2 }), model('m-slow'), model('m-error'), model('m-gone'), model('m-empty')], await ask())
  const [ok, slow, failing, gone, empty] = live.batchOf('p')!.runs
  expect(runningJobs.value).toHaveLength(5)
  // Leaves out the slow run: the other four must end while it is still going.
  await vi.waitFor(() => expect([ok, failing, gone, empty].some(run => run!.isRunning)).toBe(false), { timeout: 10_000 })
  // Waits for some text, so that stopping has a partial reply to keep.
  await vi.waitFor(() => expect(slow!.output).toContain('One'))
  live.stop(slow!)
  // Resolves only now, as start waits for all five runs, the stopped one included.
  await ended
  // Only the temperature was asked for; the 2048 is filled in by callParamsOf.
  expect(ok).toMatchObject({ output: 'You said: Hi Ann', error: undefined, inputTokens: 11, temperature: 0.2, maxTokens: 2048 })
  expect(slow).toMatchObject({ output: expect.stringContaining('One'), error: 'Generation was cancelled' })
  expect(failing).toMatchObject({ output: expect.stringContaining('This will not'), error: expect.stringContaining('run out of memory') })
  expect(gone).toMatchObject({ error: expect.stringContaining('Model provider not found'), latencyMs: 0 })
  // An empty reply is turned into undefined, so it does not look like an answer.
  expect(empty).toMatchObject({ output: undefined, error: 'The model answered nothing' })
  // A blank system prompt is stored as it was and not sent.
  expect(server.requests.find(({ body }) => body?.model === 'm-ok')!.body.messages).toEqual([{ role: 'user', content: 'Hi Ann' }])
})

it('fills in the variables of the environment as a chat does, and does not store them', async () => {
  const live = useLiveRunsStore()
  await live.start([model('m-ok')], { ...await ask(), resolvedPrompt: 'Hi {VORN_ENVIRONMENT_NAME}', systemPrompt: 'In {VORN_ENVIRONMENT_NAME}' })
  // Looks at the latest request: neither the prompt nor the system prompt may still contain a
  // placeholder.
  expect(JSON.stringify(server.requests.at(-1)!.body.messages)).not.toContain('VORN_')
  // The run keeps the text as it was before filling in.
  expect(live.batchOf('p')!.runs[0]!.resolvedPrompt).toBe('Hi {VORN_ENVIRONMENT_NAME}')
})

it('saves a run with the model and values that it was asked with, once', async () => {
  const live = useLiveRunsStore()
  const saved = usePromptTestRunStore()
  const request = await ask()
  await live.start([model('m-ok')], request)
  // Replaces the object on the request. The run took over the old one when it was created, so it
  // still says 'Ann'.
  request.variableValues = { name: 'Bob' }
  const [run] = live.batchOf('p')!.runs
  // The second call finds the first one's promise and shares it, so only one row is written.
  const [id, again] = (await Promise.all([live.save(run!), live.save(run!)])).map(saved => saved.unwrap()) as [string, string]
  // This later call no longer finds a promise and gets the id from the run's savedId.
  expect([again, (await live.save(run!)).unwrap()]).toEqual([id, id])
  expect(saved.runsOf('p')).toMatchObject([{ id, modelId: 'm-ok', variableValues: { name: 'Ann' }, output: 'You said: Hi Ann', systemPromptEnabled: true, version: { versionNumber: 1 } }])

  // Replaces the batch, so its first run is now a new one with nothing saved.
  await live.start([model('m-ok')], request)
  const other = (await live.save(live.batchOf('p')!.runs[0]!)).unwrap()
  await saved.saveComparisons('p', [{ promptId: 'p', firstRunId: id, secondRunId: other, outcome: 'first', isBlind: true }])
  // Takes the comparison along, since that names the removed run: after reloading, one run and no
  // comparison are left.
  await saved.removeTestRuns('p', [other])
  await saved.loadTestRuns('p')
  expect([saved.runsOf('p').length, saved.comparisonsOf('p').length]).toEqual([1, 0])

  // The run's row is gone, so the run can be saved, and judged, once more.
  live.forgetSaved('p', [other])
  // If savedId were still set, save would answer the old id without writing a row.
  expect((await live.save(live.batchOf('p')!.runs[0]!)).unwrap()).not.toBe(other)
  expect(saved.runsOf('p')).toHaveLength(2)
})
