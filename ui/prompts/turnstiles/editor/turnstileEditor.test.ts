// @vitest-environment happy-dom
import type { EditableTurnstile } from './turnstileDraft.ts'
import { flushPromises } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { currentChoice } from '#ui/context/selector/choosing.ts'
import { Result } from '#ui/core/result.ts'
import { fetchLanguageModelConfig } from '#ui/data/modelConfigs/modelConfigs.ts'
import { loopDepths } from './turnstileDraft.ts'
import { useTurnstileEditor } from './useTurnstileEditor.ts'

// Replaced so that a test can hold back the answers to a model lookup and decide in which order
// they arrive.
vi.mock('#ui/data/modelConfigs/modelConfigs.ts', () => ({ fetchLanguageModelConfig: vi.fn() }))
/**
 * Mock factories are moved above the imports, so the object that they hand out has to be created
 * up there as well.
 */
const toast = vi.hoisted(() => ({ add: vi.fn() }))
vi.mock('#ui/core/notices/toast.ts', () => ({ useAppToast: () => toast }))

beforeEach(() => {
  setActivePinia(createPinia())
  // This storage stays empty whatever is written, so a draft that comes back within a test cannot
  // have come from it.
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {}, removeItem() {} })
  // One toast object serves all tests, and one of them reads its first call, so earlier calls have
  // to go.
  toast.add.mockClear()
})

/**
 * Runs the editor without a component. The scope gives its watchers and its dispose hook an owner,
 * and saving writes back to the ref, so the editor sees its turnstile change as it would under a
 * real parent.
 */
function edit(stored: EditableTurnstile) {
  const turnstile = ref(stored)
  const onSave = vi.fn(saved => (turnstile.value = saved))
  const editor = effectScope().run(() => useTurnstileEditor(() => turnstile.value, onSave))!
  return { ...editor, onSave, turnstile }
}

it('knows whether anything has changed', async () => {
  const { draft, isDirty, add, remove, saveChanges, discardChanges, onSave, turnstile } = edit({ id: 't', name: 'A', colorIcon: { name: 'elsewhere', color: '#64748b' }, entries: [{ prompt: 'x', pauseAfter: false }] })
  expect(isDirty.value).toBe(false)
  draft.value.description = 'new'
  add('loopStart')
  // A loop comes as a pair: adding the start also adds the end, and both share one id.
  expect(draft.value.steps.map(({ loopId }) => loopId)).toEqual(['', 'loop-1', 'loop-1'])
  await saveChanges()
  await flushPromises()
  expect(onSave.mock.calls[0]![0]).toMatchObject({ id: 't', description: 'new', colorIcon: { name: 'elsewhere', color: '#64748b' }, entries: [{ prompt: 'x' }, { type: 'loopStart' }, { type: 'loopEnd' }] })
  expect(isDirty.value).toBe(false)
  // Two steps are left against the three that were saved.
  remove(draft.value.steps[0]!)
  expect(isDirty.value).toBe(true)
  // The turnstile is renamed elsewhere: what is being edited stays.
  turnstile.value = { ...turnstile.value, name: 'B' }
  // Lets the watcher on the stored text run. The draft matches neither the text before the rename
  // nor the last saved one, so it stays.
  await flushPromises()
  expect(draft.value.steps).toHaveLength(2)
  discardChanges()
  expect(draft.value).toMatchObject({ name: 'B', steps: { length: 3 } })
})

it('keeps what is written in a new one while it is saved, also when its usual model becomes known just then', async () => {
  const { draft, saveChanges, onSave, turnstile } = edit({ name: 'New', entries: [{ prompt: '' }] })
  // Nothing is written back, as if the storing were still under way.
  onSave.mockImplementation(() => {})
  draft.value.steps[0]!.prompt = 'written'
  await saveChanges()
  // The blank start changes under the draft. A turnstile without an id leaves no last saved text
  // behind, so the watcher finds no match and keeps what was written.
  turnstile.value = { name: 'New', entries: [{ prompt: '', partialModelInfo: { id: 'm', providerId: 'p' } }] }
  await flushPromises()
  expect(draft.value.steps[0]!.prompt).toBe('written')
})

it('keeps what was not saved for the next time', async () => {
  const stored = { id: 'kept', name: 'A', entries: [{ prompt: 'x' }] }
  const before = edit(stored)
  before.draft.value.steps[0]!.prompt = 'written'
  // The unsaved text is written by a watcher, so it has to run before a second editor looks for
  // it.
  await flushPromises()
  const after = edit(stored)
  expect([after.draft.value.steps[0]!.prompt, after.isDirty.value]).toEqual(['written', true])
  after.discardChanges()
  await flushPromises()
  expect(edit(stored).isDirty.value).toBe(false)
})

it('leaves what was chosen in the library for a step to its own turnstile, though another one has a step with the same id', async () => {
  const entries = [{ id: 's', prompt: 'x' }]
  const scope = effectScope()
  const first = scope.run(() => useTurnstileEditor(() => ({ id: 'one', name: 'A', entries }), () => {}))!
  first.open(first.draft.value.steps[0])
  // The choice has to be still open when the scope stops, because that is the moment at which the
  // editor notes the step it is waiting for.
  currentChoice.value = { ownerId: 's', types: ['document'], selectedIds: [] }
  await useSplitChoices('s').choose('attachments', [{ id: 'file' }])
  scope.stop()
  currentChoice.value = undefined
  // Same step id, but 'other' is not 'one': the editor drops what was chosen instead of taking it
  // over.
  const { draft, open } = edit({ id: 'other', name: 'B', entries })
  open(draft.value.steps[0])
  expect(draft.value.steps[0]!.partialSelectableAttachments).toBeNull()
})

it('saves no step in which something is missing, and opens it', async () => {
  const { add, saveChanges, onSave, openedStep, draft, open } = edit({ id: 'incomplete', name: 'A', entries: [{ prompt: 'x' }] })
  add('message')
  // The first step is opened so that the later check proves that saving moved on to the incomplete
  // second one.
  open(draft.value.steps[0])
  await saveChanges()
  expect(onSave).not.toHaveBeenCalled()
  expect(toast.add.mock.calls[0]![0].summary).toBe('Invalid Entries')
  expect(openedStep.value).toBe(draft.value.steps[1])
})

it('takes the later of two default models, and saves only once it is there', async () => {
  const { chooseDefaultModel, saveChanges, draft, onSave } = edit({ id: 'model', name: 'A', entries: [{ prompt: 'x' }] })
  // Answers are collected in the order of the calls: index 0 belongs to 'first', index 1 to
  // 'second'.
  const answers: ((config: Result<never>) => void)[] = []
  vi.mocked(fetchLanguageModelConfig).mockImplementation(() => new Promise(resolve => answers.push(resolve)))
  // Makes the draft dirty, so that it is the loading model which holds back the first save.
  draft.value.name = 'B'
  void chooseDefaultModel({ id: 'first', providerId: 'p' })
  void chooseDefaultModel({ id: 'second', providerId: 'p' })
  await saveChanges()
  expect(onSave).not.toHaveBeenCalled()
  // The second choice is answered first. The late answer to the first one carries number 1 while
  // the counter stands at 2, and is ignored.
  answers[1]!(Result.ok({ value: { modelParams: { temperature: 1 } } } as never))
  answers[0]!(Result.ok(undefined as never))
  await flushPromises()
  await saveChanges()
  // A setting that the config lacks becomes null rather than staying undefined.
  expect(onSave.mock.calls[0]![0].fallbackModelInfo).toMatchObject({ id: 'second', modelParams: { temperature: 1 }, thinkingConfig: null })
})

it('sets the steps in a loop further in', () => {
  const step = (kind: string, loopId = '') => ({ kind, loopId }) as Parameters<typeof loopDepths>[0][number]
  // A start and its end sit at the same depth, with the steps between them one further in. The
  // last end has no start and stays at 0.
  expect(loopDepths([step('loopStart', 'a'), step('message'), step('loopStart', 'b'), step('message'), step('loopEnd', 'b'), step('loopEnd', 'a'), step('loopEnd')])).toEqual([0, 1, 1, 2, 1, 0, 0])
})
