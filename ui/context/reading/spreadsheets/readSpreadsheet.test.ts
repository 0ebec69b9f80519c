/*
 * Tests the way of whole workbooks from their bytes to the text that comes out. The package writes
 * a small workbook as .xlsx, in the old binary form or as OpenDocument, and `change` then edits
 * the XML in the archive where a test needs more than that. `textOf` sends the bytes through
 * `readDocument` and joins the pieces. Most tests compare the complete text: a line with the
 * sheet's name, then a line for each row, with tabs between its cells.
 */
import type { BookType, WorkBook } from '@e965/xlsx'
import { utils, write } from '@e965/xlsx'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { expect, it } from 'vitest'
import { readDocument } from '../readDocument.ts'

/**
 * `bookSST` puts texts into `xl/sharedStrings.xml`, which some tests below edit. Without it they
 * would stand in the cells, and those edits would find nothing.
 */
const make = (book: WorkBook, bookType: BookType) => new Uint8Array(write(book, { type: 'array', bookType, bookSST: true }))

/** Changes the files in a workbook, by their paths, or adds them. */
function change(workbook: Uint8Array, changes: Record<string, (xml: string) => string>): Uint8Array {
  const files = unzipSync(workbook)
  // The changed files come last and so replace those of the same path. A path that the archive
  // lacks begins as an empty text, so a change that ignores its argument adds a file. A `replace`
  // that finds nothing gives no error.
  return zipSync({ ...files, ...Object.fromEntries(Object.entries(changes).map(([path, changeXml]) => [path, strToU8(changeXml(strFromU8(files[path] ?? new Uint8Array())))])) })
}

async function textOf(bytes: Uint8Array): Promise<string> {
  const { pieces } = await readDocument(bytes, 'a')
  return (await Array.fromAsync(pieces)).map(({ content }) => content).join('').trim()
}

function makeQuarter(bookType: BookType): Uint8Array {
  // The first row ends before the hidden column B, so its mark has to wait for "May". It stands
  // only there, not again at Ben's 1.
  const sheet = utils.aoa_to_sheet([['Firm'], [null, 'May', 'June', 'Quarter'], ['Ben', 1, 2, 3]])
  sheet['!cols'] = [{}, { hidden: true }, {}, {}]
  return make({ SheetNames: ['Year'], Sheets: { Year: sheet } }, bookType)
}

it.each(['xlsx', 'biff8'] as const)('names the hidden columns of a workbook: %s', async (bookType) => {
  expect(await textOf(makeQuarter(bookType))).toBe('Sheet: Year\nFirm\n\tMay [hidden column]\tJune\tQuarter\nBen\t1\t2\t3')
})

it('names hidden columns also where a file claims to have billions', async () => {
  // `keepHiddenColumns` cuts this stretch to 500 columns, 4 to 503, before the package sees it.
  // "May" has no mark here, since the new tag replaces the one that hid column B.
  const workbook = change(makeQuarter('xlsx'), { 'xl/worksheets/sheet1.xml': xml => xml.replace(/<cols>.*<\/cols>/, '<cols><col min="4" max="9000000000" hidden="1"/></cols>') })
  expect(await textOf(workbook)).toMatch(/\tMay\tJune\tQuarter \[hidden column\]\n/)
})

it('keeps a blank that must not break, but no row of them', async () => {
  // Three such blanks become one plain blank. So does the line break within a cell, since a new
  // line means a new row.
  const sheet = utils.aoa_to_sheet([['Quoi\u00A0!', '$\u00A0\u00A0\u00A05', 'a\nb']])
  expect(await textOf(make({ SheetNames: ['Year'], Sheets: { Year: sheet } }, 'xlsx'))).toBe('Sheet: Year\nQuoi\u00A0!\t$ 5\ta b')
})

it('keeps the dates that have a comment or are hidden', async () => {
  // Makes new cells for each row: the sheet keeps the objects it is given, and a shared one would
  // carry the comment of A1 into the second row.
  const dates = () => [1, 2].map(() => ({ t: 'n', v: 46085, z: 'yyyy-mm-dd' }))
  const sheet = utils.aoa_to_sheet([dates(), dates()])
  utils.cell_add_comment(sheet.A1, 'Late', 'Ben')
  Object.assign(sheet, { '!cols': [{}, { hidden: true }], '!rows': [{}, { hidden: true }] })
  expect(await textOf(make({ SheetNames: ['Year'], Sheets: { Year: sheet } }, 'xlsx'))).toBe('Sheet: Year\n2026-03-04 [Comment by Ben: Late]\t2026-03-04 [hidden column]\n2026-03-04\t2026-03-04 [hidden row]')
})

it('marks what is crossed out: a cell, or a part of its text', async () => {
  const sheet = utils.aoa_to_sheet([['Cage', { t: 'n', v: 5, z: '0.00' }], ['for Ann', 7]])
  // The added font is the second, so its number is 1. Number format 2 is the built-in "0.00",
  // which only the cell with 5 has, so no other cell is crossed out. "Ann" is struck by the font
  // of its own part.
  const workbook = change(make({ SheetNames: ['Year'], Sheets: { Year: sheet } }, 'xlsx'), {
    'xl/styles.xml': xml => xml.replace('</fonts>', '<font><strike/></font></fonts>').replace(/(<xf numFmtId="2" fontId=)"0"/, '$1"1"'),
    'xl/sharedStrings.xml': xml => xml.replace('<t>for Ann</t>', '<r><t>for </t></r><r><rPr><strike/></rPr><t>Ann</t></r>'),
  })
  expect(await textOf(workbook)).toBe('Sheet: Year\nCage\t~~5.00~~\nfor ~~Ann~~\t7')
})

it('reads the raised figures and Greek letters in a text of several looks', async () => {
  const parts = '<r><t>&lt; 10</t></r><r><rPr><vertAlign val="superscript"/></rPr><t>2</t></r><r><rPr><rFont val="Symbol"/></rPr><t xml:space="preserve"> m</t></r><r><t>g</t></r>'
  // The same parts stand among the shared texts and in a cell itself, and both must read alike.
  const workbook = change(make({ SheetNames: ['Year'], Sheets: { Year: utils.aoa_to_sheet([['germs']]) } }, 'xlsx'), {
    'xl/sharedStrings.xml': xml => xml.replace('<t>germs</t>', parts),
    'xl/worksheets/sheet1.xml': xml => xml.replace('</row>', `<c r="B1" t="inlineStr"><is>${parts}</is></c></row>`),
  })
  expect(await textOf(workbook)).toBe('Sheet: Year\n< 10² μg\t< 10² μg')
})

it('reads all rows, signs and text boxes of a workbook that a script has written', async () => {
  const boxOf = (text: string) => `<xdr:sp><xdr:txBody><a:p><a:r><a:t>${text}</a:t></a:r></a:p></xdr:txBody></xdr:sp>`
  const sheet = utils.aoa_to_sheet([['Task'], ['late'], ['done']])
  // The dimension names one row though there are three: trusting it would lose "late" and "done".
  // 128308 does not fit into 16 bits. Only the relations file ties the drawing to the sheet, and
  // the box in `mc:Fallback` must not appear.
  const workbook = change(make({ SheetNames: ['Year'], Sheets: { Year: sheet } }, 'xlsx'), {
    'xl/worksheets/sheet1.xml': xml => xml.replace(/<dimension[^>]*>/, '<dimension ref="A1:B1"/>'),
    'xl/sharedStrings.xml': xml => xml.replace('late', '&#128308; late'),
    'xl/worksheets/_rels/sheet1.xml.rels': () => '<Relationships><Relationship Id="rId1" Target="../drawings/drawing1.xml"/></Relationships>',
    'xl/drawings/drawing1.xml': () => `${boxOf('In &amp; out')}<mc:Fallback xmlns="">${boxOf('Not shown')}</mc:Fallback>`,
  })
  expect(await textOf(workbook)).toBe('Sheet: Year\nTask\n🔴 late\ndone\n[Text box: In & out]')
})

it('refuses a workbook that has lost a sheet, but reads one that only names it', async () => {
  const sheet = utils.aoa_to_sheet([['Cage']])
  const { 'xl/worksheets/sheet2.xml': _, ...files } = unzipSync(make({ SheetNames: ['Year', 'Macro'], Sheets: { Year: sheet, Macro: sheet } }, 'xlsx'))
  const workbook = zipSync(files)
  await expect(textOf(workbook)).rejects.toThrow('damaged')
  // The pattern fits only the last sheet in the list, so "Macro" alone loses its link to a file.
  // It then counts as a sheet without rows, not as damage.
  const leftover = change(workbook, { 'xl/workbook.xml': xml => xml.replace(/r:id="[^"]*"(?=\/><\/sheets>)/, 'r:id=""') })
  expect(await textOf(leftover)).toBe('Sheet: Year\nCage\n\nSheet: Macro')
})

it('names a picture that lies in a cell', async () => {
  // `namePictures` acts only where the listed kinds of rich values are all pictures, so the test
  // adds that list. `vm` tells this error from a plain "#VALUE!".
  const workbook = change(make({ SheetNames: ['Year'], Sheets: { Year: utils.aoa_to_sheet([['Cage', 5]]) } }, 'xlsx'), {
    'xl/worksheets/sheet1.xml': xml => xml.replace(/<c r="B1".*?<\/c>/, '<c r="B1" t="e" vm="1"><v>#VALUE!</v></c>'),
    'xl/richData/rdrichvaluestructure.xml': () => '<rvStructures><s t="_localImage"/></rvStructures>',
  })
  expect(await textOf(workbook)).toBe('Sheet: Year\nCage\t[Picture]')
})

it('reads a comment that others can answer', async () => {
  const sheet = utils.aoa_to_sheet([['Cage']])
  utils.cell_add_comment(sheet.A1, 'Geprüft & gut?', 'Ben')
  sheet.A1.c[0].T = true
  expect(await textOf(make({ SheetNames: ['Year'], Sheets: { Year: sheet } }, 'xlsx'))).toBe('Sheet: Year\nCage [Comment by Ben: Geprüft & gut?]')
})

it('reads a comment of an old workbook without the looks behind it', async () => {
  const sheet = utils.aoa_to_sheet([['Cage']])
  utils.cell_add_comment(sheet.A1, 'Too much?\0\0\x05\0', 'Ben')
  expect(await textOf(make({ SheetNames: ['Year'], Sheets: { Year: sheet } }, 'biff8'))).toBe('Sheet: Year\nCage [Comment by Ben: Too much?]')
})

it('names nobody for a comment without an author', async () => {
  const sheet = utils.aoa_to_sheet([['Cage']])
  utils.cell_add_comment(sheet.A1, 'Too much?')
  // The package writes "SheetJS" where no author is given, so the name has to be taken out of the
  // file.
  const workbook = change(make({ SheetNames: ['Year'], Sheets: { Year: sheet } }, 'xlsx'), { 'xl/comments1.xml': xml => xml.replace('SheetJS', '') })
  expect(await textOf(workbook)).toBe('Sheet: Year\nCage [Comment: Too much?]')
})

it('names the sheets of an OpenDocument file as they are, and which are hidden', async () => {
  const sheet = utils.aoa_to_sheet([[1]])
  // The name gets a decimal and a hexadecimal code. "Old" is hidden only through its style: it
  // names "gone", whose `table:display` is false.
  const workbook = change(make({ SheetNames: ['P&L Baer', 'Old'], Sheets: { 'P&L Baer': sheet, 'Old': sheet } }, 'ods'), {
    'content.xml': xml => xml.replace('Baer', 'B&#228;r &#x1F43B;').replace(/(table:name="Old" table:style-name=)"\w+"/, '$1"gone"').replace('</office:automatic-styles>', '<style:style style:name="gone" style:family="table"><style:table-properties table:display="false"/></style:style>$&'),
  })
  expect(await textOf(workbook)).toBe('Sheet: P&L Bär 🐻\n1\n\nSheet: Old (hidden)\n1')
})

it('names the hidden rows and columns of an OpenDocument file, also where they are grouped or repeated', async () => {
  const sheet = utils.aoa_to_sheet([['Firm', 'May', 'June', 'Quarter'], ['Ben', 1, 2, 3], ['Ann', 4, 5, 9], ['Sum', 5, 7, 12]])
  // 1, 2 and 16381 columns make 16384, the full width. The hidden two are B and C, "May" and
  // "June".
  const columns = '<table:table-column/><table:table-column-group><table:table-column table:visibility="collapse" table:number-columns-repeated="2"/></table:table-column-group><table:table-column table:number-columns-repeated="16381"/>'
  const looks = [' table:style-name="a"', ' table:number-rows-repeated="2"', ' table:visibility="filter"', '']
  // Ben's row counts twice, so Ann's is the fourth: counting tags alone would mark the second Ben.
  // Each row takes the next entry of `looks`, so there must be as many entries as rows. Of the
  // nine billion hidden rows at the end, `looksOf` notes none behind the data.
  const workbook = change(make({ SheetNames: ['Year'], Sheets: { Year: sheet } }, 'ods'), {
    'content.xml': xml => xml
      .replace(/<table:table-row(?=>)/g, tag => tag + looks.shift()!)
      .replace(/<table:table-row/, `${columns}<table:table-header-rows>$&`)
      .replace('</table:table-row>', '$&</table:table-header-rows>')
      .replace('</table:table>', '<table:table-row table:visibility="collapse" table:number-rows-repeated="9000000000"><table:table-cell/></table:table-row>$&'),
  })
  expect(await textOf(workbook)).toBe('Sheet: Year\nFirm\tMay [hidden column]\tJune [hidden column]\tQuarter\nBen\t1\t2\t3\nBen\t1\t2\t3\nAnn\t4\t5\t9 [hidden row]\nSum\t5\t7\t12')
})

it('reads the text boxes and raised figures of an OpenDocument file that has no styles of its own, and words below a picture', async () => {
  const workbook = change(make({ SheetNames: ['Year'], Sheets: { Year: utils.aoa_to_sheet([['germs']]) } }, 'ods'), {
    'content.xml': xml => xml
      .replace('</office:automatic-styles>', '<style:style style:name="up" style:family="text"><style:text-properties style:text-position="super 58%"/></style:style>$&')
      .replace('germs', '10<text:span text:style-name="up">5</text:span>')
      .replace('</table:table-cell>', '<draw:frame><draw:image/></draw:frame>$&')
      .replace(/<table:table [^>]*>/, '$&<table:shapes><draw:rect/><draw:frame><draw:text-box><text:p>In<text:s/>euros</text:p></draw:text-box></draw:frame></table:shapes>'),
  })
  // Without `styles.xml` the raised position can come only from the style added to `content.xml`.
  const { 'styles.xml': _, ...files } = unzipSync(workbook)
  expect(await textOf(zipSync(files))).toBe('Sheet: Year\n10⁵\n[Text box: In euros]')
})
