/*
 * Checks that a letter's page header ends up above its text, but only when it holds for the whole
 * text. Small builders assemble OpenDocument markup and rich text from strings, and each case runs
 * through the real reader, whose complete output is compared. The two tables expect largely the
 * same rules of both formats.
 */
import { strToU8 } from 'fflate'
import { expect, it } from 'vitest'
import { readOfficeFile } from './readOfficeFile.ts'
import { readRtf } from './rtf/readRtf.ts'

/**
 * The addresses are made up and only bind the prefixes that the markup below uses.
 */
const names = ['office', 'style', 'text', 'draw'].map(name => `xmlns:${name}="urn:${name}"`).join(' ')
/**
 * `more` lands behind the header in the same master page, where a variant such as
 * `style:header-first` belongs.
 */
const pages = (name: string, header: string, more = '') => `<style:master-page style:name="${name}"><style:header><text:p>${header}</text:p></style:header>${more}</style:master-page>`
const style = (name: string, more: string) => `<style:style style:name="${name}" style:family="paragraph" ${more}/>`
const paragraph = (text: string, style = '') => `<text:p text:style-name="${style}">${text}</text:p>`
const list = (...items: string[]) => `<text:list text:style-name="List">${items.map(item => `<text:list-item>${item}</text:list-item>`).join('')}</text:list>`

async function readOpenDocument(masterPages: string, body: string): Promise<string> {
  const listStyle = '<text:list-style style:name="List"><text:list-level-style-number text:level="1" style:num-format="1" style:num-suffix="."/></text:list-style>'
  // `Second` names its master page itself, while `Based` gets there only through its parent
  // `Chapter` in the other part, so parents must be followed across both.
  const parts = {
    'content.xml': `<office:document-content ${names}><office:automatic-styles>${style('Second', 'style:master-page-name="Second"')}${style('Based', 'style:parent-style-name="Chapter"')}${listStyle}</office:automatic-styles><office:body><office:text>${body}</office:text></office:body></office:document-content>`,
    'styles.xml': `<office:document-styles ${names}><office:styles>${style('Chapter', 'style:master-page-name="Second"')}</office:styles><office:master-styles>${masterPages}</office:master-styles></office:document-styles>`,
  }
  const files = Object.fromEntries(Object.entries(parts).map(([path, markup]) => [path, strToU8(markup) as Uint8Array<ArrayBuffer>]))
  const { pieces } = await readOfficeFile(files, 'odt')
  return (await Array.fromAsync(pieces)).map(({ content }) => content).join('')
}

/**
 * The reader marks both fields, and the count keeps its digits. Number, slash and count then match
 * as one, so "Patient: Ann, page 2/12" shrinks to "Patient: Ann, page".
 */
const numbers = '<text:page-number>2</text:page-number>/<text:page-count>12</text:page-count>'
const twoLetters = pages('Standard', 'Patient: Ann') + pages('Second', 'Patient: Zoe')
// A text that begins with `Second` gets only Zoe, as a master page that no text uses must not
// count. Once a later paragraph changes the page, Ann and Zoe differ, and `addHeaders` returns the
// text alone. The lines of the drawn shape pass its filter only through the letter "A".
it.each([
  ['without page numbers', pages('Standard', `Patient: Ann, page ${numbers}`), paragraph('Dear Ben'), 'Patient: Ann, page\n\nDear Ben'],
  ['with the paragraphs of a drawn shape apart', pages('Standard', '<draw:custom-shape><text:p>12.03.1950</text:p><text:p>4711 A</text:p></draw:custom-shape>'), paragraph('Dear Ben'), '12.03.1950\n4711 A\n\nDear Ben'],
  ['of the pages that the text has', twoLetters, paragraph('Dear Ben', 'Second'), 'Patient: Zoe\n\nDear Ben'],
  ['of the pages that a list has', twoLetters, list(paragraph('Dear Ben', 'Second')), 'Patient: Zoe\n\n1. Dear Ben'],
  ['of the pages that a list begins', pages('Standard', 'Patient: Old') + pages('Second', ''), list(paragraph('Dear Ben', 'Second')) + paragraph('Bye'), '1. Dear Ben\n\nBye'],
  ['not if a later letter has another', twoLetters, paragraph('Dear Ben') + paragraph('Dear Al', 'Second'), 'Dear Ben\n\nDear Al'],
  ['not if a later item of a list has another', twoLetters, list(paragraph('Dear Ben'), paragraph('Dear Al', 'Second')), '1. Dear Ben\n2. Dear Al'],
  ['not if another comes from the style of a style', twoLetters, paragraph('Dear Ben') + paragraph('Dear Al', 'Based'), 'Dear Ben\n\nDear Al'],
  ['not if it is switched off', pages('Standard', 'Patient: Ann', '<style:header-first style:display="false"><text:p>Patient: Old</text:p></style:header-first>'), paragraph('Dear Ben'), 'Patient: Ann\n\nDear Ben'],
  ['not above a scan', pages('Standard', 'Patient: Ann'), paragraph(''), ''],
])('writes the page header of an OpenDocument text %s', async (_, masterPages, body, expected) => {
  expect(await readOpenDocument(masterPages, body)).toBe(expected)
})

/**
 * Control words stand before the field's name, so the reader must find it behind them. In a header
 * the page number goes, but in the text the result stays, hence "Dear 2".
 */
const field = (name: string, result: string) => String.raw`{\field{\*\fldinst {\rtlch\fcs1 \af0 \insrsid1  ${name} }}{\fldrslt {\lang7 ${result}}}}`
/**
 * Without `\facingp` and `\titlepg`, only the `\headerr` text counts.
 */
const kinds = String.raw`{\headerl Left}{\headerr Patient: Ann}{\headerf First}`
// `\titlepg` follows the headers it switches on, so which ones count can be settled only after
// reading them. Of "\n\n\tDear Ben" both line breaks go but the tab stays, since the removed part
// must end with a line break. In the last case the brace added below closes the header, and the
// document's own group stays open to the end.
it.each([
  ['without page numbers', String.raw`{\header Patient: Ann, page ${field('PAGE', '2')} of ${field('NUMPAGES', '12')}\par}Dear ${field('PAGE', '2')}`, 'Patient: Ann, page\n\nDear 2'],
  ['without the empty lines below', String.raw`{\header Patient: Ann}\par\par\tab Dear Ben`, 'Patient: Ann\n\n\tDear Ben'],
  ['with a table, within a paragraph', String.raw`Dear {\header\pard\intbl Patient\cell Ann\cell\row\pard Ward 3\par}Ben`, 'Patient\tAnn\nWard 3\n\nDear Ben'],
  ['but none that is switched off', `${kinds}Dear Ben`, 'Patient: Ann\n\nDear Ben'],
  ['of first and left pages', String.raw`\facingp\sectd${kinds}\titlepg Dear Ben`, 'Left\nPatient: Ann\nFirst\n\nDear Ben'],
  ['that all sections have', String.raw`{\*\pgdsctbl{\header Old}}{\header Patient: Ann}Dear Ben\sect\sectd{\header Patient: Ann}Dear Al`, 'Patient: Ann\n\nDear Ben\nDear Al'],
  ['but not if a later letter has another', String.raw`{\header Patient: Ann}Dear Ben\sect\sectd{\header Patient: Zoe}Dear Al`, 'Dear Ben\nDear Al'],
  ['but not above a scan', String.raw`{\header Patient: Ann}\par`, '\n'],
  ['but keeps the text if it is damaged', String.raw`Dear Ben{\header Patient: Ann`, 'Patient: Ann\n\nDear Ben'],
])('writes the page header of a rich text %s', (_, content, expected) => {
  expect(readRtf(strToU8(String.raw`{\rtf1\ansi ${content}}`))).toBe(expected)
})
