// @vitest-environment happy-dom
import type { LinkFailure } from '../sources/linkSources.ts'
import { flushPromises, mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import AddLinks from './AddLinks.vue'

/**
 * Hoisted because vi.mock factories run before the imports are evaluated. Each test sets the name,
 * which the mocked settings store reads only when asked.
 */
const reader = vi.hoisted(() => ({ name: '' }))
vi.mock('#ui/data/settings/settingsStore.ts', () => ({ useSettingsStore: () => ({ findSetting: async () => reader.name }) }))
vi.mock('#ui/webdata/keys/jinaApiKeysStore.ts', () => ({ useJinaApiKeysStore: () => ({ hasValidJinaApiKeys: false, ensureLoaded: async () => {} }) }))

const open = (add: (links: string[]) => Promise<LinkFailure[]>) => mount(AddLinks, { props: { kind: 'webLinks', add }, global: { mocks: { $t: String }, directives: { hint: {} } }, shallow: true })

// Each call of add stays open until the test calls its entry in readings, so the test decides when
// a reading ends.
it('lets a stack be saved once all links are read, also those that were dropped during a reading', async () => {
  reader.name = ''
  const readings: (() => void)[] = []
  const add = vi.fn(() => new Promise<LinkFailure[]>(resolve => readings.push(() => resolve([]))))
  const form = open(add)
  for (const name of ['a', 'b', 'c'])
    void form.vm.take(`https://${name}.invalid/`)
  await flushPromises()
  // Called while no reading has ended yet, so the promise has to outlast all three. The flush
  // after each one lets the form go on before the next is released.
  const isFinished = form.vm.finish()
  for (let count = 0; count < 3; count++) {
    readings[count]!()
    await flushPromises()
  }
  expect(await isFinished).toBe(true)
  expect(add.mock.calls.flat(2).filter(Boolean)).toEqual(['https://a.invalid/', 'https://b.invalid/', 'https://c.invalid/'])
})

it('shows the dropped links that wait for a key', async () => {
  // The mocked key store reports no valid key, so with this reader the link must stay visible and
  // not be passed to add.
  reader.name = 'jina'
  const add = vi.fn()
  const form = open(add)
  await form.vm.take('https://a.invalid/')
  expect(form.html()).toContain('https://a.invalid/')
  expect(add).not.toHaveBeenCalled()
})
