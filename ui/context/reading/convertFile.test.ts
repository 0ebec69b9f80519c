import type { PDFPage } from 'pdf-lib'
import { utils, write } from '@e965/xlsx'
import { AlignmentType, CheckBox, Document, FootnoteReferenceRun, Math as Formula, Header, LevelFormat, MathFraction, MathRun, Packer, Paragraph, SymbolRun, Table, TableCell, TableRow, TextRun } from 'docx'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { PDFDocument, PDFString, StandardFonts } from 'pdf-lib'
import PptxGenJS from 'pptxgenjs'
import { describe, expect, it, vi } from 'vitest'
import { convertFile } from './convertFile.ts'
import { readDocument } from './readDocument.ts'

const wordRtf = String.raw`{\rtf1\adeflang1025\ansi\ansicpg1252\uc1\adeff0\deff0{\fonttbl{\f0\froman\fcharset0{\*\panose 02020603050405020304}Times New Roman;}{\f3\fcharset2 Symbol;}}{\colortbl;\red0\green0\blue0;}
{\stylesheet{\ql \snext0 Normal;}}{\*\generator Word;}{\info{\title Birds}{\author Ann}}\pard\plain \ql {\rtlch\fcs1 \af0 \ltrch\fcs0 \insrsid1 Gr\'f6\u223\'dfe \ldblquote gro\'df\rdblquote  \endash  {\uc2\u26085\'93\'fa\u26412\'96\'7b}, x\u178\'b2{\v hidden}{\*\bkmkstart a}
}{\shppict{\pict\pngblip\bin4 {{}}}}\par \trowd\cellx100\cellx200\cellx300\pard\plain \intbl {Grey\cell }\pard \intbl {\cell {\listtext\pard\plain 12\tab}\par seeds\cell }\pard \intbl {\trowd\row }\pard \intbl {Green\cell \cell 3\cell }{\row }\pard {End}{\field{\*\fldinst { HYPERLINK "https://a.org" }}{\fldrslt { note}}}\par }`
const textEditRtf = `{\\rtf1\\ansi\\ansicpg1252\\cocoartf2709\n{\\fonttbl\\f0\\fswiss\\fcharset0 Helvetica;}\n{\\*\\expandedcolortbl;;}\n\\f0\\fs24 \\cf0 Gr\\'fc\\'dfe an \\{Ann\\}\\\n\\uc0\\u12371 \\u-10179 \\u-8704 }`

const fileOf = (name: string, content: BlobPart | Uint8Array, type = '') => new File([content as BlobPart], name, { type })
const textOf = async (content: string | Blob) => typeof content === 'string' ? content : content.text()
const convert = async (file: File, options?: Parameters<typeof convertFile>[1]) => textOf((await convertFile(file, options)).content)

function commentOn(page: PDFPage): void {
  const { context } = page.doc
  for (const Subtype of ['Highlight', 'Popup'])
    page.node.addAnnot(context.register(context.obj({ Type: 'Annot', Subtype, Rect: [50, 656, 120, 672], QuadPoints: [50, 672, 120, 672, 50, 656, 120, 656], Contents: PDFString.of('Which\npros?'), T: PDFString.of('Ben') })))
}

/** Somebody has commented on the scans. */
async function makePdf(pages: number, scanned: number[] = []): Promise<Uint8Array> {
  const document = await PDFDocument.create()
  document.setTitle('Parrots')
  document.setKeywords(['seeds', 'beaks'])
  const font = await document.embedFont(StandardFonts.Helvetica)
  for (let page = 1; page <= pages; page++) {
    const sheet = document.addPage()
    if (scanned.includes(page)) {
      commentOn(sheet)
      continue
    }
    sheet.drawText(`Page ${page} of the parrots`, { x: 50, y: 700, font, size: 12 })
    sheet.drawText('They eat seeds', { x: 50, y: 680, font, size: 12 })
  }
  return document.save()
}

async function makeForm(): Promise<Uint8Array> {
  const document = await PDFDocument.create()
  const font = await document.embedFont(StandardFonts.Helvetica)
  const page = document.addPage()
  const form = document.getForm()
  const write = (text: string, x: number, y: number) => page.drawText(text, { x, y, font, size: 12 })
  const place = (x: number, y: number, width = 12) => ({ x, y, width, height: 16, font })
  const answer = (name: string, text: string) => {
    const field = form.createTextField(name)
    field.setText(text)
    return field
  }
  for (const [index, word] of ['Item', 'Colour', 'Price'].entries())
    write(word, 50 + index * 150, 740)
  for (const [index, word] of ['Cage', '', '99', 'Perch', 'red', '5'].entries())
    answer(`cell${index}`, word).addToPage(page, place(50 + index % 3 * 150, index < 3 ? 720 : 702, 120))
  answer('last', 'Lopez').addToPage(page, place(50, 675, 200))
  write('(Last name)', 50, 665)
  write('Name of the landlord:', 50, 650)
  answer('landlord', 'Ann Smith').addToPage(page, place(200, 646, 200))
  write('Street:', 50, 630)
  answer('street', 'High Street 3').addToPage(page, place(200, 626, 200))
  write('PIN:', 50, 610)
  const pin = answer('pin', '1234')
  pin.enablePassword()
  pin.addToPage(page, place(200, 606, 200))
  const pets = form.createRadioGroup('pets')
  for (const [index, pet] of ['Cat', 'Dog', 'None'].entries()) {
    pets.addOptionToPage(pet, page, place(50 + index * 100, 580))
    write(pet, 70 + index * 100, 584)
  }
  pets.select('Dog')
  write('Smoker', 50, 554)
  const smoker = form.createRadioGroup('smoker')
  for (const [index, answer] of ['Yes', 'No'].entries())
    smoker.addOptionToPage(answer, page, place(200 + index * 50, 550))
  smoker.select('No')
  return document.save()
}

/** Amounts stand at the right of their columns. */
async function makeStatement(): Promise<Uint8Array> {
  const document = await PDFDocument.create()
  const font = await document.embedFont(StandardFonts.Courier)
  const page = document.addPage()
  for (const [row, cells] of [['', 'Debit', 'Credit', 'Balance'], ['Transfer', '', '50,00', '4.616,80'], ['Rent', '900,00', '', '3.716,80']].entries()) {
    for (const [column, text] of cells.entries())
      page.drawText(text, { x: 50 + column * 100 + (column ? 60 - font.widthOfTextAtSize(text, 10) : 0), y: 700 - 20 * row, font, size: 10 })
  }
  return document.save()
}

/** A PDF in which somebody has typed with a viewer, which stores the words as an annotation. */
async function makeTypedOn(): Promise<Uint8Array> {
  const document = await PDFDocument.create()
  const page = document.addPage()
  const font = await document.embedFont(StandardFonts.Helvetica)
  for (const [index, line] of ['Name of the landlord:', 'Hyperka-', 'liaemie, the pros-', 'and cons, see https://a.org/vaca-', 'tion'].entries())
    page.drawText(line, { x: 50, y: 700 - 20 * index, font, size: 12 })
  const appearance = document.context.stream('BT /F 12 Tf 0 0 Td (Ann Smith) Tj ET', { Type: 'XObject', Subtype: 'Form', BBox: [0, 0, 200, 16], Resources: { Font: { F: font.ref } } })
  commentOn(page)
  page.node.addAnnot(document.context.register(document.context.obj({ Type: 'Annot', Subtype: 'FreeText', Rect: [200, 696, 400, 712], Contents: PDFString.of('Ann Smith'), DA: PDFString.of('/F 12 Tf'), AP: { N: document.context.register(appearance) } })))
  return document.save()
}

async function makeWord(): Promise<Uint8Array> {
  const cell = (text: string, spans = {}) => new TableCell({ ...spans, children: text.split('\n').map(line => new Paragraph(line)) })
  return Packer.toBuffer(new Document({ title: 'Report', creator: 'Ann', sections: [{ children: [
    new Paragraph({ alignment: AlignmentType.CENTER, children: [new TextRun('Parrots '), new TextRun({ text: 'eat', bold: true }), new TextRun(' seeds')] }),
    new Table({ rows: [
      new TableRow({ children: [cell('Grey', { rowSpan: 2 }), cell(''), cell('12\nseeds')] }),
      new TableRow({ children: [cell('', { columnSpan: 1 }), cell('7')] }),
      new TableRow({ children: [cell('Green', { columnSpan: 2 }), cell('3')] }),
    ] }),
  ] }] }))
}

async function makeSlides(): Promise<Uint8Array> {
  const slides = new PptxGenJS()
  for (let number = 1; number <= 11; number++)
    slides.addSlide().addText([{ text: 'Slide text' }, { text: ' ', options: { bold: true } }, { text: String(number) }], { x: 1, y: 1 })
  return await slides.write({ outputType: 'uint8array' }) as Uint8Array
}

function makeWordWithNotes(): Promise<Uint8Array> {
  return Packer.toBuffer(new Document({
    footnotes: { 1: { children: [new Paragraph('Smith 2020,'), new Paragraph('p. 12')] } },
    sections: [{ children: [new Paragraph({ children: [new TextRun('Parrots eat 10'), new TextRun({ text: '2', superScript: true }), new FootnoteReferenceRun(1), new TextRun({ text: ' seeds', strike: true }), new TextRun({ text: ' and', strike: true, bold: true }), new TextRun(' nuts '), new CheckBox({ checked: true })] })] }],
  }))
}

function makeContract(): Promise<Uint8Array> {
  const levels = ['%1.', '%1.%2.'].map((text, level) => ({ level, text, format: LevelFormat.DECIMAL }))
  const clause = (text: string, level: number) => new Paragraph({ text, numbering: { reference: 'clauses', level } })
  const area = new MathFraction({ numerator: [new MathRun('a+b')], denominator: [new MathRun('2')] })
  return Packer.toBuffer(new Document({
    numbering: { config: [{ reference: 'clauses', levels }] },
    styles: { paragraphStyles: [{ id: 'Clause', name: 'Clause', paragraph: { numbering: { reference: 'clauses', level: 0 } } }] },
    sections: [{ children: [
      new Paragraph({ text: 'Rent', style: 'Clause' }),
      clause('Pets', 0),
      clause('Parrots', 1),
      new Paragraph({ children: [new TextRun('The area is '), new Formula({ children: [area] }), new TextRun(' '), new SymbolRun({ char: 'F0FC', symbolfont: 'Wingdings' })] }),
    ] }],
  }))
}

const makeWordOf = (content: string) => zipSync({ 'word/document.xml': strToU8(`<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body><w:p>${content}</w:p></w:body></w:document>`) })

/** An e-book whose second chapter lies first in the archive. */
function makeBook(): Uint8Array {
  const chapter = (text: string) => strToU8(`<html xmlns="http://www.w3.org/1999/xhtml"><body><h1>${text}</h1><p>${text} <ruby>種<rt><i>たね</i></rt></ruby> <math><msup> <mi>x</mi> <mn>2</mn> </msup></math></p></body></html>`)
  return zipSync({
    'mimetype': strToU8('application/epub+zip'),
    'META-INF/container.xml': strToU8('<container xmlns="urn:oasis:names:tc:opendocument:xmlns:container" version="1.0"><rootfiles><rootfile full-path="book.opf" media-type="application/oebps-package+xml"/></rootfiles></container>'),
    'a.xhtml': chapter('Two'),
    'b.xhtml': chapter('One'),
    'book.opf': strToU8('<opf:package xmlns:opf="http://www.idpf.org/2007/opf" version="3.0"><opf:metadata/><opf:manifest><opf:item id="a" href="a.xhtml" media-type="application/xhtml+xml"/><opf:item id="b" href="b.xhtml" media-type="application/xhtml+xml"/></opf:manifest><opf:spine><opf:itemref idref="b"/><opf:itemref idref="a"/></opf:spine></opf:package>'),
  })
}

async function makeSlidesWithNotes(): Promise<Uint8Array> {
  const slides = new PptxGenJS()
  slides.addSlide().addText('Parrots', { x: 1, y: 1 })
  slides.addSlide()
  const hidden = slides.addSlide().addText('Seeds', { x: 1, y: 1 }).addNotes('Pass some round')
  hidden.addChart('bar', [{ name: 'Grey', labels: ['May', 'June'], values: [0.1 + 0.2, 2] }], { x: 1, y: 2, showTitle: true, title: 'Eaten', showValAxisTitle: true, valAxisTitle: 'kg' })
  hidden.hidden = true
  return await slides.write({ outputType: 'uint8array' }) as Uint8Array
}

function makeWorkbook(bookType: 'xlsx' | 'biff8' | 'ods'): Uint8Array {
  const book = utils.book_new()
  utils.book_append_sheet(book, utils.aoa_to_sheet([['Month', 'Costs'], [new Date(Date.UTC(2026, 4, 1)), 12.5]], { UTC: true }), 'Year')
  utils.book_append_sheet(book, utils.aoa_to_sheet([['=1+2', 'over\ntwo lines', 3]]), 'Notes')
  return write(book, { type: 'array', bookType }) as Uint8Array
}

/** As other systems write them: one byte for each letter, or two, and no word about it. */
const makeZipWithOldName = (name: string) => Buffer.from(Buffer.from(zipSync({ ['_'.repeat(name.length)]: strToU8('seeds') })).toString('latin1').replaceAll('_'.repeat(name.length), name), 'latin1')

/** As programs write it: nobody has calculated the total yet. */
function makePriceList(): Uint8Array {
  const sheet = utils.aoa_to_sheet([['Cage', 4006381333931, 0.1 + 0.2], ['Perch', 4006381333948, 1234.5], ['Total', null, 0], ['Tax', { t: 'e', v: 42 }]])
  sheet.C2.z = '#,##0.00'
  utils.cell_add_comment(sheet.C2, 'Too much?', 'Ben')
  const files = unzipSync(new Uint8Array(write({ SheetNames: ['Prices'], Sheets: { Prices: sheet } }, { type: 'array', bookType: 'xlsx' })))
  const path = 'xl/worksheets/sheet1.xml'
  return zipSync({ ...files, [path]: strToU8(strFromU8(files[path]!).replace('<c r="C3"><v>0</v>', '<c r="C3"><f>SUM(C1:C2)</f>')) })
}

/** A workbook whose formats say more than they show, and whose second row and sheet are hidden. */
function makeAccounts(): Uint8Array {
  const typed = (v: number, z: string) => ({ t: 'n', v, z })
  const sheet = utils.aoa_to_sheet([
    [typed(46188.484, 'dd.mm.yyyy hh:mm'), typed(46085, 'd/m/yy'), typed(46188.484, 'm/d/yy h:mm'), typed(-0.0625, '+[h]:mm;-[h]:mm'), typed(-0.0625, '[h]:mm;;')],
    [typed(-1234.5, '#,##0.00;[Red]#,##0.00'), typed(-12, '0" Cr";[Red]0" Dr"'), typed(-3, '0;0'), typed(0.125, '0%'), typed(38744.93, '#,##0 "€"'), typed(2 / 3, '0.00'), typed(7.5, ';;;')],
    [typed(1067, '[$-407]00000'), typed(4111111111111111, '@'), 'A:col 3'],
  ])
  sheet['!rows'] = [{}, { hidden: true }]
  utils.cell_add_comment(sheet.A3, 'Here?', 'Müller')
  return write({ SheetNames: ['Year', 'Old'], Sheets: { Year: sheet, Old: utils.aoa_to_sheet([[1]]) }, Workbook: { Sheets: [{}, { Hidden: 1 }] } }, { type: 'array', bookType: 'xlsx' }) as Uint8Array
}

/** With other markup for its rows. */
function makeOpenTable(rows: string): Uint8Array {
  const files = unzipSync(new Uint8Array(makeWorkbook('ods')))
  const content = strFromU8(files['content.xml']!).replace(/<table:table-row[\s\S]*<\/table:table-row>/, rows)
  return zipSync({ ...files, 'content.xml': strToU8(content) })
}

const namespaces = ['office', 'text', 'table', 'drawing', 'presentation'].map(name => `xmlns:${name.replace('drawing', 'draw')}="urn:oasis:names:tc:opendocument:xmlns:${name}:1.0"`).join(' ')

function openDocument(kind: 'text' | 'presentation', content: string) {
  return zipSync({
    'mimetype': strToU8(`application/vnd.oasis.opendocument.${kind}`),
    'content.xml': strToU8(`<office:document-content ${namespaces} xmlns:dc="http://purl.org/dc/elements/1.1/"><office:body><office:${kind}>${content}</office:${kind}></office:body></office:document-content>`),
  })
}
const openDocumentTable = '<text:h>Parrots</text:h>\n  <text:p>eat<text:s text:c="2"/>seeds</text:p><table:table><table:table-row><table:table-cell><text:p>Grey</text:p><text:p>one</text:p></table:table-cell><table:table-cell table:number-columns-repeated="2"/><table:table-cell><text:p>12</text:p></table:table-cell></table:table-row></table:table>'
/** As LibreOffice saves it. */
const revisedText = '<text:tracked-changes><text:changed-region><text:deletion><office:change-info><dc:creator>Ann</dc:creator></office:change-info><text:p>Pets are not allowed.</text:p></text:deletion></text:changed-region></text:tracked-changes><text:p><text:change text:change-id="a"/>Parrots eat seeds<text:note><text:note-citation>1</text:note-citation><text:note-body><text:p>Smith 2020,</text:p><text:p>p. 12</text:p></text:note-body></text:note> and<office:annotation office:name="c"><dc:creator>Ann</dc:creator><text:p>Really?</text:p></office:annotation> nuts<office:annotation-end office:name="c"/></text:p>'
const pageNumber = '<text:p><text:page-number>&lt;number&gt;</text:page-number></text:p>'
const speakerNotes = `<draw:page><text:p>Seeds</text:p><presentation:notes><text:p>Pass some round</text:p>${pageNumber}</presentation:notes></draw:page><draw:page><text:p>Nuts</text:p><presentation:notes>${pageNumber}</presentation:notes></draw:page>`

/** A mail with its text in two forms, a table and another mail that came along. */
const mail = `Received: from a.org
 by Jörg
Subject: =?utf-8?Q?Gr=C3=BC?= =?utf-8?B?w59l?=
MIME-Version: 1.0
DKIM-Signature: v=1;
 b=eW2Q
Content-Type: multipart/mixed; boundary="=a"

--=a
Content-Type: multipart/alternative;
 boundary=b

--b
Content-Type: text/plain; charset="utf-8"
Content-Transfer-Encoding: base64

UGFycm90cyBtw7Zn
ZW4gS8O2cm5lci4=
--b
Content-Type: text/html

<p>Parrots</p>
--b--
--=a
Content-Disposition: attachment;
 filename*0*=UTF-8''K%C3%B6rner%20; filename*1="12.csv"
Content-Transfer-Encoding: base64

S/ZybmVyOzEy
--=a
Content-Type: message/rfc822

Subject: Nuts
MIME-Version: 1.0
Content-Type: text/plain; charset=iso-8859-1
Content-Transfer-Encoding: quoted-printable

N=FCsse =
auch
--=a--
`

const makeMail = (plain: string, html: string) => Buffer.from(`Subject: Hi\nMIME-Version: 1.0\nContent-Type: multipart/alternative; boundary=a\n\n--a\nContent-Type: text/plain\n\n${plain}\n--a\nContent-Type: text/html\n\n${html}\n--a--\n`)

/** As Outlook writes it. */
const planned = makeMail(
  'January\n\n12\nFebruary\n14\na@b.org<mailto:a@b.org>',
  '<table><tr><td>January</td><td></td><td>12</td></tr><tr><td>February</td><td>14</td></tr></table><p><span style="text-decoration:line-through">March</span></p><a href="mailto:a@b.org">a@b.org</a>',
)
const reduced = makeMail('Cage 99 12 https://a.org/bb', '<s>99</s> 12 <a href="https://a.org/cc">Cage</a>')

/** Bookkeeping programs call it ".xls". */
const workbookMarkup = `<?xml version="1.0" encoding="windows-1252"?><?mso-application progid="Excel.Sheet"?>
<Workbook xmlns="urn:schemas-microsoft-com:office:spreadsheet" xmlns:ss="urn:schemas-microsoft-com:office:spreadsheet">
<Styles><Style ss:ID="a"><NumberFormat ss:Format="Euro Currency"/></Style></Styles>
<Worksheet ss:Name="Größe"><Table><Row><Cell><Data ss:Type="String">0420</Data></Cell><Cell ss:StyleID="a"><Data ss:Type="Number">5</Data></Cell></Row></Table></Worksheet></Workbook>`

const exportedChat = `<!DOCTYPE html><html><body><div class="page_wrap"><div class="page_body chat_page"><div class="from_name">Ann</div><div class="text">${'See you there. '.repeat(30)}</div></div></div></body></html>`

describe('files become text', () => {
  it.each([
    ['Word', makeWord, 'a.docx', /^Parrots eat seeds\n\nGrey\t\t12 seeds\n\t\t7\nGreen\t\t3$/],
    ['Word with a power, a footnote, crossed-out words and a ticked box', makeWordWithNotes, 'a.docx', /^Parrots eat 10² \[Smith 2020, p\. 12\]~~ seeds and~~ nuts ☒$/],
    ['Word with numbered clauses, a formula and a sign', makeContract, 'a.docx', /^1\. Rent\n2\. Pets\n {2}2\.1\. Parrots\n\nThe area is \$\\frac\{a\+b\}\{2\}\$ ✓$/],
    ['Word with verses', () => makeWordOf(['Seeds', 'and nuts', '', 'Parrots'].map(line => `<w:r><w:t>${line}</w:t></w:r>`).join('</w:p><w:p>')), 'a.docx', /^Seeds\nand nuts\n\nParrots$/],
    ['Word with a word and how it is read', () => makeWordOf('<w:r><w:ruby><w:rt><w:r><w:t>かん</w:t></w:r></w:rt><w:rubyBase><w:r><w:t>漢</w:t></w:r></w:rubyBase></w:ruby></w:r><w:r><w:t>字</w:t></w:r>'), 'a.docx', /^漢\(かん\)字$/],
    ['a book, in its order', makeBook, 'a.epub', /^One\n\nOne 種 \$x\^2\$\n\nTwo\n\nTwo 種 \$x\^2\$$/],
    ['slides, in their order', makeSlides, 'a.pptx', /^---\nSlide 1\n\s*Slide text 1\n[\s\S]*Slide 2\n\s*Slide text 2\n[\s\S]*Slide 11\n\s*Slide text 11$/],
    ['slides with a chart and what their speaker wants to say', makeSlidesWithNotes, 'a.pptx', /Slide 1\s+Parrots\s+---\nSlide 3 \(hidden\)\s+Seeds\nChart: Eaten, kg\n\tGrey\nMay\t0\.3\nJune\t2\nNotes:\nPass some round$/],
    ['Excel', () => makeWorkbook('xlsx'), 'Budget.XLSX', /^Sheet: Year\nMonth\tCosts\n2026-05-01\t12\.5\n\nSheet: Notes\n=1\+2\tover two lines\t3$/],
    ['Excel whose parts have names of Windows', () => zipSync(Object.fromEntries(Object.entries(unzipSync(new Uint8Array(makeWorkbook('xlsx')))).map(([path, part]) => [path.replaceAll('/', '\\'), part]))), 'a.xlsx', /^Sheet: Year\nMonth\tCosts\n/],
    ['Excel of old', () => makeWorkbook('biff8'), 'a.xls', /^Sheet: Year\nMonth\tCosts\n2026-05-01\t12\.5\n/],
    ['Excel with bar codes, formulas and a comment', makePriceList, 'a.xlsx', /^Sheet: Prices\nCage\t4006381333931\t0\.3\nPerch\t4006381333948\t1[,\u202F]234\.50 \[Comment by Ben: Too much\?\]\nTotal\t\t=SUM\(C1:C2\)\nTax\t#N\/A$/],
    ['Excel with formats that hide a part of a date or a number', makeAccounts, 'a.xlsx', /^Sheet: Year\n15\.06\.2026 11:36\t4\.3\.26\t2026-06-15 11:36\t-1:30\n-1[,\u202F]234\.50\t12 Dr\t3\t13% \[0\.125\]\t38[,\u202F]745 € \[38744\.93\]\t0\.67 \[hidden row\]\n01067 \[Comment by Müller: Here\?\]\t4111111111111111\tA:col 3\n\nSheet: Old \(hidden\)\n1$/],
    ['Excel of old in markup', () => Buffer.from(workbookMarkup, 'latin1'), 'a.xls', /^Sheet: Größe\n0420\t5\.00 €$/],
    ['an OpenDocument table', () => makeWorkbook('ods'), 'a.ods', /^Sheet: Year\nMonth\tCosts\n/],
    ['an OpenDocument table with more blanks than a text can hold', () => makeOpenTable('<table:table-row><table:table-cell office:value-type="string"><text:p>a<text:s text:c="2000000000"/>b</text:p></table:table-cell></table:table-row>'), 'a.ods', /^Sheet: Year\na b$/],
    ['an OpenDocument table that ends with equal values', () => makeOpenTable('<table:table-row><table:table-cell office:value-type="float" office:value="7" table:number-columns-repeated="3"><text:p>7</text:p></table:table-cell></table:table-row>'), 'a.ods', /^Sheet: Year\n7\t7\t7$/],
    ['an OpenDocument text', () => openDocument('text', openDocumentTable), 'a.odt', /^Parrots\n\neat {2}seeds\n\nGrey one\t\t\t12$/],
    ['tables in each other', () => openDocument('text', `${'<table:table><table:table-row><table:table-cell>'.repeat(40)}<text:p>Grey</text:p>${'</table:table-cell></table:table-row></table:table>'.repeat(40)}`), 'a.odt', /^Grey$/],
    ['an OpenDocument text with changes, comments and notes', () => openDocument('text', revisedText), 'a.odt', /^Parrots eat seeds \[Smith 2020, p\. 12\] and nuts \[Comment by Ann: Really\?\]$/],
    ['OpenDocument slides with what their speaker wants to say', () => openDocument('presentation', speakerNotes), 'a.odp', /^---\nSlide 1\nSeeds\nNotes:\nPass some round\n+---\nSlide 2\nNuts$/],
    ['a table of a PDF with empty cells', makeStatement, 'a.pdf', /^ {22}Debit {10}Credit {10}Balance\nTransfer {30}50,00 {9}4\.616,80\nRent {17}900,00 {25}3\.716,80$/],
    ['a form that was filled in', makeForm, 'a.pdf', /^Item {22}Colour {19}Price\nCage\t\t99\nPerch\tred\t5\nLopez\n\(Last name\)\nName of the landlord: Ann Smith\nStreet: High Street 3\nPIN:\n☐ Cat {18}☒ Dog {14}☐ None\nSmoker ☐ ☒$/],
    ['a PDF with broken words, on which others have typed and commented', makeTypedOn, 'a.pdf', /^Name of the landlord: Ann Smith\nHyperkaliaemie, the pros- \[Comment by Ben: Which pros\?\]\nand cons, see https:\/\/a\.org\/vaca-\ntion$/],
    ['a PDF behind a blank line', async () => Buffer.concat([Buffer.from('\r\n'), await makePdf(1)]), 'a.pdf', /^Page 1/],
    ['rich text of Word', () => Buffer.from(wordRtf, 'latin1'), 'a.rtf', /^Größe “groß” – 日本, x\u00B2\nGrey\t\t12 seeds\nGreen\t\t3\nEnd note$/],
    ['rich text of TextEdit', () => Buffer.from(textEditRtf, 'latin1'), 'a.rtf', /^Grüße an \{Ann\}\nこ😀$/],
    ['rich text with a footnote of LibreOffice', () => Buffer.from(String.raw`{\rtf1\ansi Parrots eat seeds{{\super \chftn{\*\footnote \chftn\pard\plain {\tab Smith 2020,\par p. 12}}}} and nuts}`, 'latin1'), 'a.rtf', /^Parrots eat seeds \[Smith 2020, p\. 12\] and nuts$/],
    ['rich text with powers and signs of a symbol font', () => Buffer.from(String.raw`{\rtf1\ansi{\fonttbl{\f0\fcharset0 Arial;}{\f3\fcharset2{\*\panose 05}Symbol;}{\f4\fcharset2 Shusha;}}\f0 98 {\f3 m}mol, 10{\super\u8722 -3} m{\super 2\plain 3}, 1{\super st}, {\f3\u-3917 ?} {\field{\*\fldinst { SYMBOL 163 \\f "Symbol" \\s 12}}{\fldrslt\f3 x}} {\f4 m}}`, 'latin1'), 'a.rtf', /^98 μmol, 10⁻³ m²3, 1st, ≥ ≤ m$/],
    ['rich text with crossed-out words', () => Buffer.from(String.raw`{\rtf1\ansi Allergy: \strike peni\b cillin 9,{\super 99}\strike0  none, {\striked1 5 \u8364 ?}\strike\plain  4}`, 'latin1'), 'a.rtf', /^Allergy: ~~penicillin 9,99~~ none, ~~5 €~~ 4$/],
    ['rich text in an old Japanese encoding', () => Buffer.from(String.raw`{\rtf1\ansi\deff0{\fonttbl{\f0\fcharset128 \'82\'6c;}{\f1\fcharset204 Arial;}}\'93\'fa\'96\'7b\'83A {\f1 \'cf\'f0\'e8}}`, 'latin1'), 'a.rtf', /^日本ア При$/],
    ['a table in the encoding of old Windows', () => Buffer.from('Größe;1', 'latin1'), 'a.csv', /^Größe;1$/],
    ['text of two bytes a letter', () => Buffer.from('\uFEFFGröße', 'utf16le'), 'a.txt', /^Größe$/],
    ['a mail', () => Buffer.from(mail), 'a.eml', /^Received: from a\.org\n by Jörg\nSubject: Grüße\n\nParrots mögen Körner\.\n\nFile: Körner 12\.csv\nKörner;12\s+File: message\/rfc822\nSubject: Nuts\n\nNüsse auch$/],
    ['a mail of markup alone', () => Buffer.from('Subject: Hi\nMIME-Version: 1.0\nContent-Type: text/html\n\n<style>p { color: red }</style><!--[if mso]>x<![endif]--><table><tr><td><p>Gr&uuml;&szlig;e</p><table><tr><td><p>Nuts</p></td> <td>5</td></tr></table></td></tr></table>'), 'a.eml', /^Subject: Hi\n\nGrüße\n\nNuts \| 5$/],
    ['a mail whose plain text only sends its reader elsewhere', () => makeMail('See the message online', '<title>Shop</title><p>Your <b>perch</b> comes on May 12, between 9 and 11.</p><p>See the message online</p>'), 'a.eml', /^Subject: Hi\n\nYour \*\*perch\*\* comes on May 12, between 9 and 11\.\n\nSee the message online$/],
    ['a mail whose markup is a picture above an imprint', () => makeMail('Party on May 12', '<img src="cid:a"><p>Parrot Club, 12 Main Road. To leave it, write to us.</p>'), 'a.eml', /^Subject: Hi\n\nParty on May 12\n\n!\[\]\(cid:a\)\n\nParrot Club, 12 Main Road\. To leave it, write to us\.$/],
    ['a mail with a table and struck words', () => planned, 'a.eml', /^Subject: Hi\n\nJanuary \| \| 12\s+February \| 14\s+~~March~~\s+\S*a@b\.org\S*$/],
    ['a mail with a struck price and links that count their readers', () => reduced, 'a.eml', /^Subject: Hi\n\n~~99~~ 12 \[Cage\]\(\S+\)$/],
    ['a mail whose plain text names each value', () => makeMail('Item: Cage\nCost: 99\nItem: Perch\nCost: 5', '<table><tr><td>Cage</td><td>99</td></tr><tr><td>Perch</td><td>5</td></tr></table>'), 'a.eml', /^Subject: Hi\n\nItem: Cage\nCost: 99\nItem: Perch\nCost: 5$/],
    ['a mail whose plain text lacks its table', () => makeMail('Thanks for your order of nuts', '<p>Thanks for your order of nuts</p><table><tr><td>Cage</td><td>99</td></tr><tr><td>Perch</td><td>5</td></tr></table>'), 'a.eml', /^Subject: Hi\n\nThanks for your order of nuts\s+Cage \| 99\s+Perch \| 5$/],
    ['a mail with a list of Outlook', () => makeMail('12 Nuts', '<p><![if !supportLists]>1. <![endif]><s>12</s> Nuts</p>'), 'a.eml', /^Subject: Hi\n\n1\. ~~12~~ Nuts$/],
    ['a mail whose markup nobody can read', () => makeMail('See you on May 12', `${'<b>'.repeat(20_000)}The perch, the cage and the seeds are here`), 'a.eml', /^Subject: Hi\n\nSee you on May 12$/],
    ['a mail with a long gap in its markup', () => Buffer.from(`Subject: Hi\nMIME-Version: 1.0\nContent-Type: text/html\n\n<b>a${' '.repeat(300_000)}b</b>`), 'a.eml', /^Subject: Hi\n\n\*\*a b\*\*$/],
    ['a mail that calls itself packed and is not, its subject cut within a letter', () => Buffer.from('Subject: =?utf-8?B?R3LD?=\n =?utf-8?B?vMOfZQ==?=\nMIME-Version: 1.0\nContent-Type: text/plain; charset=utf-8\nContent-Transfer-Encoding: quoted-printable\n\n3 € for “x”'), 'a.eml', /^Subject: Grüße\n\n3 € for “x”$/],
    ['a mail of a script that calls its letters plain', () => Buffer.from('Subject: Hi\nMIME-Version: 1.0\nContent-Type: text/plain; charset=ANSI_X3.4-1968\nContent-Transfer-Encoding: 8bit\n\nGröße: 3 €'), 'a.eml', /^Subject: Hi\n\nGröße: 3 €$/],
    ['an old Russian mail that names no encoding', () => Uint8Array.fromBase64('U3ViamVjdDogSGkKTUlNRS1WZXJzaW9uOiAxLjAKCvDSydfF1Cwgy8HLINTXz8kgxMXMwSDTxcfPxM7RPw=='), 'a.eml', /^Subject: Hi\n\nПривет, как твои дела сегодня\?$/],
    ['a web page that was saved as one file', () => Buffer.from('From: <Saved by a browser>\nMIME-Version: 1.0\nContent-Type: multipart/related; boundary=a\n\n--a\nContent-Type: text/html\n\n<p>Nuts</p>\n--a\nContent-Type: text/css\n\np { color: red }\n--a--\n'), 'a.mhtml', /^From: <Saved by a browser>\n\nNuts$/],
    ['a page of a wiki that was exported for Word', () => Buffer.from('Subject: Exported\nMIME-Version: 1.0\nContent-Type: multipart/related; boundary=a\n\n--a\nContent-Type: text/html\nContent-Location: file:///C:/exported.html\n\n<table><tr><th>Host</th><th>Role</th></tr><tr><td rowspan="2">db</td><td>first</td></tr><tr><td>second</td></tr></table>\n--a--\n'), 'a.doc', /\| Host \| Role \|\n\| --- \| --- \|\n\| db \| first \|\n\| \| second \|$/],
    ['a chat that was exported as a web page', () => Buffer.from(exportedChat), 'messages.html', /^Ann\s+See you there\.[^<>]+$/],
    ['a file of many mails', () => Buffer.from(`From b Fri Dec 25 09:05:00 2026\nSubject: Hi\n\nPlain\n\nFrom a Fri Dec 25 09:10:00 2026\n${mail}`), 'a.mbox', /^Subject: Hi\n\nPlain\s+Received[\s\S]*Grüße\n\nParrots mögen[\s\S]*Nüsse auch$/],
    ['a note that begins like a mail', () => Buffer.from('From Rome to Bari\nTrain: 12\n'), 'a.txt', /^From Rome to Bari\nTrain: 12\n$/],
    ['a packed folder', async () => zipSync({ 'src/main.py': strToU8('print(1)'), '__MACOSX/x': strToU8('x'), '.env': strToU8('KEY=1'), '.github/.env': strToU8('KEY=1'), '.github/ci.yml': strToU8('on: push'), 'docs/a.docx': await makeWord(), 'logo.png': strToU8('\x89PNG') }), 'a.zip', /^File: src\/main\.py\nprint\(1\)\s+File: \.github\/ci\.yml\non: push\s+File: docs\/a\.docx\nParrots eat seeds[\s\S]*File: logo\.png/],
    ['a packed folder with a name of old China', () => makeZipWithOldName('\xBA\xCF\xCD\xAC\xCB\xB5\xC3\xF7'), 'a.zip', /^File: 合同说明\nseeds$/],
    ['a packed folder with a name of DOS', () => makeZipWithOldName('\x9Abergr\x94\xE1e'), 'a.zip', /^File: Übergröße\nseeds$/],
    ['a folder that Windows packed in its own way', () => Uint8Array.fromBase64('UEsDBBUAAAAJAAAAIQCXrAQ/CgAAAB0AAAABAAAAYitOTU0pVsBBAgBQSwECPwMVAAAACQAAACEAl6wEPwoAAAAdAAAAAQAAAAAAAAAAACCApIEAAAAAYlBLBQYAAAAAAQABAC8AAAApAAAAAAA='), 'a.zip', /^File: b\nseeds seeds/],
  ])('%s', async (_, make, name, expected) => {
    expect(await convert(fileOf(name, await make()))).toMatch(expected)
  })

  it('reads a PDF with its pages, its facts and its progress', async () => {
    const file = fileOf('a.pdf', await makePdf(3))
    const seen: number[] = []
    const { content, documentMetadata, type } = await convertFile(file, { onProgress: ({ done }) => seen.push(done) })
    expect(content).toBe([1, 2, 3].map(page => `Page ${page} of the parrots\nThey eat seeds`).join('\n'))
    expect({ type, documentMetadata, seen }).toMatchObject({ type: 'application/pdf', documentMetadata: { title: 'Parrots', keywords: ['seeds beaks'] }, seen: [1, 2, 3] })
    expect(await convert(file, { maxPages: 2 })).toMatch(/Page 2 of[\s\S]*\n\n\[Conversion truncated for stability\]\n- Reached page safety limit \(2 of 3 pages\)\.$/)
    expect(await convert(file, { maxChars: 6 })).toMatch(/^Page 1\n\n\[.*\]\n- Reached text size safety limit \(6 characters\)\.$/)
    // The computer sleeps after each page.
    let hour = 0
    const clock = vi.spyOn(Date, 'now').mockImplementation(() => ++hour * 3_600_000)
    expect(await convert(file, { timeoutMs: 60_000 })).toBe(content)
    clock.mockRestore()
  })
})

it('writes the page header of a Word file where it belongs to the whole text', async () => {
  const make = (body: string, ...headers: string[]): Promise<Uint8Array> => Packer.toBuffer(new Document({ sections: headers.map(header => ({
    // Word shows no header of its own on the first page.
    headers: { default: new Header({ children: [new Paragraph(header)] }), first: new Header({ children: [new Paragraph('Patient: Old')] }) },
    children: [new Paragraph(body)],
  })) }))
  const read = async (file: Uint8Array) => convert(fileOf('a.docx', file))
  const letter = await make('Dear Ben', 'Patient: Ann')
  expect(await read(letter)).toBe('Patient: Ann\n\nDear Ben')
  expect(await read(zipSync({ ...unzipSync(letter), 'word/header1.xml': strToU8('<w:hdr>') }))).toBe('Dear Ben')
  expect(await read(await make('Dear Ben', 'Patient: Ann', 'Patient: Zoe'))).toBe('Dear Ben\n\nDear Ben')
  expect(await read(await make('', 'Patient: Ann'))).toBe('')
})

it('reads rows of a table as far as they hold something, whatever its colours and widths say', async () => {
  const files = unzipSync(new Uint8Array(makeWorkbook('xlsx')))
  const path = 'xl/worksheets/sheet1.xml'
  const sheet = strFromU8(files[path]!).replace(/<dimension [^>]*>/, '<dimension ref="A1:XFD2"/>').replace('</row>', '<c r="XFD1"/></row>').replace('<sheetData', '<cols><col min="1" max="9000000" width="9"/></cols><sheetData')
  const { pieces } = await readDocument(zipSync({ ...files, [path]: strToU8(sheet), 'xl/theme/theme1.xml': strToU8('<theme/>') }), 'a.xlsx')
  expect(await Array.fromAsync(pieces)).toMatchObject([{ columnCount: 2 }, { columnCount: 3 }])
})

it('says which pages of a PDF it could not read', async () => {
  expect(await convertFile(fileOf('a.pdf', await makePdf(6, [2, 3, 4, 6])))).toMatchObject({ content: expect.stringMatching(/seeds\n\n\[.*: 2-4, 6\]$/), gaps: { pages: 4, files: 0 } })
  expect(await convert(fileOf('a.pdf', await makePdf(2, [1, 2])))).toMatch(/^No extractable text/)
  expect(await convert(fileOf('a.zip', zipSync({ 'a.pdf': await makePdf(2, [1, 2]), 'b.pdf': await makePdf(2, [2]) })))).toMatch(/: a\.pdf 1-2; b\.pdf 2\]$/)
})

it('names packed files that should have a text, but not fonts and pictures', async () => {
  const { pieces } = await readDocument(zipSync({ 'a.txt': strToU8('seeds'), 'b.zip': zipSync({ 'c.txt': strToU8('nuts') }), 'd.ttf': new Uint8Array(64), 'e.png': strToU8('\x89PNG\r\n\x1A\n', true) }), 'all.zip')
  expect((await Array.fromAsync(pieces)).filter(({ isUnreadable }) => isUnreadable)).toMatchObject([{ filePath: 'b.zip' }])
  expect(await convertFile(fileOf('all.zip', zipSync({ 'b.zip': zipSync({ 'c.txt': strToU8('nuts') }) })))).toMatchObject({ content: expect.stringMatching(/^File: b\.zip\s+\[.*: b\.zip\]$/), hasText: false })
})

it('names what was sent and does not reach the model, but no logos and signatures', async () => {
  const part = (type: string, length: number) => `--a\nContent-Type: ${type}\nContent-Transfer-Encoding: base64\n\n${Buffer.from('\x89PNG\r\n\x1A\n'.padEnd(length, '\0'), 'latin1').toString('base64')}\n`
  const parts = [part('image/png; name=photo.png', 60_000), part('image/png; name=logo.png', 60), part('image/png', 60_000), part('application/pkcs7-signature; name=smime.p7s', 60)]
  const encrypted = '--a\nContent-Type: application/ms-tnef; name=winmail.dat\nContent-Transfer-Encoding: base64\n\neJ8+IgAB\n'
  const file = fileOf('a.eml', `Subject: Hi\nMIME-Version: 1.0\nContent-Type: multipart/mixed; boundary=a\n\n${parts.join('')}${encrypted}--a--\n`)
  expect(await convertFile(file)).toMatchObject({ content: expect.stringMatching(/: photo\.png, winmail\.dat\]$/), gaps: { files: 2 } })
})

it('names objects on slides, and slides that are pictures', async () => {
  const slides = new PptxGenJS()
  slides.addSlide().addText('Costs', { x: 1, y: 1 })
  slides.addSlide().addImage({ data: `image/png;base64,${Buffer.from('\x89PNG').toString('base64')}`, x: 1, y: 1 })
  const files = unzipSync(await slides.write({ outputType: 'uint8array' }) as Uint8Array)
  const path = 'ppt/slides/_rels/slide1.xml.rels'
  const links = ['Sheet1.xlsx', 'oleObject1.bin'].map((name, index) => `<Relationship Id="x${index}" Type="package" Target="../embeddings/${name}"/>`).join('')
  const file = zipSync({ ...files, [path]: strToU8(strFromU8(files[path]!).replace('</Relationships>', `${links}</Relationships>`)) })
  expect(await convert(fileOf('a.pptx', file))).toMatch(/^---\nSlide 1\s+Costs\s+\[[^\]]*: 2\]\s+\[[^\]]*: Sheet1\.xlsx\]$/)
})

it('opens an archive that came with a mail, but none within it', async () => {
  const bills = zipSync({ 'a.txt': strToU8('12 €'), 'scan.pdf': await makePdf(1, [1]), 'old.zip': zipSync({ 'b.txt': strToU8('7 €') }) })
  const part = (name: string) => `--a\nContent-Disposition: attachment; filename=${name}\nContent-Transfer-Encoding: base64\n\n${bills.toBase64()}\n`
  const text = await convert(fileOf('a.eml', `Subject: Hi\nMIME-Version: 1.0\nContent-Type: multipart/mixed; boundary=a\n\n${part('bills.zip')}${part('tool.jar')}--a--\n`))
  expect(text).toMatch(/^Subject: Hi\s+File: bills\.zip\nFile: a\.txt\n12 €\s+File: scan\.pdf\s+File: old\.zip\s+File: tool\.jar\s+\[.*scans: bills\.zip\/scan\.pdf 1\]\s+\[.*: bills\.zip\/old\.zip, tool\.jar\]$/)
})

it('reads mails in mails, but not without end', async () => {
  const nested = (depth: number): string => depth === 0 ? 'Subject: Nuts\n\nseeds' : `Subject: ${depth}\nMIME-Version: 1.0\nContent-Type: message/rfc822\n\n${nested(depth - 1)}`
  expect(await convert(fileOf('a.eml', nested(10)))).toMatch(/Subject: Nuts\n\nseeds$/)
  expect(await convertFile(fileOf('a.eml', nested(1000)))).toMatchObject({ content: expect.stringMatching(/^Subject: 1000\n[\s\S]*could not be read/), gaps: { files: 1 } })
})

describe('files that stay as they are', () => {
  it.each([
    ['a text', 'notes.txt', 'Parrots', 'text/plain'],
    ['a text under the name of a picture', 'notes.png', 'Parrots', 'text/plain'],
    ['a text that the system takes for a video', 'lines.ts', 'Parrots', 'text/plain'],
    ['a picture without a name of its own', 'attachment.bin', '\x89PNG\r\n\x1A\n', 'image/png'],
    ['a picture under the name of a text', 'notes.txt', '\x89PNG\r\n\x1A\n', 'image/png'],
    ['a video of any size', 'film.webm', '\x1A\x45\xDF\xA3', 'video/webm', 2 ** 31],
  ])('%s', async (_, name, content, type, size?: number) => {
    vi.stubGlobal('createImageBitmap', async () => ({ close() {} }))
    const file = fileOf(name, Buffer.from(content, 'latin1'), ({ png: 'image/png', ts: 'video/mp2t' })[name.split('.')[1]!])
    if (size)
      Object.defineProperty(file, 'size', { value: size })
    expect(await convertFile(file)).toMatchObject({ content: file, type, name: name.replace('.bin', '.png') })
  })
})

describe('files that cannot be read say why', () => {
  const large = Object.defineProperty(fileOf('a.txt', ''), 'size', { value: 2 ** 31 })
  const gone = Object.assign(fileOf('a.txt', 'a'), { slice: () => ({ arrayBuffer: () => Promise.reject(new DOMException('', 'NotReadableError')) }) })
  /** An archive whose list says that each of ten files has the same 45 MB. */
  const bomb = () => {
    const archive = Buffer.from(zipSync({ 'word/document.xml': new Uint8Array(45 * 1024 * 1024) }))
    const list = archive.subarray(archive.lastIndexOf('PK\x01\x02', archive.length, 'latin1'), -22)
    const end = archive.subarray(-22)
    end.writeUInt16LE(10, 8)
    end.writeUInt16LE(10, 10)
    end.writeUInt32LE(10 * list.length, 12)
    const lists = Array.from({ length: 10 }, (_, number) => Buffer.from(list.toString('latin1').replace('document', number ? `documen${number}` : 'document'), 'latin1'))
    return Buffer.concat([archive.subarray(0, -22 - list.length), ...lists, end])
  }
  it.each([
    ['damaged', async () => fileOf('a.pdf', (await makePdf(1)).slice(0, 200))],
    ['damaged', async () => fileOf('a.docx', (await makeWord()).slice(0, 900))],
    ['damaged', () => fileOf('a.docx', zipSync({ 'word/document.xml': strToU8('<w:document><w:body><w:p>&c;</w:p></w:body></w:document>') }))],
    ['damaged', () => fileOf('a.png', '', 'image/png')],
    ['unpacksTooLarge', () => fileOf('a.docx', bomb())],
    ['unpacksTooLarge', () => fileOf('a.ods', makeOpenTable('<table:table-row table:number-rows-repeated="1000000"><table:table-cell table:number-columns-repeated="1000"><text:p>a</text:p></table:table-cell></table:table-row>'))],
    ['unknownFormat', () => fileOf('a.webarchive', 'bplist00\xD1\x01')],
    ['unknownFormat', () => fileOf('a.exe', 'MZ\0\0\0')],
    ['unknownFormat', () => fileOf('a.vsdx', zipSync({ '[Content_Types].xml': strToU8('<Types/>'), 'visio/document.xml': strToU8('<VisioDocument/>') }))],
    ['unknownFormat', () => fileOf('a.hwpx', zipSync({ 'mimetype': strToU8('application/hwp+zip'), 'META-INF/container.xml': strToU8('<container/>'), 'Contents/content.hpf': strToU8('<package/>') }))],
    ['otherPicture', () => fileOf('a.tif', 'II*\0')],
    ['unknownFormat', () => fileOf('a.pages', zipSync({ 'Index/Document.iwa': strToU8('\0\x01'), 'Metadata/BuildVersionHistory.plist': strToU8('<plist/>') }))],
    // A folder comes first in this archive.
    ['protected', () => fileOf('a.zip', Uint8Array.fromBase64('UEsDBBQAAAAAAAAAIQAAAAAAAAAAAAAAAAACAAAAZC9QSwMEFAABAAAAAAAhAN3tKfIRAAAABQAAAAMAAABkL2H9lYMf3ppoKsCWe4WRe7le4lBLAQI/AxQAAAAAAAAAIQAAAAAAAAAAAAAAAAACAAAAAAAAAAAAEIDtQQAAAABkL1BLAQI/AxQAAQAAAAAAIQDd7SnyEQAAAAUAAAADAAAAAAAAAAAAIICkgSAAAABkL2FQSwUGAAAAAAIAAgBhAAAAUgAAAAAA'))],
    ['tooLarge', () => large],
    ['vanished', () => gone],
  ])('%s', async (reason, make) => {
    await expect(convertFile(await make())).rejects.toMatchObject({ reason })
  })
})
