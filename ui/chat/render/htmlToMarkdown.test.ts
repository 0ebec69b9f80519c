/*
 * Checks the two ways back from HTML to markdown: one for somebody who edits the text, one for
 * models and searches. Both tables hold a name, the HTML and the exact text expected, so that a
 * new case is one more row. Where a row writes out a formula, the helper builds the MathML around
 * its source.
 */
import { expect, it } from 'vitest'
import { convertHtmlToMarkdown, convertHtmlToText } from './htmlToMarkdown.ts'

/**
 * The source stands in two places, the attribute and the TeX annotation, and goes in as it is: a
 * row has to write "&" as "&amp;" itself. The second annotation has another encoding, and its
 * "italic" must not turn up in a result.
 */
const formula = (source: string) => `<math alttext="${source}"><semantics><mi>x</mi><annotation encoding="application/x-tex">${source}</annotation><annotation encoding="application/x-llamapun">italic</annotation></semantics></math>`

// Signs get backslashes here only where markdown would misread them. In the countdown the list
// starts at 2, so its items would count 2, 3, 4, 5; their values give 2, 1, 0, and the item
// without a value counts on from the one before, to 1.
it.each([
  ['units in a list', '<ul><li>1 g/cm<sup>3</sup>; CO<sub>2</sub></li></ul>', '- 1 g/cm<sup>3</sup>; CO<sub>2</sub>'],
  ['a countdown', '<ol start="2"><li value="2">b</li><li value="1">a</li><li value="0">go</li><li>gone</li></ol>', '2. b\n1. a\n0. go\n1. gone'],
  ['a formula, but not its picture', `<p>Take <span>${formula('x^2')}</span><img src="https://a.example/x.svg" alt="x^2"> of <img src="https://a.example/y.png" alt="y">.</p>`, 'Take $x^2$ of ![y](https://a.example/y.png).'],
  ['a formula of several lines in a table', `<table><tr><th>a</th></tr><tr><td>${formula('\\frac{%\n1}{5\\%}\n+ 1')}</td></tr></table>`, '| a |\n| --- |\n| $\\frac{1}{5\\%} + 1$ |'],
  ['a formula whose marks all mean something', `<p>${formula(String.raw`a&amp;=5 \\&amp;=6 \\[2pt] &amp;=\text{R\&amp;D}`)}</p>`, String.raw`$a&=5 \\&=6 \\[2pt] &=\text{R\&D}$`],
  ['addresses, but leaves the marks in one that needs another', '<p>mia_k@deskly.example, https://a.example/b and https://a.example/Foo_(Bar)</p>', String.raw`mia_k@deskly.example, https://a.example/b and https\://a.example/Foo\_(Bar)`],
  ['the brackets of an address once', '<p>Ann Lee &lt;<a href="mailto:ann@a.example">ann@a.example</a>&gt;, Ben &lt;ben@b.example&gt;</p>', 'Ann Lee <ann@a.example>, Ben <ben@b.example>'],
  ['the date and the signature of a letter', '<p>6. August 2027</p><p>Mia<br data-soft>--<br data-soft>Deskly</p>', '6. August 2027\n\nMia\n--\nDeskly'],
  ['the fields of newsletters', '<p>Hallo *|FNAME|**|LNAME|*, *|so|*, <em>*|FNAME|*</em></p><table><tr><th>*|IF:CITY|*</th></tr></table>', 'Hallo *|FNAME|**|LNAME|*, \\*|so|\\*, *\\*|FNAME|\\**\n\n| *|IF:CITY|* |\n| --- |'],
  ['no formula without a source', '<p>All <math><msup><mn>10</mn><mn>2</mn></msup></math></p>', 'All'],
])('reads %s', (_, html, markdown) => {
  expect(convertHtmlToMarkdown(html).trim()).toBe(markdown)
})

// Here "|" keeps its backslash within a cell only: "string \| null", but "a|b" behind the table.
// The last row nests 40 open tags; if each depth were written twice, it would not end in any
// useful time.
it.each([
  ['words, addresses and commands without marks', '<b>Total:</b>99 €, <a href="https://a.example/?a=1&amp;b=2">pay</a><br>support@firm.example --key=$KEY', '**Total:**99 €, [pay](https://a.example/?a=1&b=2)\nsupport@firm.example --key=$KEY'],
  ['which cell a word is in', '<table><tr><th>Name</th><th>Type</th></tr><tr><td>a_b</td><td>string | null</td></tr></table>a|b', '| Name | Type |\n| --- | --- |\n| a_b | string \\| null |\n\na|b'],
  ['what stands on each line of a cell', '<table><tr><th>Host</th><th>Steps</th></tr><tr><td><div><p>10.20.0.11</p><p>10.30.0.1</p></div></td><td>To do:<ol><li>stop</li><li>start</li></ol></td></tr></table>', '| Host | Steps |\n| --- | --- |\n| 10.20.0.11<br>10.30.0.1 | To do:<br>1. stop<br>2. start |'],
  ['the paragraphs of a page whose text lies in a table within another', '<table><tr><td><table><tr><td><p>a</p><p>b</p></td></tr></table></td></tr></table>', '| |\n| --- |\n| a\n\nb |'],
  ['links of a page whose base is a path', '<base href="/"><a href="x">there</a>', '[there](x)'],
  ['links of a page that names its address', '<a href="x">a</a> <base href="https://a.example/b/"><base href="/c"><a href="x">b</a> <a href="https://[">c</a>', '[a](x) [b](https://a.example/b/x) [c](https://[)'],
  ['bold words in bold words without end', `${'a <b>'.repeat(40)}c`, `${'a **'.repeat(40)}c${'**'.repeat(40)}`],
])('tells models %s', (_, html, text) => {
  expect(convertHtmlToText(html).trim()).toBe(text)
})
