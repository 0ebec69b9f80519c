/*
 * Plays a page reload by calling keepQueue again for split 's' with an empty queue, and checks
 * what then stands in the composer draft.
 */
import { expect, it, vi } from 'vitest'
import { ref } from 'vue'
import { useDraft } from '#ui/core/typing/drafts.ts'
import { keepQueue } from './keepQueue.ts'

it('gives prompts that waited back after a reload, and those that went out not again', () => {
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {}, removeItem() {} })
  vi.stubGlobal('window', new EventTarget())
  const queue = ref(['One', 'Two', 'Three'].map(prompt => ({ id: prompt, prompt })))
  keepQueue('s', queue)
  queue.value.shift()
  const composer = useDraft(() => 'prompt:s')
  composer.value = 'I was typing'

  const next = ref<typeof queue.value>([])
  keepQueue('s', next)
  expect(composer.value).toBe('Two\n\nThree\n\nI was typing')
  // Taking the kept prompts over also cleared them, so another call finds nothing to put before
  // the draft.
  keepQueue('s', next)
  expect(composer.value).toBe('Two\n\nThree\n\nI was typing')
})
