// @vitest-environment happy-dom
import { mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { expect, it } from 'vitest'
import { markFoundText } from '#ui/chat/search/markFoundText.ts'
import TurnPart from './TurnPart.vue'

// Each part is mounted with isLast false, and the wanted words stand in the second part, not in
// the first one that a reader meets.
it('shows a searcher the found words also where the turn is not drawn', async () => {
  const message = document.createElement('div')
  message.id = 'message-turn'
  document.body.append(message)
  // The words are bold in the Markdown source, so the mark must hold "a giraffe" without its
  // asterisks.
  for (const content of ['A lion', 'Here is **a giraffe**']) {
    mount(TurnPart, {
      props: { events: [{ id: content, type: 'assistant_output', content, timestamp: 0 }], isLast: false, isGrowing: false, isCodeOpen: false },
      global: { plugins: [createPinia()] },
      attachTo: message,
    })
  }
  // The search gets "turn", while the element's id is "message-turn". The signal is never aborted.
  await markFoundText('turn', 'a giraffe', new AbortController().signal)
  expect(message.querySelector('mark')?.textContent).toBe('a giraffe')
})
