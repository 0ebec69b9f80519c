import type { PDFFont, PDFPage } from 'pdf-lib'
import { beginText, degrees, endText, moveText, PDFDocument, PDFHexString, PDFName, setFontAndSize, showText, StandardFonts } from 'pdf-lib'
import { expect, it } from 'vitest'
import { joinAccents } from './joinAccents.ts'
import { readPdf } from './readPdf.ts'

type Draw = (page: PDFPage, font: PDFFont) => void

async function makePdf(draws: Draw[], change?: (document: PDFDocument) => void): Promise<Uint8Array> {
  const document = await PDFDocument.create()
  const font = await document.embedFont(StandardFonts.Helvetica)
  draws.forEach(draw => draw(document.addPage(), font))
  change?.(document)
  return document.save()
}

const piecesOf = async (pdf: Uint8Array) => Array.fromAsync((await readPdf(pdf)).pieces)
const textOf = async (pdf: Uint8Array) => (await piecesOf(pdf)).map(({ content }) => content).join('').trim()

/** In a line, each second text stands above the line. */
const LINES = [
  [['10', '2', ' m, 10', '-', '', '3', ' g, m', '2', '/h'], '10² m, 10⁻³ g, m²/h'],
  [['', '14', 'C is old, as in 2008', '1'], '¹⁴C is old, as in 2008¹'],
  [['The 1', 'st', ' of 12', 'a', '', '2', ' and 2', '1', '/2 or ', '1', '/2'], 'The 1st of 12a2 and 2¹/2 or 1/2'],
  [['Only 9.', '99', ' or 9', ',99', ' or 9', '99', ' for it'], 'Only 9.99 or 9,99 or 9⁹⁹ for it'],
  [['12', '1)', ' but f(x) = {', '1'], '12¹⁾ but f(x) = {1'],
  [['Total ', '300'], 'Total 300'],
] as const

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

it('keeps the empty cell behind a raised number', async () => {
  const draw: Draw = (page, font) => {
    for (const [text, x, y, size] of [['Unit', 50, 700, 12], ['Old', 200, 700, 12], ['New', 350, 700, 12], ['m', 50, 680, 12], ['2', 60, 685, 8], ['24', 350, 680, 12]] as const)
      page.drawText(text, { x, y, size, font })
  }
  expect(await textOf(await makePdf([draw]))).toMatch(/^Unit {10,}Old {10,}New\nm² {30,}24$/)
})

it('puts the number of a line before the line, where it stands on the page', async () => {
  const draw: Draw = (page, font) => {
    for (const [text, x, y, size] of [['In run 4', 50, 700, 12], ['2', 35, 700, 6], ['we lost 10', 50, 680, 12], ['9', 50 + font.widthOfTextAtSize('we lost 10', 12), 685, 8], ['3', 35, 680, 6], ['events.', 50, 660, 12], ['1', 35, 640, 8]] as const)
      page.drawText(text, { x, y, size, font })
  }
  expect(await textOf(await makePdf([draw]))).toBe('2 In run 4\n3 we lost 10⁹\nevents.\n1')
})

it('keeps the empty cells of a table that stands on its side', async () => {
  const draw: Draw = (page, font) => [['Cage', 'red', '99'], ['Perch', '', '5']].forEach((cells, row) =>
    cells.forEach((text, column) => page.drawText(text, { x: 100 + 20 * row, y: 50 + 100 * column, size: 10, font, rotate: degrees(90) })))
  expect(await textOf(await makePdf([draw]))).toMatch(/^Cage {10,}red {10,}99\nPerch {30,}5$/)
})

it('keeps cells apart that are written from the right to the left', async () => {
  const draw: Draw = (page, font) => [['24.28', 300], ['77', 200], ['Parrots', 50]].forEach(([text, x]) => page.drawText(String(text), { x: Number(x), y: 700, size: 12, font }))
  expect(await textOf(await makePdf([draw]))).toBe('24.28 77 Parrots')
})

it.each([
  ['ABCDEF+Wingdings2-Regular', '52', '☑ 25'],
  ['SymbolMT,Bold', 'B3', '≥ 25'],
  // It stands for any of these fonts.
  ['OpenSymbol', 'B3', '\uF0B3 25'],
])('reads the signs that a symbol font shows: %s', async (name, place, text) => {
  const draw: Draw = (page, font) => {
    const { context } = page.doc
    const places = context.register(context.flateStream(`1 begincodespacerange <00> <FF> endcodespacerange 1 beginbfchar <${place}> <F0${place}> endbfchar`))
    const symbols = context.register(context.obj({ Type: 'Font', Subtype: 'TrueType', BaseFont: name, ToUnicode: places }))
    page.node.setFontDictionary(PDFName.of('Signs'), symbols)
    page.pushOperators(beginText(), setFontAndSize('Signs', 12), moveText(50, 700), showText(PDFHexString.of(place)), endText())
    page.drawText('25', { x: 65, y: 700, size: 12, font })
  }
  expect(await textOf(await makePdf([draw]))).toBe(text)
})

it('names the number that is printed on a page, where it is not its place in the file', async () => {
  const labels = { Nums: [0, { S: 'r' }, 1, { S: 'D', St: 2 }, 2, { S: 'D', St: 361 }] }
  const pdf = await makePdf([() => {}, () => {}, () => {}], ({ catalog, context }) => catalog.set(PDFName.of('PageLabels'), context.obj(labels)))
  expect((await piecesOf(pdf)).map(({ printedPage }) => printedPage)).toEqual(['i', undefined, '361'])
})

it('joins accents only in files of TeX', async () => {
  const draw: Draw = (page, font) => page.drawText('Schr¨odinger', { x: 50, y: 700, size: 12, font })
  expect(await textOf(await makePdf([draw]))).toBe('Schr¨odinger')
  expect(await textOf(await makePdf([draw], document => document.setProducer('pdfTeX-1.40')))).toBe('Schrödinger')
})

it.each([
  ['Schr¨odinger, na¨ıve, d´ej`a, fa¸cade, S¸elik, C¸ etin, espa˜nol, rˆole', 'Schrödinger, naïve, déjà, façade, Şelik, Çetin, español, rôle'],
  ['xˆn + eˆa, /˜nora, `as it is\', it´s', 'xˆn + eˆa, /˜nora, `as it is\', it´s'],
])('joins accents with their letters: %s', (text, joined) => {
  expect(joinAccents(text)).toBe(joined)
})
