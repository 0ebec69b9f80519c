// @vitest-environment happy-dom
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import { Editor } from '@tiptap/core'
import { expect, it, onTestFinished } from 'vitest'
import { forgeExtensions } from '../editor/forgeExtensions.ts'
import { readDocument, writeDocument } from './messageDocument.ts'

/**
 * Each call builds its own editor with the extensions that writeDocument also takes its schema
 * from, so both sides know the same nodes. It is destroyed when the test ends, even a failed one.
 */
function edit(content: string): Editor {
  const editor = new Editor({ extensions: forgeExtensions(() => ''), content, injectCSS: false })
  onTestFinished(() => editor.destroy())
  return editor
}

/**
 * Only role and content are set. Without forgeContent, writeDocument has to read the text once
 * more to learn what the document was before the change.
 */
const messageOf = (text: string, role = 'assistant') => ({ role, content: [{ type: 'text', text }] }) as MessageNode

/** Finds the place between the first two letters of each piece of text. Addresses are left out: a change of a link's words keeps its address. */
function placesIn({ state: { doc } }: Editor): number[] {
  // The search finds the second of two adjacent letters: "5 Ab" gives 3, the place between "A" and
  // "b". A text with no such pair gives -1 and adds no place.
  const places: number[] = []
  doc.descendants((node, position) => {
    const at = node.isText && !node.text!.startsWith('http') ? node.text!.search(/(?<=\p{L})\p{L}/u) : -1
    if (at > 0)
      places.push(position + at)
  })
  // The nodes are visited in document order, so the places ascend. Other tests rely on this when
  // they take the first or the last one.
  return places
}

/**
 * Each key becomes a part of a test's name, and each text is compared sign by sign, so blanks,
 * line ends and mixed bullets all count. The two blanks in the novel are interpolated because a
 * tool that trims line ends would remove them, and the hard break with them.
 */
const REPLIES = {
  'a novel': `<!-- second draft -->

# Chapter 4
*The river*

"You came," she said.
"I said I would."

He looked at the water -- it was brown, and _slow_.${'  '}
It cost $3 & a smile…


***

— Non, dit-il.
— Mais si !

* a coat
* two __good__ shoes

* a hat

1) First
2) Second <!-- check this -->

It was over.`,
  'a translation from Japanese': `\u3000吾輩は<ruby>猫<rt>ねこ</rt></ruby>である。
\u3000どこで<ruby>生<rp>(</rp><rt>うま</rt><rp>)</rp></ruby>れたか。

\u3000「おい」と**彼は**言った。
「なんだい」

| 原文 | 訳 |
|------|:--:|
| 猫   | cat |`,
  'a derivation': `Paper costs $5 or $6.

We start from \\( S = \\int L\\,dt \\) and get:

$$
a = b
$$
$$
E = mc^2
$$

So $a^2$, thus: $$x = 1$$ holds[^1]. See [Noether][n] and https://example.org/a_b.

* Integrate:

  \`\`\`python
  for i in range(10):

      x += v * dt
  \`\`\`

* Press <kbd>Ctrl</kbd>

[^1]: By definition.

[n]: https://example.org/noether`,
  'a mail from Windows': 'Hello Ann,\r\nhere it is.\r\n\r\n* one\r\n* two\r\n\r\nBest,\r\nBob',
  'a text with other line ends': 'One line\u2028and another.\n\nThe end.\u2029Really.\n\nThen.',
  'a guide': `Use [\`npm\`][1] or **\`yarn\`**, _not_ [bower][b].

* [\`install\`](#install): __first__
* [Docs][1], then [more][b]

Sources:
[2]: https://example.org/2

[1]: https://example.org/npm
[b]: #bower`,
  'a readme': `## Team
<a href="https://example.org">
  <img src="https://example.org/team.png">
</a>

## Licence
Free for all.`,
  'a mail between two lines': 'Here:\n\n---\nDear Ann, it is done.\n\n---\n\nNotes:\n1. It is short.\n2. Add a date.',
}
/**
 * These run with the role of the user, for whom readDocument leaves out the work on source markers
 * and addresses. Tabs, tags and a leading "#" have to come back as typed.
 */
const PROMPTS = {
  'a pasted table': 'Name\tAge\nAnn\t5\n\n1. one\n\n2. two\tthree\n\nEnd',
  'a note': 'Is this[^1] true?\n\n[^1]: By definition.\n\nThanks',
  'a command': '\u3000curl https://example.org/a_b -H "X: 1" | jq .\n<task>\n  do *this*, me@example.org\n</task>\n\n# no heading',
  'lines of a makefile': 'all: a.o\n\n\trm a.o\n\nWhy does it fail?',
}

// None of the texts contains "Ω", so taking out the first one must give back the exact original. A
// letter written twice would fail too. The check for more than two places keeps the loop from
// passing with nothing tried.
it.each([
  ...Object.entries(REPLIES).map(([name, text]) => [name, 'assistant', text]),
  ...Object.entries(PROMPTS).map(([name, text]) => [name, 'user', text]),
])('takes a letter anywhere in %s, and all else stays as it was written', async (_, role, text) => {
  // The document is read once. Places found in one editor hold for the others, as each starts from
  // the same HTML and gets a single letter.
  const message = messageOf(text!, role)
  const document = await readDocument(message)
  const places = placesIn(edit(document))
  expect(places.length).toBeGreaterThan(2)
  for (const place of places) {
    const editor = edit(document)
    editor.commands.insertContentAt(place, 'Ω')
    const written = await writeDocument(message, editor.getHTML())
    expect(written).toContain('Ω')
    expect(written.replace('Ω', '')).toBe(text)
  }
})

// The paragraph at the end goes in first, because its position was measured before the chain ran.
// Position 4 lies behind "Up ": the paragraph opens at 0, its text starts at 1, and three signs
// follow. The two backticks are interpolated since String.raw would keep a backslash before them.
it.each(['assistant', 'user'])('writes LaTeX as it was typed, in a text and below it: %s', async (role) => {
  const typed = String.raw`R\&D \cite{b} by 7\,\%, as ${'``'}one'' * 2 \\ says`
  const message = messageOf(String.raw`Up 3\,\% \cite{a}, of $a\,b$ and \$5.`, role)
  const editor = edit(await readDocument(message))
  const text = { type: 'text', text: typed }
  editor.chain().insertContentAt(editor.state.doc.content.size, { type: 'paragraph', content: [text] }).insertContentAt(4, text).run()
  expect(await writeDocument(message, editor.getHTML())).toBe(`${String.raw`Up ${typed}3\,\% \cite{a}, of $a\,b$ and \$5.`}\n\n${typed}`)
})

// In each row the old piece first occurs at the very end of the text. The expected value depends
// on that, as replace changes only the first occurrence.
it.each([
  ['the first command of LaTeX is added', String.raw`* The rate grows by 5\% in R\&D, says a\_b.`, '.', String.raw` \cite{a}.`],
  ['the last one is removed', String.raw`* The rate grows by 5\% in R\&D, says a\_b \cite{a}.`, String.raw` \cite{a}.`, '.'],
])('keeps the signs of LaTeX when %s', async (_, written, old, typed) => {
  // The end is counted from the first place: one step back is the start of the text, and its
  // length leads to the end. This holds only while the document is a single block of text.
  const message = messageOf(written)
  const editor = edit(await readDocument(message))
  const end = placesIn(editor)[0]! - 1 + editor.state.doc.textContent.length
  editor.commands.insertContentAt({ from: end - old.length, to: end }, typed)
  expect(await writeDocument(message, editor.getHTML())).toBe(written.replace(old, typed))
})

// The later place is changed first. The other way round, the first letter would shift the rest by
// one, and the second would land before "three" instead of after its "t".
it('keeps what stands between two changes of a list', async () => {
  const message = messageOf('* one\n* __two__ [`a`][b]\n* three\n\n[b]: #b')
  const editor = edit(await readDocument(message))
  const places = placesIn(editor)
  editor.chain().insertContentAt(places.at(-1)!, 'Ω').insertContentAt(places[0]!, 'Ω').run()
  expect(await writeDocument(message, editor.getHTML())).toBe('* oΩne\n* __two__ [`a`][b]\n* tΩhree\n\n[b]: #b')
})

// The editor's own writing has "-" and "**", so every item differs from it. Three steps back from
// the end leave the list, the item and the paragraph, which puts the letter right after "299" and
// inside the bold.
it('keeps a long list that is set in another way than the editor does it', async () => {
  const list = Array.from({ length: 300 }, (_, index) => `* __${index}__`).join('\n')
  const message = messageOf(list)
  const editor = edit(await readDocument(message))
  editor.commands.insertContentAt(editor.state.doc.content.size - 3, 'Ω')
  expect(await writeDocument(message, editor.getHTML())).toBe(`${list.slice(0, -2)}Ω__`)
})

// With the same bullet on both sides, markdown would read one list of four items. The upper list
// therefore changes to "-", and the lower one keeps its "*".
it('keeps two lists apart when nothing stands between them any more', async () => {
  const message = messageOf('* a\n* b\n\nc\n\n* d\n* e')
  const editor = edit(await readDocument(message))
  const start = editor.state.doc.child(0).nodeSize
  editor.commands.deleteRange({ from: start, to: start + editor.state.doc.child(1).nodeSize })
  expect(await writeDocument(message, editor.getHTML())).toBe('- a\n- b\n\n* d\n* e')
})

// The copy is added before the original is deleted, while the measured end is still right. The
// moved link carries its address itself, so the definition is no longer needed.
it('leaves no target behind when the paragraph with its link has moved', async () => {
  const message = messageOf('See [this][a].\n\nThen.\n\n[a]: b.md')
  const editor = edit(await readDocument(message))
  const { firstChild, content } = editor.state.doc
  editor.chain().insertContentAt(content.size, firstChild!.toJSON()).deleteRange({ from: 0, to: firstChild!.nodeSize }).run()
  expect(await writeDocument(message, editor.getHTML())).toBe('Then.\n\nSee [this](b.md).')
})

// The size of the first child is the position between the list and the paragraph below it. The
// three line ends before "***" survive while that paragraph stays, and shrink to one blank line
// when it goes.
it.each([
  ['a new paragraph', (editor: Editor) => editor.commands.insertContentAt(editor.state.doc.child(0).nodeSize, '<p>New.</p>'), '* a\n\nNew.\n\nb_c_\nd\n\n\n***\ne'],
  ['a new paragraph at the end', (editor: Editor) => editor.commands.insertContentAt(editor.state.doc.content.size, '<p>New.</p>'), '* a\n\nb_c_\nd\n\n\n***\ne\n\nNew.'],
  ['a paragraph less', (editor: Editor) => editor.commands.deleteRange({ from: editor.state.doc.child(0).nodeSize, to: editor.state.doc.child(0).nodeSize + editor.state.doc.child(1).nodeSize }), '* a\n\n***\ne'],
  ['another text', (editor: Editor) => editor.commands.setContent('<p>All is <b>new</b>.</p>'), 'All is **new**.'],
])('writes %s', async (_, change, expected) => {
  // The line end that closes this message is in none of the expected texts.
  const message = messageOf('* a\n\nb_c_\nd\n\n\n***\ne\n')
  const editor = edit(await readDocument(message))
  change(editor)
  expect(await writeDocument(message, editor.getHTML())).toBe(expected)
})

// A pair of stars around a word would make it italic, so both are marked, while the single star
// after the price has no partner. In the second row the two "$$" could enclose the paragraph
// between them.
it.each([
  ['<p>@_anna_: 4,90 €* ($$)</p><p>*so* it is</p>', '@_anna_: 4,90 €* ($$)\n\n\\*so\\* it is'],
  // By itself, neither price would be read as the sign of a formula.
  ['<p>a $$</p><p>x^2 = b_1</p><p>c $$</p>', 'a \\$\\$\n\nx^2 = b_1\n\nc \\$\\$'],
])('marks only those signs of new text that need it: %s', async (html, expected) => {
  // Nothing of this text is left after setContent, so the result shows how new text is written by
  // itself.
  const message = messageOf('Old.')
  const editor = edit(await readDocument(message))
  editor.commands.setContent(html)
  expect(await writeDocument(message, editor.getHTML())).toBe(expected)
})
