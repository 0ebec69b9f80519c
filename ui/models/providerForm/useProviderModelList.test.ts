/*
 * Drives the model list with a fake provider and a fake clock, so that each test decides when
 * typing pauses and when an answer arrives. The form helper records every request in order, and a
 * test answers one by its index, even late or out of turn. The refs it returns are the ones the
 * list watches and writes, so tests change an address or key there and read the choice back.
 */
import type { ProviderCredentials, ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import type { ProviderDefinition } from '../providers/providerDefinitions.ts'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { effectScope, nextTick, ref } from 'vue'
import { useProviderModelList } from './useProviderModelList.ts'

type Answer = ProviderModelEntry[] | Error

const entry = (id: string, more: Partial<ProviderModelEntry> = {}): ProviderModelEntry => ({ id, label: id, purpose: { text: true, streaming: true }, ...more })
const idsOf = (models: ProviderModelEntry[]) => models.map(({ id }) => id).join(' ')
/**
 * Gives the list's watchers and its disposal hook an owner, as no component is mounted here.
 */
const scope = effectScope()

/** A form whose provider answers when the test says so. */
function openForm(chosenModels: ProviderModelEntry[] = [], definition: Partial<ProviderDefinition> = {}, isNew = false) {
  const requests: { endpoint: string, token: string, answer: (answer: Answer) => Promise<void> }[] = []
  const extras = ref<Record<string, unknown>>({ inferenceEndpoint: 'https://lab.example/v1' })
  const credentials = ref<ProviderCredentials>({ apiKey: '' })
  const chosen = ref(chosenModels)
  const list = scope.run(() => useProviderModelList({
    definition: {
      id: 'openaiCompatible',
      label: 'Lab',
      icon: '',
      // The abort signal is ignored on purpose of the tests: an outdated request can still be
      // answered, and the list itself has to discard it.
      modelsFetchFn: ({ endpoint, token }) => new Promise((resolve, reject) => requests.push({
        endpoint,
        token: token ?? '',
        async answer(answer) {
          if (answer instanceof Error)
            reject(answer)
          else
            resolve(answer)
          // Moving the clock by nothing lets pending promise callbacks run, so the list has taken
          // in the answer before the test goes on.
          await vi.advanceTimersByTimeAsync(0)
        },
      })),
      ...definition,
    },
    extras,
    credentials,
    chosen,
    isNew,
  }))!
  return { requests, extras, credentials, chosen, ...list }
}

beforeEach(() => {
  // Must come before a form is opened, because opening already starts the 500 ms typing timer.
  vi.useFakeTimers()
  setActivePinia(createPinia())
})
afterEach(() => vi.useRealTimers())

describe('the models of a provider that is being entered', () => {
  it('asks once typing pauses, and only the newest answer counts', async () => {
    const { requests, extras, available, isLoading } = openForm()
    await vi.advanceTimersByTimeAsync(500)
    // The second address comes 300 ms after the first, within the pause of 500 ms, so the timer
    // starts again and the half-typed address is never asked.
    for (const inferenceEndpoint of ['https://new.example/v', 'https://new.example/v1']) {
      extras.value = { inferenceEndpoint }
      await vi.advanceTimersByTimeAsync(300)
    }
    await vi.advanceTimersByTimeAsync(500)
    expect(requests.map(({ endpoint }) => endpoint)).toEqual(['https://lab.example/v1', 'https://new.example/v1'])

    await requests[1]!.answer([entry('new')])
    // The older answer comes last, but its request was aborted when the address changed, so it
    // must not replace 'new'.
    await requests[0]!.answer([entry('old')])
    expect(idsOf(available.value)).toBe('new')
    expect(isLoading.value).toBe(false)
  })

  it('asks at a new address also when the key of the old one is taken away', async () => {
    const { requests, extras, credentials, problem } = openForm()
    credentials.value = { apiKey: 'old' }
    await vi.advanceTimersByTimeAsync(500)
    await requests[0]!.answer(new Error('The key was refused'))
    extras.value = { inferenceEndpoint: 'https://new.example/v1' }
    // Lets the address watcher run first: it clears the problem and starts the timer. Removing the
    // key then renews that waiting request instead of stopping it.
    await nextTick()
    expect(problem.value).toBeUndefined()
    credentials.value = { apiKey: '' }
    await vi.advanceTimersByTimeAsync(500)
    expect(requests.map(({ endpoint, token }) => [endpoint, token])).toEqual([['https://lab.example/v1', 'old'], ['https://new.example/v1', '']])
  })

  it('asks at once by hand, in place of the request that waits', async () => {
    const { requests, fetchNow } = openForm()
    void fetchNow()
    // Twice the typing pause, so the timer set on opening would have shown up as a second request.
    await vi.advanceTimersByTimeAsync(1000)
    expect(requests).toHaveLength(1)
  })

  it('says by hand why an address that is not whole cannot be asked', async () => {
    const { extras, problem, fetchNow } = openForm()
    extras.value = { inferenceEndpoint: 'localhost:1234/v1' }
    await vi.advanceTimersByTimeAsync(1000)
    expect(problem.value).toBeUndefined()
    await fetchNow()
    expect(problem.value).toContain('http://')
  })

  it('takes away what the provider no longer lists, but never a model entered by hand', async () => {
    const { requests, available, chosen } = openForm([entry('kept'), entry('gone'), entry('own', { isCustom: true })])
    await vi.advanceTimersByTimeAsync(500)
    // 'own' is listed here and also entered by hand, yet it may appear only once.
    await requests[0]!.answer([entry('kept'), entry('own'), entry('other')])
    expect(idsOf(chosen.value)).toBe('kept own')
    expect(idsOf(available.value)).toBe('kept own other')
  })

  it.each<[string, Answer]>([
    ['fails', new Error('The key was refused')],
    // Some vendors answer a wrong key with an empty list.
    ['lists nothing', []],
  ])('keeps the choice when the provider %s, and says so', async (_, answer) => {
    const { requests, chosen, available, problem } = openForm([entry('kept')])
    await vi.advanceTimersByTimeAsync(500)
    await requests[0]!.answer(answer)
    expect(idsOf(chosen.value)).toBe('kept')
    expect(idsOf(available.value)).toBe('kept')
    expect(problem.value).toBeTruthy()
  })

  it.each([
    ['the newest for a first chat', '', true, 'claude-sonnet-5-5'],
    ['nothing beside what the user has', 'claude-opus-5', true, 'claude-opus-5'],
    ['nothing when a provider is changed', '', false, ''],
  ])('chooses %s, once', async (_, given, isNew, expected) => {
    // Ids are compared with their numbers as numbers, so Sonnet 5-5 ranks above 4-6 wherever the
    // provider lists it.
    const models = ['claude-sonnet-4-6', 'claude-sonnet-5-5', 'claude-opus-5', 'claude-sonnet-4-5-20250929'].map(id => entry(id))
    const { requests, credentials, chosen, fetchNow } = openForm(given ? [entry(given)] : [], { id: 'anthropic', credentials: { apiKey: '' } }, isNew)
    credentials.value = { apiKey: 'key' }
    await vi.advanceTimersByTimeAsync(600)
    await requests[0]!.answer(models)
    expect(idsOf(chosen.value)).toBe(expected)
    // Unticks everything and asks again: the first answer used up the one automatic choice, so
    // nothing may be ticked now.
    chosen.value = []
    void fetchNow()
    await requests[1]!.answer(models)
    expect(idsOf(chosen.value)).toBe('')
  })

  it('does not ask a vendor that needs a key before there is one', async () => {
    const { requests, credentials, available } = openForm([], { id: 'xai', credentials: { apiKey: '' } })
    // Models that the program knows itself are offered before any request.
    expect(available.value).not.toEqual([])
    await vi.advanceTimersByTimeAsync(1000)
    expect(requests).toHaveLength(0)
    credentials.value = { apiKey: 'key' }
    await nextTick()
    await vi.advanceTimersByTimeAsync(500)
    expect(requests.map(({ token }) => token)).toEqual(['key'])
  })
})
