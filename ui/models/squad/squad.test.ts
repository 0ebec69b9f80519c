/*
 * Tests the assignments of models to background tasks and the reading of an icon from a model's
 * answer. Settings go through a test database, while the registry and the streaming call are
 * replaced: the set of listed ids decides which models exist, and the answer variable is what the
 * model says.
 */
import type { MessageStreamingOptions } from '../call/useMessageStreaming.ts'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { useModelSquadStore } from './modelSquadStore.ts'
import { useIconFinder } from './useIconFinder.ts'

/**
 * Read only when a mocked function is called. Vitest moves vi.mock above the imports, so using it
 * directly in the factory would fail.
 */
const listed = new Set(['known'])
vi.mock('../registry/languageModelsRegistryStore.ts', () => ({
  useLanguageModelsRegistryStore: () => ({
    findModelAndProvider: ({ modelId }: { modelId: string }) => listed.has(modelId) ? { model: {}, provider: {} } : {},
    // Getting the providers ready makes one more model known, as when a server answers late.
    ensureInferenceProvidersReady: async () => void listed.add('of a slow server'),
  }),
}))

/** What the model answers. */
let answer: string
vi.mock('../call/useMessageStreaming.ts', () => ({
  useMessageStreaming: () => ({
    async start(_: unknown, { onGenerate }: MessageStreamingOptions) {
      onGenerate!({ status: 'finishedStreaming', refId: '', parts: [{ type: 'text', text: answer }] })
    },
  }),
}))

// A new database and a new Pinia for each test keep stored settings and store instances from
// carrying over.
beforeEach(async () => {
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
})

const model = (id: string) => ({ id, providerId: 'p' })

it('keeps one model a task, and tells a removed one from none', async () => {
  const squad = useModelSquadStore()
  await squad.saveModelSquadAssignment({ task: 'piiScrubbing', modelInfo: model('removed') })
  await squad.saveModelSquadAssignment({ task: 'iconFinder', modelInfo: model('known') })
  expect(await squad.findModelSquadAssignmentWithValidation('piiScrubbing')).toEqual({ assignment: undefined, hadInvalidAssignment: true })
  expect(await squad.findModelSquadAssignmentWithValidation('promptsStudio')).toEqual({ assignment: undefined, hadInvalidAssignment: false })
  expect(await squad.findPIIScrubbingModel()).toMatchObject({ isErr: true })

  await squad.saveModelSquadAssignment({ task: 'piiScrubbing', modelInfo: model('known') })
  // Saving piiScrubbing a second time replaced its entry in place: there are still two, in the old
  // order.
  expect((await squad.fetchModelSquadAssignments()).map(({ task }) => task)).toEqual(['piiScrubbing', 'iconFinder'])
  expect(await squad.findPIIScrubbingModel()).toMatchObject({ value: model('known') })
  // This model is unknown at the first check and is found only because the lookup waits for the
  // provider and checks again.
  await squad.saveModelSquadAssignment({ task: 'piiScrubbing', modelInfo: model('of a slow server') })
  expect(await squad.findPIIScrubbingModel()).toMatchObject({ value: model('of a slow server') })

  // A setting that cannot be parsed reads as no assignments instead of throwing.
  await useSettingsStore().setSetting('modelSquad.assignments', 'no JSON')
  expect(await squad.fetchModelSquadAssignments()).toEqual([])
})

it.each([
  [' tabler:folder\n', 'tabler:folder', null],
  ['Here: **tabler:folder|Folder**', 'tabler:folder', null],
  ['a folder', null, 'Invalid icon returned'],
])('takes the answer "%s" for the icon %s', async (text, icon, problem) => {
  answer = text
  const finder = useIconFinder()
  const modelInfo = model('known')
  await finder.findIcon({ userInput: 'Papers', modelInfo })
  expect([finder.selectedIcon.value, finder.error.value, finder.isGenerating.value]).toEqual([icon, problem, false])
  // The finder must leave the caller's model info unchanged.
  expect(modelInfo).toEqual(model('known'))
})
