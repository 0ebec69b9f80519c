// @vitest-environment happy-dom
import { createPinia, setActivePinia } from 'pinia'
import { expect, it } from 'vitest'
import { renderReadableHtml } from './messageTexts.ts'

// The document holds a fence as long as its own, so the first bare fence must close only the inner
// block. The prompt's markdown and tags must come out as plain characters.
it.each([
  ['a document with code in it as one block', 'assistant', '```markdown\n# Tool\n\n```bash\nnpm i\n```\n\nRun it.\n```\n\nDone.', 'pre', '# Tool\n\n```bash\nnpm i\n```\n\nRun it.'],
  ['a prompt as it was typed', 'user', 'Is *this* <b>bold</b>?', 'p', 'Is *this* <b>bold</b>?'],
])('copies %s', async (_, role, text, tag, copied) => {
  // Rendering takes its renderer from a store, which needs an active Pinia.
  setActivePinia(createPinia())
  const copy = document.createElement('div')
  copy.innerHTML = await renderReadableHtml({ role, content: { text } })
  expect(copy.querySelector(tag)!.textContent).toBe(copied)
})
