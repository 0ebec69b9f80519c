/*
 * Checks that cutting a growing text into blocks changes nothing a reader would see. The same
 * samples run through three comparisons: the blocks rendered one by one against the whole, the
 * blocks of each beginning against those of the full text, and the splitter that remembers against
 * a fresh cut.
 */
import { describe, expect, it } from 'vitest'
import { markdownReply } from '#test/world/markdownReply.ts'
import { createMarkdownProcessor } from './markdownProcessor.ts'
import { createGrowingSplitter, splitStreamingMarkdown } from './splitStreamingMarkdown.ts'

const processor = createMarkdownProcessor(new Set(['markdown', 'gfm', 'math', 'collapse', 'links']))
async function render(value: string): Promise<string> {
  const file = await processor.process({ value, data: { render: { codeTheme: '', sources: [], isStreaming: true } } })
  // Line breaks and indents between blocks differ when parts are joined, so each run of them
  // becomes one line break.
  return String(file).replace(/\n\s*/g, '\n').trim()
}

/**
 * Each sample holds something that must not be cut apart or that looks like it. Two names are
 * repeated in a filter below and must change along with it.
 */
const texts: [string, string][] = [
  ['a long reply', markdownReply],
  ['a list with blank lines and code in it', '1. one\n\n   ```js\n   a\n\n   b\n   ```\n\n2. two\n\n   more\n\n3. three\n\nafter'],
  ['fences of other lengths', '````md\n```js\n\na\n```\n\n````\nafter\n~~~\n```\n\nb\n~~~\n\nend'],
  ['markup over several blocks', 'a\n\n<details><summary>s</summary>\n\n**b**\n\n- c\n\n</details>\n\nd\n\n<thinking>\n\ne\n\nf\n\n</thinking>\n\ng'],
  ['a formula with a blank line', 'a\n\n$$\nx\n\n= y\n$$\n\nb'],
  ['indented code and a quote', 'a\n\n    b\n\n    c\n\n> d\n\n> e'],
  ['lines that look like the targets of links', '[Anna]: Did you bring it?\n\n[Bob]: Yes\n[Anna]: No\n\nThe [end]'],
  ['footnotes', 'a[^1]\n\nb\n\n[^1]: note\n\nc'],
  ['links whose targets stand at the end', 'a [one] and [b][two]\n\nc\n\n[one]: https://a.example\n[two]: https://b.example'],
]

describe('a text cut into blocks', () => {
  it.each(texts)('renders as the whole does: %s', async (_, text) => {
    // As the stream has ended, the last block is among the stable ones too, and together they
    // cover the whole text.
    const { stableBlocks } = splitStreamingMarkdown(text, false)
    const parts = await Promise.all(stableBlocks.map(({ markdown }) => render(markdown)))
    expect(parts.filter(Boolean).join('\n')).toBe(await render(text))
  })

  it('has a block for each paragraph that is indented as in Japanese', () => {
    // The ideographic space is no markdown indent, so the second line starts a block: "0:4" and
    // "4:6".
    expect(splitStreamingMarkdown('\u3000一\n\n\u3000二', false).stableBlocks).toHaveLength(2)
  })

  // The two left out become one block only when a footnote appears or the stream ends, so their
  // earlier blocks do not last.
  it.each(texts.filter(([name]) => !['footnotes', 'links whose targets stand at the end'].includes(name)))('keeps its finished blocks while it grows: %s', (_, text) => {
    const all = splitStreamingMarkdown(text, false).stableBlocks.map(({ id }) => id)
    // Steps of seven also stop within lines and markers.
    for (let length = 1; length < text.length; length += 7) {
      const ids = splitStreamingMarkdown(text.slice(0, length), true).stableBlocks.map(({ id }) => id)
      expect(ids).toEqual(all.slice(0, ids.length))
    }
  })

  it.each(texts)('is cut the same when only its end is read: %s', (_, text) => {
    // One splitter serves all lengths, because what it remembers between calls is under test.
    const split = createGrowingSplitter()
    for (let length = 1; length < text.length; length += 7) {
      const { stableBlocks, activeBlock } = splitStreamingMarkdown(text.slice(0, length), true)
      expect(split(text.slice(0, length))).toEqual([...stableBlocks, activeBlock].flatMap(block => block?.markdown ?? []))
    }
  })
})
