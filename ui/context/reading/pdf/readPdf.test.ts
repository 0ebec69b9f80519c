/*
 * Builds small PDFs in memory with pdf-lib, reads them back with `readPdf`, and compares the text
 * with what a person would see on the page. A test passes `Draw` callbacks to `makePdf`, whose
 * bytes go through `piecesOf`, and mostly `textOf`, to an `expect`. Since callbacks write in the
 * order of their calls, a test can give the file another order than the page has. Document-wide
 * settings, such as the producer, go into the `change` callback. The last two tests need no PDF
 * and call `joinAccents` and `joinStrokes` directly.
 */
import type { PDFFont, PDFPage, PDFRef } from 'pdf-lib'
import {
  beginText,
  degrees,
  drawObject,
  endMarkedContent,
  endText,
  moveText,
  PDFDocument,
  PDFHexString,
  PDFName,
  PDFOperator,
  PDFOperatorNames,
  PDFString,
  setCharacterSpacing,
  setFontAndSize,
  showText,
  StandardFonts,
} from 'pdf-lib'
import { expect, it } from 'vitest'
import { joinAccents, joinStrokes } from './joinAccents.ts'
import { readPdf } from './readPdf.ts'

/**
 * Fills one page. The font is the Helvetica that `makePdf` embeds once for the whole document; a
 * callback that needs another one embeds or registers it through `page.doc`.
 */
type Draw = (page: PDFPage, font: PDFFont) => void

/**
 * The place of a callback in `draws` is the place of its page in the file. Heights count from the
 * bottom edge, so that 700 is near the top of a page and a lower line has a smaller y.
 */
async function makePdf(draws: Draw[], change?: (document: PDFDocument) => void): Promise<Uint8Array> {
  const document = await PDFDocument.create()
  const font = await document.embedFont(StandardFonts.Helvetica)
  draws.forEach(draw => draw(document.addPage(), font))
  // Runs after all pages are drawn and before the file is saved, so that it can reach them with
  // `getPage` and flatten a form that it has added.
  change?.(document)
  return document.save()
}

/**
 * Gives one piece for each page, which a test needs if it must see that a page came out empty or
 * what number it bears.
 */
const piecesOf = async (pdf: Uint8Array) => Array.fromAsync((await readPdf(pdf)).pieces)
/**
 * Trims the whole text only at its two ends. Indents inside stay testable, but the first line of a
 * test cannot show its own indent.
 */
const textOf = async (pdf: Uint8Array) => (await piecesOf(pdf)).map(({ content }) => content).join('').trim()

/**
 * `x` and `y` are the left end of the baseline, and the size is 12 unless given.
 */
type Place = readonly [text: string, x: number, y: number, size?: number]

/**
 * Writes in the order of the list, not by place. Tests of reading order rely on this: what comes
 * last in the list comes last in the file, wherever it stands.
 */
const drawAll = (places: readonly Place[]): Draw => (page, font) => places.forEach(([text, x, y, size = 12]) => page.drawText(text, { x, y, size, font }))

/** A drawing with a text of its own, as stamps and signatures are. Further lines follow below. */
function drawingOf(font: PDFFont, x: number, y: number, ...lines: string[]): PDFRef {
  // The font is named again in the drawing's own resources, since `setFontAndSize` looks up "Font"
  // there. `moveText` counts from the start of the line before, so only the first line gets `x`
  // and `y`, and each further one moves by 0 and -14. Registering alone shows nothing: the caller
  // has to draw the result on a page or make it the appearance of a note.
  const { context } = font.doc
  const texts = lines.flatMap((line, index) => [moveText(index === 0 ? x : 0, index === 0 ? y : -14), showText(font.encodeText(line))])
  const resources = { BBox: [0, 0, 600, 800], Resources: { Font: { Font: font.ref } } }
  return context.register(context.formXObject([beginText(), setFontAndSize('Font', 12), ...texts, endText()], resources))
}

/** In a line, each second text stands above the line. */
const LINES = [
  [['10', '2', ' m, 10', '-', '', '3', ' g, m', '2', '/h'], '10² m, 10⁻³ g, m²/h'],
  [['', '14', 'C is old, as in 2008', '1'], '¹⁴C is old, as in 2008¹'],
  [['The 1', 'st', ' of 12', 'a', '', '2', ' and 2', '1', '/2 or ', '1', '/2'], 'The 1st of 12a2 and 2¹/2 or 1/2'],
  [['Only 9.', '99', ' or 9', ',99', ' or 9', '99', ' for it'], 'Only 9.99 or 9,99 or 9⁹⁹ for it'],
  [['12', '1)', ' but f(x) = {', '1'], '12¹⁾ but f(x) = {1'],
  [['Total ', '300'], 'Total 300'],
] as const

// Each text begins exactly where the last one ends, since a gap would part a power from its
// number. Odd places get size 8 and stand 5 higher: 8 is below 0.9 × 12, and the rise of 5 / 12 ≈
// 0.42 lies between the 0.15 and 0.8 that `raiseNumbers` allows. An empty text has no width and
// only shifts the count, as between "-" and "3", which both have to be raised.
it('keeps powers and the marks of notes apart from the number before them', async () => {
  const draw: Draw = (page, font) => LINES.forEach(([texts], line) => {
    let x = 50
    texts.forEach((text, index) => {
      const size = index % 2 ? 8 : 12
      page.drawText(text, { x, y: 700 - 40 * line + (index % 2 ? 5 : 0), size, font })
      x += font.widthOfTextAtSize(text, size)
    })
  })
  expect((await textOf(await makePdf([draw]))).split('\n')).toEqual(LINES.map(([, read]) => read))
})

// The "m" is 10 wide at size 12, so the "2" at 60 touches it and is raised. Nothing stands below
// "Old", and the wide run of blanks in the second row has to show that "24" belongs to "New". The
// patterns ask for a least number of blanks, not an exact one.
it('keeps the empty cell behind a raised number', async () => {
  const draw: Draw = (page, font) => {
    for (const [text, x, y, size] of [['Unit', 50, 700, 12], ['Old', 200, 700, 12], ['New', 350, 700, 12], ['m', 50, 680, 12], ['2', 60, 685, 8], ['24', 350, 680, 12]] as const)
      page.drawText(text, { x, y, size, font })
  }
  expect(await textOf(await makePdf([draw]))).toMatch(/^Unit {10,}Old {10,}New\nm² {30,}24$/)
})

// The numbers at 35 stand left of the words at 50 but come after them in the file. In the second
// line the raised "9" lies between the words and their number "3". The last "1" stands 20 below
// "events.", level with no words, and so stays a line of its own.
it('puts the number of a line before the line, where it stands on the page', async () => {
  const draw: Draw = (page, font) => {
    for (const [text, x, y, size] of [['In run 4', 50, 700, 12], ['2', 35, 700, 6], ['we lost 10', 50, 680, 12], ['9', 50 + font.widthOfTextAtSize('we lost 10', 12), 685, 8], ['3', 35, 680, 6], ['events.', 50, 660, 12], ['1', 35, 640, 8]] as const)
      page.drawText(text, { x, y, size, font })
  }
  expect(await textOf(await makePdf([draw]))).toBe('2 In run 4\n3 we lost 10⁹\nevents.\n1')
})

// Turned by 90 degrees, the texts run upwards: rows lie side by side, 20 apart in x, and cells
// follow each other in y, 100 apart. The empty middle cell leaves about two columns between
// "Perch" and "5", hence the 30 blanks instead of 10.
it('keeps the empty cells of a table that stands on its side', async () => {
  const draw: Draw = (page, font) => [['Cage', 'red', '99'], ['Perch', '', '5']].forEach((cells, row) =>
    cells.forEach((text, column) => page.drawText(text, { x: 100 + 20 * row, y: 50 + 100 * column, size: 10, font, rotate: degrees(90) })))
  expect(await textOf(await makePdf([draw]))).toMatch(/^Cage {10,}red {10,}99\nPerch {30,}5$/)
})

/**
 * Columns are 200 apart and rows 20, with the first row at 700. `columnsOf` sorts these places by
 * x alone; as the sort is stable, the cells of a column keep their order from top to bottom.
 */
const rowsOf = (...rows: string[][]) => rows.flatMap((cells, row) => cells.map((text, column): Place => [text, 50 + 200 * column, 700 - 20 * row]))
/** All names, then all amounts. */
const columnsOf = (...rows: string[][]) => rowsOf(...rows).sort(([, a], [, b]) => a - b)
const LONG_LINE = 'All of the parrots had been sold, and so'

// Each case has its name, the text to read with "|" for the end of a line, and the places in the
// order of the file. In the second case, 1360 - y turns the page over: "Total" goes from 700 to
// 660 and "Perch" from 660 to 700, so that the last row of the file is the top one. The case of
// the centred date narrows the rows from 20 to 14 with the factor 0.7, which puts "3.5." and
// "2024" level with the second and third lines of the cells beside them.
it.each<[string, string, Place[]]>([
  ['a row that is written from the right to the left', 'Parrots 77 24.28', rowsOf(['Parrots', '77', '24.28']).reverse()],
  ['rows that are written from the last to the first', 'Perch 20|Cage 10|Total 30', rowsOf(['Total', '30'], ['Cage', '10'], ['Perch', '20']).map(([text, x, y]) => [text, x, 1360 - y])],
  ['all names before all amounts', 'Perch 20|Cage 10|Total 30', columnsOf(['Perch', '20'], ['Cage', '10'], ['Total', '30'])],
  ['an amount at half height beside a name of two lines', 'Perch and|cage 30|Total 5', [['Total', 50, 660], ['5', 250, 660], ['Perch and', 50, 700], ['cage', 50, 686], ['30', 250, 693]]],
  ['columns of words', 'Red|Green|Blue|Cat|Dog|Bird', columnsOf(['Red', 'Cat'], ['Green', 'Dog'], ['Blue', 'Bird'])],
  ['a scale beside long lines', `${LONG_LINE}|${LONG_LINE}|${LONG_LINE}|40|20|0`, [0, 1, 2].flatMap((row): Place[] => [[LONG_LINE, 50, 700 - 20 * row], [String(40 - 20 * row), 500, 690 - 20 * row]]).sort(([, a], [, b]) => a - b)],
  ['the values of a chart', '20|55|30|40|Jan Feb Mar Apr', [['20', 60, 500], ['55', 160, 640], ['30', 260, 540], ['40', 360, 580], ...['Jan', 'Feb', 'Mar', 'Apr'].map((month, index): Place => [month, 55 + 100 * index, 400])]],
  ['two numbers in a cell beside a longer one', 'Ann Lee|Main Street|Berlin|030 12345|0171 55', [['Ann Lee', 50, 700], ['Main Street', 50, 686], ['Berlin', 50, 672], ['030 12345', 250, 700], ['0171 55', 250, 686]]],
  ['a date that is centred beside longer cells', '3.5.|2024|Opening|of the|new|library|Ann Lee|Main Street|Berlin|Germany', [['3.5.', 50, 686], ['2024', 50, 672], ...columnsOf(['Opening', 'Ann Lee'], ['of the', 'Main Street'], ['new', 'Berlin'], ['library', 'Germany']).map(([text, x, y]): Place => [text, x + 100, 700 - (700 - y) * 0.7])]],
  ['an index in columns', 'Ants 1,|12, 13,|14, 15,|20|Bees 2,|16, 17,|18, 19,|21', columnsOf(['Ants 1,', 'Bees 2,'], ['12, 13,', '16, 17,'], ['14, 15,', '18, 19,'], ['20', '21'])],
  ['roots that hang from the top of their line', 'it is p2 or p3|and no more than this', [['it is', 50, 700], ['p', 78, 708], ['2', 84.6, 700], ['or', 94, 700], ['p', 108, 708], ['3', 114.6, 700], ['and no more than this', 50, 686]]],
  ['texts upon each other', 'What can we do|1.|Buy a cage', [['What can we do', 50, 700], ['Buy a cage', 50, 660], ['1.', 50, 700]]],
])('reads a page as one sees it: %s', async (_, text, places) => {
  // Runs of blanks shrink to one, because these cases test only order and line ends, not the width
  // of the gaps between cells.
  expect((await textOf(await makePdf([drawAll(places)]))).replace(/ +/g, ' ').replaceAll('\n', '|')).toBe(text)
})

it('parts what is stamped onto a page from its texts', async () => {
  const draw: Draw = (page, font) => {
    page.drawText('Total 100', { x: 50, y: 700, size: 12, font })
    // `setXObject` gives the drawing a name on this page, and `drawObject` then shows it by that
    // name; both are needed.
    page.node.setXObject(PDFName.of('Stamp'), drawingOf(font, 300, 40, '2 of 3'))
    page.pushOperators(drawObject('Stamp'))
  }
  expect(await textOf(await makePdf([draw]))).toBe('Total 100\n2 of 3')
})

// The fields are added in the order 670, 640, 700, which is not their order on the page, so only
// their places can match them to the years. Each box reaches from 5 below the baseline of its
// label to 15 above it. The empty answer must leave nothing behind "2025".
it('puts the answers of a form that was made final beside its texts', async () => {
  const draw = drawAll([['2023', 50, 700], ['2024', 50, 670], ['2025', 50, 640]])
  const pdf = await makePdf([draw], (document) => {
    for (const [name, y, answer] of [['a', 670, '8100'], ['b', 640, ''], ['c', 700, '51200']] as const) {
      const field = document.getForm().createTextField(name)
      field.setText(answer)
      field.addToPage(document.getPage(0), { x: 150, y: y - 5, width: 100, height: 20 })
    }
    // Turns the fields into drawings on the page, after which the file has no form that could be
    // asked for its values.
    document.getForm().flatten()
  })
  expect(await textOf(pdf)).toBe('2023 51200\n2024 8100\n2025')
})

// The page itself only says "Please wait...". `readPage` asks for the XFA form first and returns
// its text at once, so these words must not turn up in the result.
it('reads a form that only Acrobat shows', async () => {
  const field = '<field w="90mm" h="8mm"><ui><textEdit/></ui><caption><value><text>Name</text></value></caption><value><text>Ann Lee</text></value></field>'
  const pages = '<pageSet><pageArea><contentArea w="190mm" h="270mm"/><medium short="210mm" long="297mm"/></pageArea></pageSet>'
  const template = `<template xmlns="http://www.xfa.org/schema/xfa-template/3.3/"><subform layout="tb">${pages}${field}</subform></template>`
  const pdf = await makePdf([drawAll([['Please wait...', 50, 700]])], ({ catalog, context }) => {
    const form = context.register(context.flateStream(`<xdp:xdp xmlns:xdp="http://ns.adobe.com/xdp/">${template}</xdp:xdp>`))
    catalog.set(PDFName.of('NeedsRendering'), context.obj(true))
    // `Fields` is empty, so the file has no ordinary form beside the XFA one, and `NeedsRendering`
    // says that the pages come from the template.
    catalog.set(PDFName.of('AcroForm'), context.obj({ Fields: [], DR: { Font: {} }, XFA: form }))
  })
  expect(await textOf(pdf)).toBe('Name Ann Lee')
})

// Both pages have the same signature, but only the first has a text of its own. On the second,
// `readPage` finds no texts or answers and takes the page for a scan, for which `readFields` does
// not read the drawn signs. The pages are compared one by one, since joined text would hide the
// empty one.
it('reads what one sees of a signature, but takes no scan for a page that was read', async () => {
  const sign: Draw = (page, font) => {
    const appearance = drawingOf(font, 0, 0, 'Digitally signed by', 'Ann Lee')
    page.node.addAnnot(page.doc.context.register(page.doc.context.obj({ Type: 'Annot', Subtype: 'Widget', FT: 'Sig', Rect: [50, 600, 250, 650], AP: { N: appearance } })))
  }
  const contract: Draw = (page, font) => {
    page.drawText('Contract', { x: 50, y: 700, size: 12, font })
    sign(page, font)
  }
  expect((await piecesOf(await makePdf([contract, sign]))).map(({ content }) => content.trim())).toEqual(['Contract\nDigitally signed by Ann Lee', ''])
})

// The line at 703 runs through "steel", while the one at 698.5 lies below the baseline of 700 and
// only underlines "ceramic". The line below "CO" goes on through the lowered "2", whose baseline
// is 677, and still strikes nothing. The line from 20 to 550 reaches far beyond "Total 100 80" and
// is no strike either; there only the reviewer's note strikes "100".
it('names the words that are crossed out, by lines on the page or by a reviewer', async () => {
  const draw: Draw = (page, font) => {
    const drawLine = (left: number, right: number, y: number) => page.drawLine({ start: { x: left, y }, end: { x: right, y }, thickness: 0.6 })
    // Holds only for texts of size 12 that begin at 50, as the ones measured here do.
    const endOf = (text: string) => 50 + font.widthOfTextAtSize(text, 12)
    drawAll([['A steel ceramic body', 50, 700], ['CO', 50, 680], ['2', endOf('CO'), 677, 8], ['Total 100 80', 50, 660]])(page, font)
    drawLine(endOf('A '), endOf('A steel'), 703)
    drawLine(endOf('A steel '), endOf('A steel ceramic'), 698.5)
    drawLine(50, endOf('CO'), 678.5)
    drawLine(endOf('CO'), endOf('CO') + 4.4, 678.5)
    drawLine(20, 550, 664)
    const [left, right] = [endOf('Total '), endOf('Total 100')]
    const note = { Type: 'Annot', Subtype: 'StrikeOut', Rect: [left, 657, right, 669], QuadPoints: [left, 669, right, 669, left, 657, right, 657] }
    page.node.addAnnot(page.doc.context.register(page.doc.context.obj(note)))
  }
  expect(await textOf(await makePdf([draw]))).toBe('A ~~steel~~ ceramic body\nCO2\nTotal ~~100~~ 80')
})

// The letters of the name stand 3 further apart than usual but are one text. "x", "y" and "z" are
// three texts with gaps of about 4, and must not become a word.
it('reads spaced letters as words, but no cells', async () => {
  const draw: Draw = (page, font) => {
    page.node.setFontDictionary(PDFName.of('Font'), font.ref)
    page.pushOperators(beginText(), setFontAndSize('Font', 12), setCharacterSpacing(3), moveText(50, 700), showText(font.encodeText('ANNA SCHMIDT')), endText())
    // The spacing outlasts the end of a text object, so without this it would also spread the
    // texts that `drawAll` writes next.
    page.pushOperators(setCharacterSpacing(0))
    drawAll([['x', 50, 600], ['y', 60, 600], ['z', 70, 600]])(page, font)
  }
  expect(await textOf(await makePdf([draw]))).toBe('ANNA SCHMIDT\nx y z')
})

it.each<[text: string, distance: number, ...string[]]>([
  ['ANNA SCHMIDT, 2026', 250, 'ANNA SCHMIDT, 2026'],
  // The font lacks four letters, which another font adds.
  ['a1a2a3a4', 556, 'aaaa', '1234'],
])('reads letters that LibreOffice sets apart: %s', async (text, distance, ...parts) => {
  const draw: Draw = (page, font) => {
    page.node.setFontDictionary(PDFName.of('Font'), font.ref)
    // The numbers between the letters are thousandths of the font size, and negative ones move to
    // the right: 250 at size 12 gives a gap of 3. With 556 the gap is 6.672, as wide as an "a" or
    // a digit. The second part begins 6.672 behind the first, so that "1234" falls into the gaps
    // of "aaaa" and reads "a1a2a3a4".
    const apart = (part: string) => PDFOperator.of(PDFOperatorNames.ShowTextAdjusted, [`[${Array.from(part, letter => font.encodeText(letter)).join(` -${distance} `)}]`])
    const operators = parts.flatMap((part, index) => [moveText(index === 0 ? 50 : 6.672, index === 0 ? 700 : 0), apart(part)])
    page.pushOperators(beginText(), setFontAndSize('Font', 12), ...operators, endText())
  }
  expect(await textOf(await makePdf([draw], document => document.setProducer('LibreOffice 24.2')))).toBe(text)
})

// In Courier all signs are equally wide, so blanks and empty lines can be told from the places.
// Both have to come back exactly; only "noth-" and "ing" are joined, without the indent between
// them.
it('keeps the layout of a page in Courier', async () => {
  const lines = [
    'CHORUS',
    '    G         C       D',
    'The river runs so slow',
    '  C               G',
    'and all my days go by.',
    '',
    '          ANNA',
    '    You are late  again. And the',
    '    cake? I have noth-',
    '    ing else.',
    '',
    'He puts his bag down.',
  ]
  const pdf = await makePdf([(page) => {
    const font = page.doc.embedStandardFont(StandardFonts.Courier)
    lines.forEach((line, index) => page.drawText(line, { x: 50, y: 700 - 12 * index, size: 10, font }))
  }])
  expect(await textOf(pdf)).toBe(lines.join('\n').replace('noth-\n    ', 'noth'))
})

// 40 of the 41 lines begin four blanks in. If the edge were taken from where most lines begin,
// their indent would be lost.
it('has the indents of a listing where only one line begins at its edge', async () => {
  const lines = ['def count(words):', ...Array.from({ length: 40 }, (_, index) => `    print(words[${index}])`)]
  const pdf = await makePdf([(page) => {
    const font = page.doc.embedStandardFont(StandardFonts.Courier)
    lines.forEach((line, index) => page.drawText(line, { x: 50, y: 700 - 12 * index, size: 10, font }))
  }])
  expect(await textOf(pdf)).toBe(lines.join('\n'))
})

// The page has no texts, only notes. Though "Square" is among the kinds of comments, the title
// makes `isCadText` true, so each note becomes a text in its place and is left out of the fields,
// which would repeat it as a comment.
it('reads the texts that AutoCAD has put over its lines', async () => {
  const draw: Draw = ({ doc: { context }, node }) => ['KITCHEN', '12 m²'].forEach((text, index) => node.addAnnot(context.register(context.obj({
    Type: 'Annot',
    Subtype: 'Square',
    Rect: [50, 700 - 20 * index, 110, 710 - 20 * index],
    Contents: PDFHexString.fromText(text),
    T: PDFString.of('AutoCAD SHX Text'),
  }))))
  expect(await textOf(await makePdf([draw]))).toBe('KITCHEN\n12 m²')
})

// All 24 lines have 52 signs, more than the 50 of a long line, and one ends in a hyphen. That is
// within 24 / 20 = 1.2, so `breaksNoWords` keeps the hyphen once the maker is "Writer". Without
// that name the same page reads "brandname".
it('keeps the hyphen of a word where the program breaks none', async () => {
  const draw = drawAll(Array.from({ length: 24 }, (_, row) => [row === 10 ? 'The bird is kept with care, and its cage is a brand-' : 'name cage for a bird that is kept with care and seed', 50, 750 - 20 * row]))
  expect(await textOf(await makePdf([draw]))).toContain('a brandname cage')
  expect(await textOf(await makePdf([draw], document => document.setCreator('Writer')))).toContain('a brand-name cage')
})

// The "I" of size 36 comes last in the file and shares its baseline with the second line, yet
// belongs to the first. The first two lines make room for it, and the third begins at 50 again.
it('joins the large first letter of a chapter with its word', async () => {
  const draw = drawAll([['was born', 69, 700], ['in a deep', 65, 686], ['valley.', 50, 672], ['I', 50, 686, 36]])
  expect(await textOf(await makePdf([draw]))).toBe('I was born\nin a deep\nvalley.')
})

it.each<[name: string, place: string, letters: string, text: string, width?: number]>([
  ['ABCDEF+Wingdings2-Regular', '52', 'F052', '☑ 25'],
  ['SymbolMT,Bold', 'B3', 'F0B3', '≥ 25'],
  // It stands for any of these fonts.
  ['OpenSymbol', 'B3', 'F0B3', '\uF0B3 25'],
  // On the left of a number, as the last word of its line.
  ['Arabic', '52', '06440627', '25 لا'],
  ['Chinese', '52', '2F47', '日 25'],
  // Some fonts only have a name for it.
  ['CMSY10', '1C', '/lessmuch', '≪ 25'],
  // The stroke of "ł" is as wide as a blank.
  ['CMR10', '20', '/suppress', '\u033525', 1250],
  // Not every file with fonts of TeX names it as its maker.
  ['CMSY9', '36', '0338003D', '≠ 25'],
  // Data sheets only number their signs.
  ['ABCDEF+IntDutch801G-Roman', '52', '/C0087', 'Ω 25'],
  ['InterleafMathBT-Regular', '52', '/C0118', '≤ 25'],
])('reads the signs that a font shows: %s', async (name, place, letters, text, width) => {
  const draw: Draw = (page, font) => {
    const { context } = page.doc
    const places = context.register(context.flateStream(`1 begincodespacerange <00> <FF> endcodespacerange 1 beginbfchar <${place}> <${letters}> endbfchar`))
    const number = Number.parseInt(place, 16)
    // A name with a slash goes into the encoding as the name of the sign. Anything else is the
    // hexadecimal UTF-16 for the map to Unicode, which may hold two letters for one place, as
    // "06440627" does.
    const meaning = letters.startsWith('/') ? { Encoding: { Differences: [number, letters.slice(1)] } } : { ToUnicode: places }
    // A width of 1250 at size 12 is 15, which takes the sign from 50 exactly to the "25" at 65.
    // That is why this case expects no blank between them.
    const widths = width ? { FirstChar: number, LastChar: number, Widths: [width] } : {}
    const symbols = context.register(context.obj({ Type: 'Font', Subtype: 'TrueType', BaseFont: name, ...meaning, ...widths }))
    page.node.setFontDictionary(PDFName.of('Signs'), symbols)
    page.pushOperators(beginText(), setFontAndSize('Signs', 12), moveText(50, 700), showText(PDFHexString.of(place)), endText())
    page.drawText('25', { x: 65, y: 700, size: 12, font })
  }
  expect(await textOf(await makePdf([draw]))).toBe(text)
})

/** Begins a group of signs, and says which letters it stands for. */
const nameLetters = (letters: string) => PDFOperator.of(PDFOperatorNames.BeginMarkedContentSequence, [PDFName.of('Span'), `<</ActualText <FEFF${letters}>>>`])

// The named letters replace all signs of the group, however many there are: three signs "xyz" give
// one Thai syllable, and one "x" gives two Arabic letters. A soft hyphen has to come out as a
// plain one.
it.each([
  ['0E190E490E33', 'xyz', 'น้ำ'],
  ['06440627', 'x', 'لا'],
  // The hyphen at the end of a line.
  ['00AD', '-', '-'],
])('reads the letters that a file names beside its signs: %s', async (letters, signs, text) => {
  const draw: Draw = (page, font) => {
    page.node.setFontDictionary(PDFName.of('Font'), font.ref)
    page.pushOperators(beginText(), setFontAndSize('Font', 12), moveText(50, 700), nameLetters(letters), showText(font.encodeText(signs)), endMarkedContent(), endText())
  }
  expect(await textOf(await makePdf([draw]))).toBe(text)
})

// In the first case the 250 moves back over the width of the sign before it, so the next letter
// touches the first and no blank may appear. In the second nothing moves back, and the 250 at size
// 12 leaves a gap of 3, which is read as a blank. The third uses a place whose width is 0 from the
// start.
it.each<[string, PDFOperator[]]>([
  ['এ\u200Cই', [PDFOperator.of(PDFOperatorNames.ShowTextAdjusted, ['[<4142> 250 <43>]'])]],
  ['এ\u200C ই', [showText(PDFHexString.of('414243'))]],
  ['এ\u200Cই', [showText(PDFHexString.of('414543'))]],
  ['এ্রই', [showText(PDFHexString.of('41')), nameLetters('09CD09B0'), showText(PDFHexString.of('44')), endMarkedContent(), showText(PDFHexString.of('43'))]],
])('keeps signs that are drawn without a width of their own: %s', async (text, operators) => {
  const draw: Draw = (page) => {
    const { context } = page.doc
    const letters = context.register(context.flateStream('1 begincodespacerange <00> <FF> endcodespacerange 4 beginbfchar <41> <098F> <42> <200C> <43> <0987> <45> <200C> endbfchar'))
    // The widths belong to the places 41 to 45 in turn. Place 44 is missing from the map above, so
    // its letters can only come from the group that names them.
    const font = { Type: 'Font', Subtype: 'TrueType', BaseFont: 'Bengali', ToUnicode: letters, FirstChar: 0x41, LastChar: 0x45, Widths: [600, 250, 600, 0, 0] }
    page.node.setFontDictionary(PDFName.of('Font'), context.register(context.obj(font)))
    page.pushOperators(beginText(), setFontAndSize('Font', 12), moveText(50, 700), ...operators, endText())
  }
  expect(await textOf(await makePdf([draw]))).toBe(text)
})

// "x" and "o" come after the words of their line in the file but stand in gaps between them, at 78
// before "single" at 90 and at 133 before "married." at 145. In the second row the gap is at the
// start of the line.
it('puts letters that a font lacks into the gaps that LibreOffice leaves for them', async () => {
  const draw = drawAll([['I am', 50, 700], ['single', 90, 700], ['married.', 145, 700], ['x', 78, 700], ['o', 133, 700], ['Yes', 62, 680], ['x', 50, 680]])
  const pdf = await makePdf([draw], document => document.setProducer('LibreOffice 24.2'))
  expect(await textOf(pdf)).toBe('I am x single o married.\nx Yes')
})

// A digit is 6.672 wide. From "3" to "150,00" there are 134 - 126.67 ≈ 7.3, which parts two cells;
// from "1" to "050,00" there are only 210 - 206.67 ≈ 3.3, about one blank, so both are one amount.
it('keeps amounts of neighbouring cells apart', async () => {
  const draw = drawAll([['Perch', 50, 700], ['3', 120, 700], ['150,00', 134, 700], ['1', 200, 700], ['050,00', 210, 700]])
  expect(await textOf(await makePdf([draw]))).toMatch(/^Perch {3,}3 {3,}150,00 {3,}1 050,00$/)
})

// The amount gets a line of its own, apart from the two lines of the cell beside it. Only the
// blanks before it tell that it stands below "Credit" at 300 and not below "Debit" at 200.
it('shows which column an amount beside a longer cell is in', async () => {
  const draw = drawAll([['Text', 50, 700], ['Debit', 200, 700], ['Credit', 300, 700], ['Parrots', 50, 680], ['and seed', 50, 666], ['24,28', 300, 680]])
  expect(await textOf(await makePdf([draw]))).toMatch(/^ {30,}24,28$/m)
})

// The skew slants the letters but leaves the baseline at 700, so the word must not be taken for
// turned text.
it('keeps slanted words in their line', async () => {
  const draw: Draw = (page, font) => {
    page.drawText('It is', { x: 50, y: 700, size: 12, font })
    page.drawText('never', { x: 76, y: 700, size: 12, font, ySkew: degrees(12) })
    page.drawText('too late', { x: 110, y: 700, size: 12, font })
  }
  expect(await textOf(await makePdf([draw]))).toBe('It is never too late')
})

// The labels start anew at the pages with index 0, 1 and 2: a small Roman "i", then 2, then 361.
// The second page is also the second in the file, so it gets no printed number.
it('names the number that is printed on a page, where it is not its place in the file', async () => {
  const labels = { Nums: [0, { S: 'r' }, 1, { S: 'D', St: 2 }, 2, { S: 'D', St: 361 }] }
  const pdf = await makePdf([() => {}, () => {}, () => {}], ({ catalog, context }) => catalog.set(PDFName.of('PageLabels'), context.obj(labels)))
  expect((await piecesOf(pdf)).map(({ printedPage }) => printedPage)).toEqual(['i', undefined, '361'])
})

// The same page is read twice and only the producer differs: elsewhere a "¨" before a letter may
// be meant as it stands.
it('joins accents only in files of TeX', async () => {
  const draw: Draw = (page, font) => page.drawText('Schr¨odinger', { x: 50, y: 700, size: 12, font })
  expect(await textOf(await makePdf([draw]))).toBe('Schr¨odinger')
  expect(await textOf(await makePdf([draw], document => document.setProducer('pdfTeX-1.40')))).toBe('Schrödinger')
})

// The third case expects its input unchanged: accents in formulas, in paths and used as quotation
// marks have no letter to join. In the second, the blank before "Łukasz" has to be put back as
// well.
it.each([
  ['Schr¨odinger, na¨ıve, d´ej`a, fa¸cade, S¸elik, C¸ etin, espa˜nol, rˆole', 'Schrödinger, naïve, déjà, façade, Şelik, Çetin, español, rôle'],
  ['W\u0335ladys\u0335law\u0335Lukasz', 'Władysław Łukasz'],
  ['xˆn + eˆa, /˜nora, `as it is\', it´s', 'xˆn + eˆa, /˜nora, `as it is\', it´s'],
])('joins accents with their letters: %s', (text, joined) => {
  expect(joinAccents(text)).toBe(joined)
})

// The stroke comes before the sign it crosses, once with a blank between them, and may also be a
// plain slash as in "/∈". The slash of "1/2" has to stay.
it('joins strokes with the signs behind them', () => {
  expect(joinStrokes('a \u0338= b, c\u0338 = d, x /∈ A, 1/2')).toBe('a ≠ b, c ≠ d, x ∉ A, 1/2')
})
