/*
 * Drives the renderer with fake timers and small render functions whose output shows what was
 * rendered and when. Growing text goes through `processIncrementalUpdate` while the clock is moved
 * on, finished text through `finalize`, and the fragments or joined HTML are compared.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { useStreamingRenderer } from './streamingRenderer.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const open = (renderFunction: (markdown: string, isStreaming: boolean) => Promise<string>) => effectScope().run(() => useStreamingRenderer({ renderFunction }))!

it('shows a text that grows without a pause, each finished block rendered once', async () => {
  const rendered: string[] = []
  const streaming = open(async (markdown) => {
    rendered.push(markdown)
    return `<p>${markdown.trim()}</p>`
  })
  let text = 'The first block.\n\n'
  const lengths = new Set<number>()
  for (let token = 0; token < 200; token++) {
    streaming.processIncrementalUpdate(text += 'word ')
    await vi.advanceTimersByTimeAsync(5)
    lengths.add(streaming.renderedHtml.value.length)
  }
  expect(lengths.size).toBeGreaterThanOrEqual(8)
  // The first update is shown whole, as nothing stands there yet. From then on the cache answers
  // for the finished block, so a second call would mean that it was lost.
  expect(rendered.filter(markdown => markdown.startsWith('The first'))).toHaveLength(1)
})

it('lets no late render of the growing text land on the finished one', async () => {
  // A growing render takes 500 ms and the final one 10 ms, so "a…" arrives after "a b." and must
  // be dropped because `finalize` has raised the generation.
  const streaming = open((markdown, isStreaming) => new Promise(resolve => setTimeout(resolve, isStreaming ? 500 : 10, `${markdown}${isStreaming ? '…' : '.'}`)))
  streaming.processIncrementalUpdate('a')
  const html = streaming.finalize('a b')
  await vi.advanceTimersByTimeAsync(1000)
  expect([await html, streaming.renderedHtml.value]).toEqual(['a b.', 'a b.'])
})

it('shows a block that cannot be rendered as text', async () => {
  const streaming = open(async (markdown) => {
    if (markdown.includes('<b>'))
      throw new Error('broken')
    return markdown.trim()
  })
  expect(await streaming.finalize('one\n\n<b>\n\ntwo')).toBe('one<p class="plain-text" dir="auto">&lt;b&gt;\n\ntwo</p>')
})

it('keeps a document together with the code in it, also while it grows', async () => {
  const streaming = open(async markdown => `<p>${markdown.trim()}</p>`)
  const code = '# Box\n\n```bash\nnpm i box\n```\n\n## Files:\n```\nsrc/\n```\n\nThe end'
  const text = `Here:\n\n\`\`\`markdown\n${code}\n\`\`\`\n\nDone.`
  // Cuts the text at each length from within the inner fence to just before the last backtick of
  // the outer one: "Here:" and the growing document stay two fragments.
  for (let length = text.indexOf('npm'); length < text.indexOf('\n\nDone'); length++) {
    streaming.processIncrementalUpdate(text.slice(0, length))
    await vi.advanceTimersByTimeAsync(200)
    expect(streaming.renderedFragments.value).toHaveLength(2)
  }
  await streaming.finalize(text)
  // The outer fence comes back with four backticks, so the inner ones of three cannot close it.
  expect(streaming.renderedFragments.value).toEqual(['<p>Here:</p>', `<p>\`\`\`\`markdown\n${code}\n\`\`\`\`</p>`, '<p>Done.</p>'])
})
