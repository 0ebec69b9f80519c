/*
 * Builds small OpenDocument texts in memory, sends them through readOfficeFile and compares the
 * plain text that comes back. The short helpers produce fragments of a body, and read sets such a
 * body between the shared list and text styles, which go into the content, and the outline, which
 * goes into the style sheet. A case therefore covers numbering, hidden text and symbol signs
 * together, as a reader of the file would get them.
 */
import { strToU8 } from 'fflate'
import { expect, it } from 'vitest'
import { readOfficeFile } from '../readOfficeFile.ts'

/**
 * The prefixes must be bound for the markup to be well-formed with namespaces. The numbering and
 * hiding code matches tags by prefix, so made-up URNs do.
 */
const names = ['office', 'style', 'text', 'table', 'fo', 'svg', 'loext'].map(name => `xmlns:${name}="urn:${name}"`).join(' ')
const level = (place: number, format: string, more = '') => `<text:list-level-style-number text:level="${place}" style:num-format="${format}" ${more}/>`
/**
 * The empty list style closes itself, and must not be taken for the beginning of "Clauses". On
 * level 3 of that style, start 2 with letter sync gives "b", and the format names the level twice:
 * "bb)". "Letters" starts at 27 without the sync, so it goes on with "aa", "ab". "Preface" has an
 * empty list style name, which counts as a value: the search stops there, before it reaches
 * "Chapter", and the heading gets no number.
 */
const looks = [
  '<text:list-style style:name="Empty"/>',
  `<text:list-style style:name="Clauses">${level(1, '1', 'style:num-prefix="§ "')}${level(2, '1', 'text:display-levels="2" style:num-suffix=")"')}${level(3, 'a', 'loext:num-list-format="%3%%3%)" text:start-value="2" style:num-letter-sync="true"')}</text:list-style>`,
  '<text:list-style style:name="Notes"><text:list-level-style-number style:num-format="i" style:num-suffix="." text:level="1"/></text:list-style>',
  `<text:list-style style:name="Letters">${level(1, 'a', 'text:start-value="27"')}</text:list-style>`,
  '<style:font-face style:name="Signs" svg:font-family="Symbol"/>',
  '<style:style style:name="Sign" style:family="text"><style:text-properties style:font-name="Signs"/></style:style>',
  '<style:font-face style:name="Boxes" svg:font-family="&apos;Wingdings 2&apos;"/>',
  '<style:style style:name="Box" style:family="text"><style:text-properties style:font-name="Boxes"/></style:style>',
  '<style:style style:name="Secret" style:family="text"><style:text-properties text:display="none"/></style:style>',
  '<style:style style:name="Aside" style:family="paragraph"><style:text-properties text:display="none"/></style:style>',
  '<style:style style:name="Shown" style:family="text"><style:text-properties text:display="true"/></style:style>',
  '<style:style style:name="Chapter" style:family="paragraph" style:default-outline-level="1"/>',
  '<style:style style:name="Preface" style:family="paragraph" style:parent-style-name="Chapter" style:list-style-name=""/>',
].join('')
const outline = '<text:outline-style style:name="Outline"><text:outline-level-style text:level="1" style:num-format="A"/><text:outline-level-style text:level="2" style:num-format="1" text:display-levels="2"/></text:outline-style>'

async function read(body: string, outlineStyle = outline): Promise<string> {
  const parts = {
    'content.xml': `<office:document-content ${names}><office:automatic-styles>${looks}</office:automatic-styles><office:body><office:text>${body}</office:text></office:body></office:document-content>`,
    'styles.xml': `<office:document-styles ${names}><office:styles>${outlineStyle}</office:styles></office:document-styles>`,
  }
  const files = Object.fromEntries(Object.entries(parts).map(([path, markup]) => [path, strToU8(markup) as Uint8Array<ArrayBuffer>]))
  const { pieces } = await readOfficeFile(files, 'odt')
  // Nothing is put between the pieces, so each line break in the result comes from their content.
  return (await Array.fromAsync(pieces)).map(({ content }) => content).join('')
}

const paragraph = (text: string, style = '') => `<text:p text:style-name="${style}">${text}</text:p>`
const shown = (text: string) => `<text:span text:style-name="Shown">${text}</text:span>`
const heading = (text: string, style: string, level = 1) => `<text:h text:style-name="${style}" text:outline-level="${level}">${text}</text:h>`
const item = (content: string, more = '') => `<text:list-item ${more}>${content}</text:list-item>`
/**
 * Names no style, so the list takes that of the list around it, and its items count one level
 * deeper.
 */
const inner = (...items: string[]) => `<text:list>${items.join('')}</text:list>`
const list = (more: string, ...items: string[]) => `<text:list ${more}>${items.join('')}</text:list>`
const clauses = 'text:style-name="Clauses"'
const table = (...cells: string[]) => `<table:table><table:table-row>${cells.map(cell => `<table:table-cell>${cell}</table:table-cell>`).join('')}</table:table-row></table:table>`

// In the expected texts "|" stands for a line break. A second list within an item cuts the counts
// back to the outer level, hence "1.1)" twice. An item without a paragraph never counts itself, so
// the inner list fills in the start of the level above: "1.1) b", then "§ 2 c". Level 30,000,000
// is brought down to 10, which has no format here, and -5 up to 1, so "c" follows "A" as "B". A
// shown span outweighs its hidden paragraph, but not a hidden section.
it.each([
  ['the numbers of all levels', list(clauses, item(paragraph('a') + inner(item(paragraph('b') + inner(item(paragraph('c')))), item(paragraph('d') + paragraph('e')))), item(paragraph('f'))), '§ 1 a|1.1) b|bb) c|1.2) d|e|§ 2 f'],
  ['numbers in a table, and behind it', table(list(clauses, item(paragraph(''))), paragraph('x')) + list(`${clauses} text:continue-numbering="true"`, item(paragraph('a'))), '§ 1\tx|§ 2 a'],
  ['lists that go on after another', list(`${clauses} xml:id="first"`, item(paragraph('a'))) + list('text:style-name="Notes"', item(paragraph('b'))) + list(`${clauses} text:continue-list="first"`, item(paragraph('c'))) + list(clauses, item(paragraph('d'))), '§ 1 a|i. b|§ 2 c|§ 1 d'],
  ['lists that begin anew within an item, or at another number', list(clauses, item(paragraph('a') + inner(item(paragraph('b'))) + inner(item(paragraph('c')))), item(paragraph('d'), 'text:start-value="7"')), '§ 1 a|1.1) b|1.1) c|§ 7 d'],
  ['items without a number, or without a paragraph before their list', list(clauses, `<text:list-header>${paragraph('a')}</text:list-header>`, item(inner(item(paragraph('b')))), item(paragraph('c'))), 'a|1.1) b|§ 2 c'],
  ['letters behind "z"', list('text:style-name="Letters"', item(paragraph('x')), item(paragraph('y'))), 'aa x|ab y'],
  ['the numbers of headings, unless their style has none', heading('a', 'Preface') + heading('b', 'Chapter') + heading('c', 'Chapter', 2) + heading('d', 'Chapter'), 'a|A b|A.1 c|B d'],
  ['headings on a level that no text has', heading('a', 'Chapter') + heading('b', 'Chapter', 30_000_000) + heading('c', 'Chapter', -5), 'A a|b|B c'],
  ['what was filled in, and signs of symbol fonts', paragraph('<loext:content-control loext:checkbox="true">☒</loext:content-control> yes, 10 <text:span text:style-name="Sign">\uF0A3</text:span> 20 <text:span text:style-name="Box">\uF052</text:span>'), '☒ yes, 10 ≤ 20 ☑'],
  ['nothing hidden', `${paragraph('a<text:span text:style-name="Secret">b<text:span>c</text:span></text:span>d')}${paragraph(`e${shown('f')}g`, 'Aside')}<text:section text:display="none">${paragraph(shown('h'))}</text:section>${paragraph('i')}`, 'ad|f|i'],
])('reads of an OpenDocument text %s', async (_, body, expected) => {
  // Spaces before a break and blank lines after it fold into one "|", while the tab between two
  // cells stays.
  expect((await read(body)).split(/ *\n\s*/).join('|')).toBe(expected)
})

// "Chapter" names no list style, which is enough for its headings to follow the outline. The empty
// case leaves a tag without attributes.
it.each(['', ' style:name="WW_OutlineListStyle"'])('numbers headings by the outline, whatever its name: %s', async (name) => {
  expect(await read(heading('a', 'Chapter'), outline.replace(' style:name="Outline"', name))).toBe('A a')
})
