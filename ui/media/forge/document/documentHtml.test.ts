// @vitest-environment happy-dom
import { Editor } from '@tiptap/core'
import { expect, it, onTestFinished } from 'vitest'
import { forgeExtensions } from '../editor/forgeExtensions.ts'
import { documentToMarkdown, markdownToDocument } from './documentHtml.ts'
import { readPastedHtml } from './pastedHtml.ts'

/**
 * An editor with the extensions of documents, destroyed when the test that asked for it ends.
 */
function edit(content: string): Editor {
  const editor = new Editor({ extensions: forgeExtensions(() => ''), content, injectCSS: false })
  onTestFinished(() => editor.destroy())
  return editor
}

// There and back without an edit: the Markdown must come out sign by sign. In the prompt, a*b may
// not return as a\*b, whereas the backslash within the fenced code has to stay, since marks are
// taken off only outside of code.
it.each([
  ['a prompt with its lines, indentation and signs', true, 'if a*b > 2:\n  say(<div>, "$5")\n# C:\\*.txt \\d\n\n- one\n- **two**, `three` https://a.example/b\n\n| a | `b` |\n| --- | --- |\n| 1 | **2** |\n\n```js\na\\*b\n```'],
  ['links within a project', false, 'See [the guide](docs/guide.md).'],
  ['code with its file', false, '```ts {2} src/app.ts\nlet a\n```'],
  ['italic text behind bold text', false, 'at **_this quay_**_, and at that one_ *(or both*__*)*__'],
  ['raised, lowered and underlined text', false, '10<sup>6</sup> litres of <u>clean</u> H<sub>2</sub>O'],
  ['a formula in a line of its own', false, 'So:\n\n$$\na^2\n$$\n\nEnd'],
])('gives back %s', async (_, isPrompt, markdown) => {
  // Both directions need the same flag. Reading a prompt leaves formulas out and turns its line
  // ends and indentation into text; writing it takes off the marks that the conversion put before
  // signs.
  const editor = edit(await markdownToDocument(markdown, { isPrompt }))
  expect(await documentToMarkdown(editor.getHTML(), isPrompt)).toBe(markdown)
})

/** Replies in several scripts, with all that is hard to write back as the same Markdown. */
const TEXTS = {
  'notes': 'Water boils at 100 °C[^1], but not **up here**[^high].\n\n[^1]: At sea level.\n\n[^high]: See `[^2]`.',
  'numbers that leave some out': '1. red\n2. blue\n4. none\n   - inside\n12. yes\n\nThen.',
  'Japanese': 'これは**重要です。**次に`code**です。**次`を見て、*「例」*を読む。\n\n彼は~~「古い」~~と言った。',
  'Chinese': '请注意**“安全”**第一。这是**重点：**先备份，再更新（第3版）。',
  'Korean': '**중요(필수)**입니다. 다음은 *“예시”*를 보세요.',
  'Russian': 'Это **важно:** сначала копия, потом — обновление. «Да», — сказал он.',
  'Arabic': 'هذا **مهم جدًا**، ثم اقرأ [الدليل](https://example.org/a_b).\n\n- أولًا\n- ثانيًا',
  'Hindi': 'यह **ज़रूरी है।** फिर आगे बढ़ें।',
  'names and signs': 'Dear [Name], set snake_case to 5 * 3 < 20 & save as C:\\temp. It costs $5, then $6. A~B, #1, 50 % + 10 [sic].',
  'a table': '| Name | Wert |\n| --- | :---: |\n| R&D, Q&A | eins<br>zwei |\n| `a \\| b` | ein langer **Text** |',
  'lists in lists': '- a\n  - b\n  - c\n- d\n\n1. [ ] e\n   - f\n   - g',
  'a formula with a comment': '$$\n\\begin{aligned}\na &= b % first\\\\\nc &= d\n\\end{aligned}\n$$',
  'a folded section': '<details>\n<summary>More <strong>here</strong></summary>\n\nHidden *text*\n\n- one\n\n</details>',
  'a dialogue with readings': '\u3000「<ruby>漢<rt>かん</rt>字<rt>じ</rt></ruby>だ」\n\u3000「……」\n\n\u3000二人は黙った。',
  'code that is bold or a link': 'Use **`npm`** or [`yarn`](https://example.org/yarn).',
  'elisions': 'L\'**eau** et l’**air**, it**\'s** late.',
  'a poem': 'Do I wake,\nor *do\nI* sleep?\n\n> 1994 it was,\n> or so',
  'steps of a calculation, and a play': '(a + b)² − c\n   = **a² + 2ab\n     × b²** − c\n   \\- 1\n\nROMEO\n\n    But soft!\n      It is the east.',
  'list items of several lines': '- one\n  two\n- three',
  'two formulas below each other': '$$\na\n$$\n\n$$\nb\n$$',
  'a letter with lines': '## Dear reader\n\n> Quoted *well*.\n\n---\n\nBest,\\\nAnn\n\n- [x] done\n- [ ] open',
}

// The edit is made in a paragraph of its own behind the text, so any other difference comes from
// reading the text into the editor and writing it back. No earlier wording is consulted here: the
// conversion alone has to give back the same Markdown.
it.each(Object.entries(TEXTS))('changes one word and nothing else: %s', async (_, text) => {
  const markdown = `${text}\n\nThe last word.`
  const editor = edit(await markdownToDocument(markdown))
  // The content ends with the closing of the last paragraph, one position, and before that the
  // full stop, another one. Two less is therefore the place right behind "word", and four less
  // again is its beginning.
  const end = editor.state.doc.content.size - 2
  editor.commands.insertContentAt({ from: end - 4, to: end }, 'line')
  // Replaces the first match only, which is enough, as none of the texts has "last word" in it.
  expect(await documentToMarkdown(editor.getHTML())).toBe(markdown.replace('last word', 'last line'))
})

// Markdown does not close bold text at signs that follow a blank, so "**See **" would show its
// asterisks. The blank moves out behind the signs, and bold text that is nothing but a blank
// becomes a plain one.
it('writes bold text with a blank at its end as people read it', async () => {
  const editor = edit('<p><strong>See </strong><a href="https://a.example"><strong>this</strong></a>, <em><strong>or </strong></em>that<strong> </strong>one.</p>')
  expect(await documentToMarkdown(editor.getHTML())).toBe('**See** [**this**](https://a.example), **_or_** that one.')
})

/**
 * A list item as Word puts it on the clipboard: a paragraph, not a list element. Its level stands
 * only in the style, and its number or bullet is text in a span marked to be ignored, padded with
 * fixed blanks.
 */
function wordItem(level: number, sign: string, text: string) {
  return `<p class=MsoListParagraph style='text-indent:-18.0pt;mso-list:l0 level${level} lfo1'><![if !supportLists]><span style='mso-list:Ignore'>${sign}<span>&nbsp;&nbsp;&nbsp; </span></span><![endif]>${text}</p>`
}

// Pasted HTML and the Markdown it should end up as. A cell takes one line, so its two paragraphs
// become "early late". In the Word list, "3." keeps its number, and the bullet of level 2 is
// indented by three blanks, the width of "3. ". "B" and "a)" stay text in paragraphs of their own,
// the empty paragraph goes, and of the picture's path only the file name is left.
it.each([
  ['the rows of a table from a word processor', '<table><tr><th><p>Shift</p></th><th><p>Start</p></th></tr><tr><td><p>early</p><p>late</p></td><td><ul><li>8:30</li></ul></td></tr></table>', '| Shift | Start |\n| --- | --- |\n| early late | 8:30 |'],
  ['the headings of a web page', '<h2 style="color: red; font-weight: 600;">The <b>old</b> quay</h2><table><caption style="font-weight: 400">Costs</caption><tr><th style="font-weight: bold">Part</th></tr><tr><td>Crane</td></tr></table>', '## The **old** quay\n\nCosts\n\n| Part |\n| --- |\n| Crane |'],
  ['the readings of a message', '<p><span data-reading="ruby">漢<span data-reading="rp">(</span><span data-reading="rt">kan</span><span data-reading="rp">)</span></span>字</p>', '<ruby>漢<rp>(</rp><rt>kan</rt><rp>)</rp></ruby>字'],
  ['the formulas of a message, and no price', '<p>So <annotation>$x^2$</annotation> costs $5 or $6.</p><p><annotation>$$a = b$$</annotation></p>', 'So $x^2$ costs $5 or $6.\n\n$$\na = b\n$$'],
  ['code and sums with their signs', '<p>Use <code>__init__</code> in 2 * 3 * 4.</p>', 'Use `__init__` in 2 * 3 * 4.'],
  ['the indentation of coloured code', '<div style="white-space: pre"><div>if x:</div><div><span>  </span><span>y</span></div><div><span>  </span><span>z</span></div></div>', 'if x:\n\n\u00A0\u00A0y\n\n\u00A0\u00A0z'],
  ['lists from Word with their numbers and levels, and a picture without its folder', [
    wordItem(1, '3.', 'Quay'),
    wordItem(2, '·', 'old<o:p></o:p>'),
    '<p><b><o:p>&nbsp;</o:p></b></p>',
    wordItem(1, 'B', 'Crane'),
    wordItem(1, 'a)', '<img src="file:///C:/Users/O\'Brien/clip_image002.png" alt="1">'),
  ].join('\n'), '3. Quay\n   - old\n\nB Crane\n\na) ![1](clip_image002.png)'],
])('keeps %s', async (_, html, markdown) => {
  const editor = edit('')
  // The HTML is prepared first and then pasted through the view, so the editor's own reading of a
  // paste is tested along with it.
  editor.view.pasteHTML(readPastedHtml(html))
  expect(await documentToMarkdown(editor.getHTML())).toBe(markdown)
})
