// @vitest-environment happy-dom
import { createDocument, Editor, getHTMLFromFragment, getSchema } from '@tiptap/core'
import { expect, it, onTestFinished } from 'vitest'
import { citedSources } from '#ui/chat/citations/citedSources.ts'
import { copiedHtml } from './copiedHtml.ts'
import { copiedText } from './copiedText.ts'
import { forgeExtensions } from './forgeExtensions.ts'
import { keepItemNumbers } from './itemNumbers.ts'

/**
 * The editor is destroyed when the running test ends, so a test may open several.
 */
function edit(content: string): Editor {
  const editor = new Editor({ extensions: forgeExtensions(() => ''), content, injectCSS: false })
  onTestFinished(() => editor.destroy())
  return editor
}

/**
 * The empty cell and the line break within a cell are there on purpose: both could upset the
 * columns and rows of the plain text.
 */
const MINUTES = `<p>Minutes</p>
<table><tr><th>Part</th><th>Costs</th></tr><tr><td></td><td>5<br>or 6</td></tr></table>
<ul><li>Crane<ul><li>old</li></ul></li><li>Quay</li></ul>
<ol><li>Go</li><li>Stay</li></ol>`

it('copies rows and items as lines, and a single word as it is', () => {
  const { state: { doc } } = edit(MINUTES)
  // The empty cell still yields its tab, which keeps "5 or 6" in the second column. The break in
  // that cell becomes a space, because a line break would begin another row.
  expect(copiedText(doc.content)).toBe('Minutes\n\nPart\tCosts\n\t5 or 6\n\n- Crane\n  - old\n- Quay\n\n1. Go\n2. Stay')
  let at = 0
  doc.descendants((node, position) => void (node.text === 'Quay' && (at = position)))
  // The slice includes its parents, so the list and the item still stand around the three letters.
  // With a single text block that holds anything, `copiedText` leaves out the "- ".
  expect(copiedText(doc.slice(at, at + 3, true).content)).toBe('Qua')
})

it('copies the numbers that items have in the document', () => {
  // The outer items count 4, 5, 8 and 9: the third sets its own value, and the fourth goes on from
  // there.
  const { state: { doc }, schema } = edit('<ol start="4"><li>A crane</li><li>The crane of 4<ol><li>of steel</li><li>of wood</li></ol></li><li value="8">A quay</li><li>The quay of 8</li></ol>')
  const copy = (first: string, last: string) => {
    const places: Record<string, number> = {}
    doc.descendants((node, place) => void (places[node.text ?? ''] = place))
    // The slice holds nothing of the items before it, so the place in the whole document is handed
    // over as well.
    const { content } = keepItemNumbers(doc.slice(places[first]!, places[last]! + last.length, true), doc.resolve(places[first]!))
    // The pattern needs a space behind the name and thus finds just the lists and items that carry
    // attributes.
    return [copiedText(content), getHTMLFromFragment(content, schema).match(/<(?:ol|li) [^<>]*>/g)]
  }
  expect(copy('The crane of 4', 'A quay')).toEqual(['5. The crane of 4\n   1. of steel\n   2. of wood\n8. A quay', ['<ol start="5">', '<li value="8">']])
  // This copy begins inside the inner list. Its outer item has no paragraph and gets no line in
  // the text, but the HTML still starts the outer list at 5 and the inner one at 2.
  expect(copy('of wood', 'The quay of 8')).toEqual(['2. of wood\n8. A quay\n9. The quay of 8', ['<ol start="5">', '<ol start="2">', '<li value="8">']])
})

it('takes the tasks of a copied message, and copies them with their signs', () => {
  const editor = edit('')
  // One task is bare text in its item and the other stands in a paragraph; both forms must be
  // read.
  editor.view.pasteHTML('<ul><li>☑ Send the offer</li><li><p>☐ Call Dora</p></li></ul>')
  expect(editor.getHTML()).toContain('type="checkbox" checked')
  expect(copiedText(editor.state.doc.content).trim()).toBe('☑ Send the offer\n☐ Call Dora')
})

it('hands tasks to other programs with signs, and makes tasks of these again', () => {
  const html = edit('<ul><li><input type="checkbox" checked><p>Send the <b>offer</b></p></li><li><input type="checkbox"><p>Call Dora</p><ul><li><input type="checkbox" checked><p>Find her number</p></li><li><p>plain</p></li></ul></li></ul>').getHTML()
  const copied = copiedHtml(html)
  // The sign must be all that stands beside the text, since boxes and wrappers would keep the
  // editor from reading the tasks again.
  expect(copied).not.toMatch(/<input|<div/)
  const pasted = edit('')
  pasted.view.pasteHTML(copied)
  // Three boxes for four items: "plain" had none and must not gain one.
  expect(pasted.getHTML().match(/<input[^>]*>/g)).toHaveLength(3)
  expect(copiedText(pasted.state.doc.content).trim()).toBe('☑ Send the offer\n☐ Call Dora\n  ☑ Find her number\n  - plain')
})

it('hands the cited sources to other programs below the text', () => {
  // The text cites only the second source, so the first must be missing from the list. The title
  // holds angle brackets to show that it is written as text and not as an element.
  const sources = citedSources('May [2].', [{ url: 'https://a.example' }, { url: 'https://b.example/x', title: 'B <draft>' }])
  expect(copiedHtml('<p>May [2].</p><div data-forge-writer data-prompt="Be kind"></div>', sources)).toBe('<p>May [2].</p><ul><li>[2] <a href="https://b.example/x">B &lt;draft&gt;</a></li></ul>')
})

it('keeps the fields of newsletters that are pasted, and marks other words', () => {
  const editor = edit('')
  // A field has a single star outside each bar and must survive as typed, while the double stars
  // around "|ABC|" still mean bold.
  editor.view.pasteText('Hallo *|FNAME|*, **|ABC|** and *so*')
  expect(editor.getHTML()).toBe('<p>Hallo *|FNAME|*, <strong>|ABC|</strong> and <em>so</em></p>')
})

it('copies a formula between its signs, and reads it again', () => {
  const schema = getSchema(forgeExtensions(() => ''))
  const copy = (html: string) => getHTMLFromFragment(createDocument(html, schema).content, schema)
  const html = copy('<p>So <span class="katex"><annotation>a^2</annotation></span></p>')
  expect(html.replace(/<[^<>]*>/g, '')).toBe('So $a^2$')
  // The second reading takes the source from the `annotation` element alone; otherwise the dollar
  // signs around it would become part of the formula.
  expect(copy(html)).toBe(html)
})

it('copies readings above words in brackets, and reads them again', () => {
  // The first word has readings without `rp` brackets, the second brings its own. Both must end up
  // with exactly one pair.
  const html = '<p><ruby>東<rt>とう</rt>京<rt>きょう</rt></ruby>の<ruby>学生<rp>(</rp><rt>がくせい</rt><rp>)</rp></ruby></p>'
  const { view, state: { doc } } = edit(html)
  const text = '東(とう)京(きょう)の学生(がくせい)'
  expect(copiedText(doc.content)).toBe(text)
  const { dom } = view.serializeForClipboard(doc.slice(0, doc.content.size))
  // No ruby element may be left in the copied HTML; the brackets alone tell what is a reading.
  expect([dom.textContent, dom.querySelector('ruby, rt, rp')]).toEqual([text, null])
  const pasted = edit('')
  pasted.view.pasteHTML(dom.innerHTML)
  expect(pasted.getHTML()).toContain('京<rp data-markup="">(</rp><rt data-markup="">きょう</rt>')
  // Who copies only the reading wants it as it is.
  const reading = doc.slice(2, 4)
  expect([copiedText(reading.content), view.serializeForClipboard(reading).dom.textContent]).toEqual(['とう', 'とう'])
})

it('shows Arabic lists and tables from the right, and tells other programs so', () => {
  // The first paragraph begins with a Latin name, yet the document must count as running from the
  // right.
  const { view, state: { doc } } = edit('<p>Siemens تدفع المبلغ قبل نهاية الشهر</p><ul><li>Excel</li><li>العقد</li></ul><table><tr><td>العقد</td></tr></table><pre><code>a[1]</code></pre><p>Please pay it until Monday.</p>')
  expect(view.dom.dir).toBe('rtl')
  // Within the editor only blocks that run against the document are marked, here the code and the
  // English paragraph.
  expect([...view.dom.querySelectorAll('[dir]')].map(({ textContent }) => textContent)).toEqual(['a[1]', 'Please pay it until Monday.'])
  expect([...view.dom.querySelectorAll('.one-script')].map(({ textContent }) => textContent)).toEqual(['Excel'])
  const { dom } = view.serializeForClipboard(doc.slice(0, doc.content.size))
  // Copied HTML marks the opposite set: whatever runs from the right, with the table and its cell
  // marked besides the `div` around them.
  expect([...dom.querySelectorAll('[dir=rtl]')].map(({ localName }) => localName)).toEqual(['p', 'ul', 'div', 'table', 'td'])

  // A table by itself runs as it does among the English words around it.
  const english = edit('<p>Two greetings</p><table><tr><td>Hello</td><td>مرحبا</td></tr></table>')
  // The paragraph takes 15 places, its 13 letters and both its ends, so the table begins at 15.
  english.commands.setNodeSelection(15)
  expect(english.view.serializeForClipboard(english.state.selection.content()).dom.innerHTML).toMatch(/<table>.*مرحبا/)
})
