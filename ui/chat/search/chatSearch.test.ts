// @vitest-environment happy-dom
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { highlightMatch, removeHighlight, revealHighlight } from './highlightMatch.ts'
import { createSearchPattern, findMatches, readableText } from './searchPattern.ts'
import { useChatSearch } from './useChatSearch.ts'

const literal = { matchCase: false, wholeWords: false, regex: false }

it.each([
  ['signs taken literally', 'a.b', {}, 'a.b axb A.B', 2],
  ['match case', 'Ab', { matchCase: true }, 'ab Ab AB', 1],
  ['whole words, also of other scripts', 'über', { wholeWords: true }, 'über darüber überall', 1],
  ['an expression that matches nothing, too', 'x*', { regex: true }, 'axxb', 1],
  ['words across formatting', 'bold word', {}, 'a **bold** word, `bold` [word](http://a.b)', 2],
  ['signs inside code', '**kwargs', {}, 'See\n```py\nf(**kwargs, **other)\n```', 1],
])('finds %s', (_, query, options, text, count) => {
  expect(findMatches(readableText(text), createSearchPattern(query, { ...literal, ...options })!)).toHaveLength(count)
})

it('marks a match across formatting and leaves the message as it was', () => {
  const message = document.createElement('div')
  const html = '<div class="prose"><p>word one</p></div><div class="prose"><p>a <b>wo</b>rd <i>on</i>e</p></div>'
  message.innerHTML = html
  expect(highlightMatch(message, createSearchPattern('word one', literal)!, 1)?.textContent).toBe('word one')
  expect(message.querySelectorAll('mark')).toHaveLength(1)
  expect(message.textContent).toBe('word onea word one')
  removeHighlight(message)
  expect(message.textContent).toBe('word onea word one')
  expect(message.querySelector('mark')).toBeNull()
})

it('marks folded code itself, not what the page writes around it, and opens it', () => {
  const message = document.createElement('div')
  message.innerHTML = '<div class="prose"><div class="vorn-code-container"><div class="vorn-code-collapsed-bar">Show js Code</div><pre data-collapsed="1" style="display: none"><div class="shiki-pre-topbar">js</div><code><div data-code-content>import js</div></code></pre></div></div>'
  expect(findMatches(readableText('```js\nimport js\n```'), createSearchPattern('js', literal)!)).toHaveLength(1)
  const marked = highlightMatch(message, createSearchPattern('js', literal)!, 0)!
  expect(marked.parentElement?.textContent).toBe('import js')
  revealHighlight(marked)
  expect(message.querySelector('pre')!.style.display).toBe('')
})

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('keeps the current match while a reply grows, and goes round at the end', async () => {
  const node = (id: string, text: string) => ({ id, content: [{ type: 'text', text }] }) as unknown as MessageNode
  const messages = ref([node('1', 'tea'), node('2', 'tea and tea')])
  const scope = effectScope()
  const search = scope.run(() => useChatSearch(() => messages.value as MessageNode[]))!
  search.query.value = 'tea'
  await vi.advanceTimersByTimeAsync(50)
  search.previous()
  expect([search.currentIndex.value, search.matches.value.length]).toEqual([2, 3])
  messages.value = [node('1', 'tea, more tea'), node('2', 'tea and tea')]
  await vi.advanceTimersByTimeAsync(1000)
  expect([search.currentIndex.value, search.matches.value.length]).toEqual([3, 4])
  search.next()
  expect(search.currentIndex.value).toBe(0)
  scope.stop()
})
