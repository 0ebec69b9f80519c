/*
 * Renders short markdown texts with the collapse module and counts the details elements in the
 * HTML, one for each section folded away.
 */
import { expect, it } from 'vitest'
import { renderMarkdown } from './renderMarkdown.ts'

// In the third row the closed pair of the first item folds, while the lone tag in the second is a
// word of its sentence, which makes 1.
it.each([
  ['Sure. <reflection>Why four?</reflection> It is 4. <reflection>Really?</reflection> Yes.', 2],
  ['<think>One</think> <think>Two</think> Done', 2],
  ['1. <reflection>Why?</reflection> Yes.\n2. Two tags. <reflection> is one of them.', 1],
  ['Some have tags, e.g. <reflection>x</reflection>. Others </reflection> end it.', 0],
  ['A List<Reflection> may end in </Reflection>.', 0],
  ['| Tag |\n|---|\n| Sure. <reflection>x</reflection> |', 0],
])('folds away what is said aside, and no word of a sentence: %s', async (markdown, count) => {
  const { html } = await renderMarkdown({ markdown, modules: ['markdown', 'gfm', 'collapse'], isDollarText: false, texts: {} as never, codeTheme: '', sources: [] })
  expect(html.match(/<details/g)?.length ?? 0).toBe(count)
})
