// @vitest-environment happy-dom
import type { MessageNode } from '../tree/messageNode.ts'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { highlightMatch, removeHighlight, revealHighlight } from './highlightMatch.ts'
import { createSearchPattern, findMatches, readableText } from './searchPattern.ts'
import { useChatSearch } from './useChatSearch.ts'

/**
 * The plainest search. Rows below override single options, and the other tests of patterns use it
 * as it is.
 */
const literal = { matchCase: false, wholeWords: false, regex: false }

// Each row gives the query, the options that differ, the markdown and the number of matches. With
// whole words, "कम" counts twice: alone, and after the emoji, whose colour sign is no letter; a
// vowel sign after it or a letter before it rules out the other two. "x*" counts once in "axxb",
// since its empty matches are dropped. The needless stroke does not compile with the flag "u", so
// the pattern falls back to `\w`, which still rejects "aa-b:".
it.each([
  ['signs taken literally', 'a.b', {}, 'a.b axb A.B', 2],
  ['match case', 'Ab', { matchCase: true }, 'ab Ab AB', 1],
  ['whole words, also of other scripts', 'über', { wholeWords: true }, 'über darüber überall', 1],
  ['whole words beside vowel signs and emoji', 'कम', { wholeWords: true }, 'कम कमी सेकम ✔️कम', 2],
  ['an expression that matches nothing, too', 'x*', { regex: true }, 'axxb', 1],
  ['an expression with a needless stroke', String.raw`a\-b\:`, { regex: true, wholeWords: true }, 'a-b: aa-b:', 1],
  ['words across formatting', 'bold word', {}, 'a **bold** word, `bold` [word](http://a.b)', 2],
  ['words with vowel signs', 'أخيرا', { wholeWords: true }, 'وصل أخيرًا، أخيرا', 2],
  ['words without the vowel signs that one types', 'שָׁלוֹם', {}, 'שלום שָׁלוֹם', 2],
  ['stars within words, as they are shown', 'Kund*innen', {}, 'Kolleg*innen und Kund*innen, *so* **Kund*innen**', 2],
  ['signs that the page shows without their backslashes', '_id and 2 * 5', {}, String.raw`organization\_id and 2 \* 5, *a* \*`, 1],
  ['blanks to fill in, and prices', '[Name] $5', {}, String.raw`Dear \[Name\] \$5, \[a^2\]`, 1],
  ['signs inside code', '**kwargs', {}, 'See\n```py\nf(**kwargs, **other)\n```', 1],
])('finds %s', (_, query, options, text, count) => {
  // Takes the same two steps as the search: markdown becomes readable text, then the pattern runs
  // on that. Fences and emphasis are thus gone before anything is counted.
  expect(findMatches(readableText(text), createSearchPattern(query, { ...literal, ...options })!)).toHaveLength(count)
})

// The number is the occurrence, counted from zero across all `.prose` blocks. The first row closes
// its block early to open a second: one match lies before it, so occurrence 1 is the first match
// there, in four pieces. In the formula only the annotation "x+1" counts, which makes the "x"
// after it occurrence 1.
it.each([
  ['formatting and a link', 'word one', '<p>word one</p></div><div class="prose"><p>a <b>wo</b>rd <a href="#">on</a>e</p>', 1, ['wo', 'rd ', 'on', 'e']],
  ['a formula, by what was written', 'x', '<p><span class="katex"><span class="katex-mathml"><math><semantics><mrow><mi>x</mi></mrow><annotation>x+1</annotation></semantics></math></span><span class="katex-html">x</span></span> and x</p>', 1, ['x']],
  ['a diagram as a whole', 'End', '<svg><text>End</text></svg>', 0, ['End']],
])('marks %s, and leaves the message as it was', (_, query, content, occurrence, marked) => {
  const message = document.createElement('div')
  const html = `<div class="prose">${content}</div>`
  message.innerHTML = html
  const first = highlightMatch(message, createSearchPattern(query, literal)!, occurrence)
  const marks = [...message.querySelectorAll('mark')]
  expect(marks.map(({ textContent }) => textContent)).toEqual(marked)
  expect(first).toBe(marks[0])
  // A drawing is wrapped from outside. A mark within it would have the formula or the svg as an
  // ancestor.
  expect(first!.closest('.katex, svg')).toBeNull()
  removeHighlight(message)
  expect(message.innerHTML).toBe(html)
})

it('marks folded code itself, not what the page writes around it, and opens it', () => {
  const message = document.createElement('div')
  message.innerHTML = '<div class="prose"><div class="vorn-code-container"><div class="vorn-code-collapsed-bar">Show js Code</div><pre data-collapsed="1" style="display: none"><div class="shiki-pre-topbar">js</div><code><div data-code-content>import js</div></code></pre></div></div>'
  // The "js" after the fence is not part of the readable text, so the written message has one
  // match. The drawn one must agree, or the occurrence would point to the wrong place.
  expect(findMatches(readableText('```js\nimport js\n```'), createSearchPattern('js', literal)!)).toHaveLength(1)
  const marked = highlightMatch(message, createSearchPattern('js', literal)!, 0)!
  // "js" also stands in the collapsed bar and the top bar, both before the code. Occurrence 0
  // reaches the code only because those texts are skipped.
  expect(marked.parentElement?.textContent).toBe('import js')
  revealHighlight(marked)
  expect(message.querySelector('pre')!.style.display).toBe('')
})

// Debounces and time limits run on faked time, so that a test can stop just before or after them.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('keeps the current match while a reply grows, and goes round at the end', async () => {
  const node = (id: string, text: string) => ({ id, content: [{ type: 'text', text }] }) as unknown as MessageNode
  const messages = ref([node('1', 'tea'), node('2', 'tea and tea')])
  // The search registers its watchers and its clean-up in the active scope. Without a component
  // the test must bring one, and stopping it also empties the cache of texts that all searches
  // share.
  const scope = effectScope()
  const search = scope.run(() => useChatSearch(() => messages.value as MessageNode[]))!
  search.query.value = 'tea'
  await vi.advanceTimersByTimeAsync(50)
  // Goes round backwards: from index 0 of three matches, (0 - 1 + 3) % 3 is 2, the second "tea" of
  // message 2.
  search.previous()
  expect([search.currentIndex.value, search.matches.value.length]).toEqual([2, 3])
  messages.value = [node('1', 'tea, more tea'), node('2', 'tea and tea')]
  await vi.advanceTimersByTimeAsync(1000)
  // The match is kept by message and occurrence, not by index: one more "tea" in message 1 moves
  // it from 2 to 3.
  expect([search.currentIndex.value, search.matches.value.length]).toEqual([3, 4])
  search.next()
  expect(search.currentIndex.value).toBe(0)
  scope.stop()
})

it('calls an expression broken that takes more than a second, and marks nothing once the search is closed', async () => {
  const workers: SilentWorker[] = []
  // Does nothing by itself. The test plays the worker's part by calling `onmessage` on the
  // instances, which are listed in the order they were made.
  class SilentWorker {
    onmessage?: (event: { data?: string }) => void
    constructor() {
      workers.push(this)
    }

    postMessage() {}
    terminate() {}
  }
  vi.stubGlobal('Worker', SilentWorker)
  onTestFinished(() => void vi.unstubAllGlobals())
  document.body.innerHTML = '<div id="message-1"><div class="prose">some words</div></div>'
  const scope = effectScope()
  const search = scope.run(() => useChatSearch(() => [{ id: '1', content: [{ type: 'text', text: 'some words' }] } as MessageNode]))!
  search.options.regex = true
  // The expression never runs here, as the stub ignores it; the clock alone decides. Option and
  // query are set before the watcher runs, so they start one search and one worker.
  search.query.value = String.raw`(\w+\s?)+;`
  await vi.advanceTimersByTimeAsync(0)
  workers[0]!.onmessage!({ data: 'ready' })
  await vi.advanceTimersByTimeAsync(900)
  expect(search.isBroken.value).toBe(false)
  await vi.advanceTimersByTimeAsync(200)
  expect(search.isBroken.value).toBe(true)

  search.query.value = 'words?'
  await vi.advanceTimersByTimeAsync(0)
  scope.stop()
  // An answer without data means that the expression got through. It comes after the scope has
  // stopped, and though "words" is on the page, it must not be marked.
  workers[1]!.onmessage!({})
  await vi.advanceTimersByTimeAsync(200)
  expect(document.querySelector('mark')).toBeNull()
})

it('runs an expression only on texts that it got through, and marks a reply once that rests', async () => {
  const workers: { onmessage?: (event: { data?: string }) => void }[] = []
  vi.stubGlobal('Worker', class {
    onmessage?: (event: { data?: string }) => void
    constructor() {
      workers.push(this)
    }

    postMessage() {}
    terminate() {}
  })
  onTestFinished(() => void vi.unstubAllGlobals())
  const messages = ref<MessageNode[]>([])
  // Changes the drawn and the written text together, as a growing reply does.
  const write = (text: string) => {
    document.body.innerHTML = `<div id="message-1"><div class="prose">${text}</div></div>`
    messages.value = [{ id: '1', content: [{ type: 'text', text }] } as MessageNode]
  }
  write('tea')
  const scope = effectScope()
  const search = scope.run(() => useChatSearch(() => messages.value))!
  search.options.regex = true
  search.query.value = 'te.'
  await vi.advanceTimersByTimeAsync(0)
  // The reply grows while worker 0 still tries the expression on "tea".
  write('tea and ten')
  workers[0]!.onmessage!({})
  await vi.advanceTimersByTimeAsync(150)
  // The count uses the text that was tried, hence one match. Nothing is marked, because the
  // message no longer equals that text; 150 ms is too short for the debounced search to begin.
  expect([search.matches.value.length, document.querySelector('mark')]).toEqual([1, null])
  await vi.advanceTimersByTimeAsync(2000)
  // Worker 1 tries the grown text, worker 2 then the drawn one. Only after both is there a mark.
  workers[1]!.onmessage!({})
  await vi.advanceTimersByTimeAsync(0)
  workers[2]!.onmessage!({})
  await vi.advanceTimersByTimeAsync(100)
  expect([search.matches.value.length, document.querySelector('mark')?.textContent]).toEqual([2, 'tea'])

  // What is drawn may take longer than what was written.
  document.querySelector('.prose')!.innerHTML = '<table><td>tea</td><td>ten</td></table>'
  // The cells are drawn with nothing between them, so the text is now "teaten". It has not been
  // tried yet and needs worker 3, though the written message is unchanged.
  await vi.advanceTimersByTimeAsync(0)
  workers[3]!.onmessage!({ data: 'ready' })
  await vi.advanceTimersByTimeAsync(1100)
  // Running out of time on the drawn text drops the whole expression, not just this mark.
  expect([search.isBroken.value, document.querySelector('mark')]).toEqual([true, null])
  scope.stop()
})

it('marks a match across formatting whole again when its reply is drawn anew in part', async () => {
  document.body.innerHTML = '<div id="message-1"><div class="prose"><p>a <b>bold</b> word</p></div></div>'
  const scope = effectScope()
  const search = scope.run(() => useChatSearch(() => [{ id: '1', content: [{ type: 'text', text: 'a **bold** word' }] } as MessageNode]))!
  const marked = () => [...document.querySelectorAll('mark')].map(({ textContent }) => textContent)
  search.query.value = 'bold word'
  await vi.advanceTimersByTimeAsync(200)
  expect(marked()).toEqual(['bold', ' word'])
  // The last child is the mark around " word", so half of the match goes while the mark in the
  // bold text stays. The message's content is unchanged: only the drawing tells that marking is
  // needed again.
  document.querySelector('p')!.lastChild!.replaceWith(' word and more')
  await vi.advanceTimersByTimeAsync(200)
  // Exactly two marks: the old one was taken out before both were set anew, and " and more" stays
  // outside.
  expect(marked()).toEqual(['bold', ' word'])
  scope.stop()
})
