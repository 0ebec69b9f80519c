/*
 * Builds small Word files and slides from strings of markup and checks the text that
 * readOfficeFile gives back. Small helpers write paragraphs, lists and runs; readWord and
 * readSlide set them into a document or slide, and read adds the namespaces, encodes the parts and
 * joins the pieces. Two large tables of cases share the same numbering, but bring style sheets of
 * their own. Numbers run on within a file, so the order of a case's paragraphs decides what is
 * expected.
 */
import { strToU8 } from 'fflate'
import { expect, it } from 'vitest'
import { readOfficeFile } from '../readOfficeFile.ts'

const names = { w: 'http://schemas.openxmlformats.org/wordprocessingml/2006/main', m: 'http://schemas.openxmlformats.org/officeDocument/2006/math', mc: 'http://schemas.openxmlformats.org/markup-compatibility/2006', a: 'http://schemas.openxmlformats.org/drawingml/2006/main', w14: 'http://schemas.microsoft.com/office/word/2010/wordml', w15: 'http://schemas.microsoft.com/office/word/2012/wordml', p: 'http://schemas.openxmlformats.org/presentationml/2006/main' }
const namespaces = Object.entries(names).map(([name, address]) => `xmlns:${name}="${address}"`).join(' ')

/**
 * With a string to look for, replace changes the first ">" alone, so the namespaces land in the
 * first tag. A part therefore has to begin with its root element, and that cannot close itself:
 * "<p:presentation/>" would get them behind its slash.
 */
async function read(fileType: 'docx' | 'pptx', parts: Record<string, string>): Promise<string> {
  const files = Object.fromEntries(Object.entries(parts).map(([path, markup]) => [path, strToU8(markup.replace('>', ` ${namespaces}>`)) as Uint8Array<ArrayBuffer>]))
  const { pieces } = await readOfficeFile(files, fileType)
  return (await Array.fromAsync(pieces)).map(({ content }) => content).join('')
}
const readWord = (body: string, parts = {}) => read('docx', { 'word/document.xml': `<w:document><w:body>${body}</w:body></w:document>`, ...parts })
const readSlide = (shapes: string) => read('pptx', { 'ppt/presentation.xml': '<p:presentation></p:presentation>', 'ppt/slides/slide1.xml': `<p:sld><p:cSld><p:spTree>${shapes}</p:spTree></p:cSld></p:sld>` })

/**
 * An empty string leaves the element out, which differs from 0: what is left out is looked up in
 * the paragraph's style, while list 0 is looked for, not found, and so gives no number.
 */
const list = (level: number | '', id: number | '') => `<w:numPr>${level === '' ? '' : `<w:ilvl w:val="${level}"/>`}${id === '' ? '' : `<w:numId w:val='${id}'/>`}</w:numPr>`
const item = (properties: string, text = 'x') => `<w:p><w:pPr>${properties}</w:pPr>${text && `<w:r><w:t>${text}</w:t></w:r>`}</w:p>`
const styled = (style: string, more = '') => item(`<w:pStyle w:val="${style}"/><w:keepNext/>${more}`)
/**
 * The format goes in unescaped, so that a case can close the quote and add a w:format attribute.
 */
const level = (index: number, format: string, text: string, more = '') => `<w:lvl w:ilvl="${index}"><w:start w:val="1"/><w:numFmt w:val="${format}"/>${more}<w:lvlText w:val="${text}"/></w:lvl>`
const definition = (id: number, content: string) => `<w:abstractNum w:abstractNumId="${id}">${content}</w:abstractNum>`
const instance = (id: number, of: number, more = '') => `<w:num w:numId="${id}"><w:abstractNumId w:val="${of}"/>${more}</w:num>`
const own = (index: number, content: string) => `<w:lvlOverride w:ilvl="${index}">${content}</w:lvlOverride>`

/**
 * Items count by definition. List 3 reaches definition 1 through the link "Law", and lists 4 and 5
 * name it themselves, so the three share one count, though 4 and 5 bring a first level of their
 * own. Lists 1 and 2 share definition 0, but the first top item of list 2 starts at 1 again.
 */
const numbering = [
  definition(0, level(0, 'decimal', '%1.', '<w:pStyle w:val="Clause"/>') + level(1, 'decimal', '%1.%2', '<w:pStyle w:val="Sub"/>') + level(2, 'lowerLetter', '(%3)')),
  definition(1, `<w:styleLink w:val="Law"/>${level(0, 'upperRoman', 'Article %1')}${level(1, 'decimalZero', 'Section %1.%2', '<w:isLgl/>')}${level(2, 'bullet', '–')}${level(3, 'none', '')}`),
  definition(2, '<w:numStyleLink w:val="Law"/>'),
  instance(1, 0),
  instance(2, 0, own(0, '<w:startOverride w:val="1"/>')),
  instance(3, 2),
  instance(4, 1, own(0, level(0, 'lowerLetter', '%1)'))),
  instance(5, 1, own(0, level(0, 'custom" w:format="0001, 0002, 0003, ...', '[%1]'))),
].join('')
/**
 * Clause names a list without a level, which is found by the w:pStyle in definition 0. Sub names a
 * level and takes the list from Clause; Fine takes both from its bases. Plain names list 0, which
 * ends the search before Clause's list 1 is reached.
 */
const styles = [['Clause', 'Normal', list('', 1)], ['Sub', 'Clause', list(1, '')], ['Fine', 'Sub', ''], ['Plain', 'Clause', list('', 0)]].map(([id, base, properties]) => `<w:style w:styleId="${id}"><w:basedOn w:val="${base}"/><w:pPr>${properties}</w:pPr></w:style>`).join('')

it.each([
  ['by their styles, also in a table and behind it', [styled('Clause'), styled('Sub'), `<w:tbl><w:tr><w:tc>${styled('Fine')}</w:tc></w:tr></w:tbl>`, styled('Sub'), styled('Clause'), styled('Sub')], '1. x|1.1 x|1.2 x|1.3 x|2. x|2.1 x'],
  ['not where a style or a paragraph has none, or a section ends', [styled('Plain'), styled('Clause', list(0, 0)), item('<w:pStyle w:val="Clause"/><w:sectPr/>', ''), styled('Clause')], 'x|x|1. x'],
  ['together with other lists of the same definition, which may begin anew', [item(list(0, 1)), item(list(1, 2)), item(list(1, 1)), item(list(0, 1)), item(list(0, 2)), item(list(0, 2)), item(list(0, 1))], '1. x|1.1 x|1.2 x|2. x|1. x|2. x|3. x'],
  ['as though levels above had begun', [item(list(1, 1)), item(list(2, 1)), item(list(0, 1)), item(list(2, 1)), item(list(1, 1))], '1.1 x|(a) x|2. x|(a) x|2.2 x'],
  ['with the format of each level, or digits alone', [item(list(0, 3)), item(list(1, 3)), item(list(2, 3)), item(list(3, 3)), item(list(0, 3)), item(list(0, 4)), item(list(0, 5))], 'Article I x|Section 1.01 x|– x|x|Article II x|c) x|[0004] x'],
  ['once, though changes and older programs have them twice', [item(`<w:pPrChange w:id="1"><w:pPr>${list(0, 1)}</w:pPr></w:pPrChange>`), `<w:p><w:r><mc:AlternateContent><mc:Fallback/></mc:AlternateContent><mc:AlternateContent><mc:Choice Requires="w"><w:t>y</w:t></mc:Choice><mc:Fallback>${styled('Clause')}</mc:Fallback></mc:AlternateContent></w:r></w:p>`, styled('Clause')], 'x|y|1. x'],
])('numbers the clauses of a Word file %s', async (_, body, expected) => {
  const text = await readWord(body.join(''), { 'word/numbering.xml': `<w:numbering>${numbering}</w:numbering>`, 'word/styles.xml': `<w:styles>${styles}</w:styles>` })
  expect(text.split(/\s*\n\s*/).join('|')).toBe(expected)
})

it('numbers the clauses of a Word file in other scripts', async () => {
  // Other starts replace the exact text that level writes, so a change there would leave them at
  // 1. After 20 comes 二十一, and Hebrew writes 15 as 9 and 6, not as 10 and 5.
  const levels = [level(0, 'taiwaneseCountingThousand', '%1、').replace('<w:start w:val="1"/>', '<w:start w:val="20"/>'), level(1, 'ganada', '%2.'), level(2, 'russianLower', '%3)'), level(3, 'hebrew1', '%4.').replace('<w:start w:val="1"/>', '<w:start w:val="15"/>')].join('')
  const text = await readWord([item(list(0, 1)), item(list(0, 1)), item(list(1, 1)), item(list(2, 1)), item(list(2, 1)), item(list(3, 1))].join(''), { 'word/numbering.xml': `<w:numbering>${definition(0, levels)}${instance(1, 0)}</w:numbering>` })
  expect(text.split(/\s*\n\s*/).join('|')).toBe('二十、 x|二十一、 x|가. x|а) x|б) x|טו. x')
})

/**
 * Inside a paragraph's properties these marks concern its end, not its words: what stands before a
 * deleted end runs on into the next paragraph.
 */
const deletedEnd = '<w:rPr><w:ins w:id="1"/><w:del w:id="2"/></w:rPr>'
const hidden = '<w:rPr><w:vanish/></w:rPr>'
const run = (text: string, look = '') => `<w:r>${look}<w:t>${text}</w:t></w:r>`
const deleted = (text: string) => `<w:del w:id="3"><w:r><w:delText>${text}</w:delText></w:r></w:del>`
const clause = (content: string, end = '') => `<w:p><w:pPr>${list(0, 1)}${end}</w:pPr>${content}</w:p>`
// The numbers also show what was dropped: if a deleted or hidden clause still counted, e would not
// be 2. The bookmark between two paragraphs must not keep a, c and d from becoming one clause.
// Secret hides by its style, and w:vanish with 0 in the run shows e again. With w:specVanish the
// end of a is hidden, yet a and b stay two clauses.
it.each([
  ['without deleted clauses, also in a table or before one', [clause(run('a')), clause(deleted('b'), deletedEnd), clause(deleted('c'), deletedEnd), `<w:tbl><w:tr><w:tc>${clause(deleted('d'), deletedEnd)}</w:tc></w:tr></w:tbl>`, clause(run('e'))], '1. a|2. e'],
  ['with clauses that were joined', [clause(run('a ') + deleted('b'), deletedEnd), '<w:bookmarkEnd w:id="1"/>', clause(run('c '), deletedEnd), clause(run('d')), clause(deleted('e') + run('f'))], '1. a c d|2. f'],
  ['where clauses were moved to', [clause('<w:moveFrom w:id="1"><w:r><w:t>a</w:t></w:r></w:moveFrom>', '<w:rPr><w:moveFrom w:id="2"/></w:rPr>'), clause(run('b')), clause(`<w:moveTo w:id="3">${run('a')}</w:moveTo>`, '<w:rPr><w:moveTo w:id="4"/></w:rPr>')], '1. b|2. a'],
  ['without hidden words and clauses', [clause(`${run('a')}${run('b', hidden)}${run('c', '<w:rPr><w:rStyle w:val="Secret"/></w:rPr>')}`), clause(run('d', hidden), hidden), styled('Secret', list(0, 1)), clause(run('e', '<w:rPr><w:rStyle w:val="Secret"/><w:vanish w:val="0"/></w:rPr>'))], '1. a|2. e'],
  ['without hidden words behind a text box', [`<w:p><w:pPr><w:pStyle w:val='Secret'/></w:pPr><w:r><w:rPr><w:vanish w:val="0"/></w:rPr><w:pict><w:txbxContent>${item('', 'a')}</w:txbxContent></w:pict></w:r>${run('b')}</w:p>`, item('', 'c')], 'a|c'],
  ['with a comment on a deleted clause, but not behind the next one', [clause(run('a ') + deleted('b'), deletedEnd), clause(`${deleted('c')}<w:r><w:commentReference w:id="1"/></w:r>`, deletedEnd), clause(run('d')), clause(run('e'))], '[Comment by Ann: (resolved) Why?]|1. a d|2. e'],
  ['with the large first letter of a chapter in its word', [item('<w:framePr w:dropCap="drop"/>', 'E'), item('', 's war')], 'Es war'],
  ['with a heading that shares its line', [clause(run('a'), '<w:rPr><w:vanish/><w:specVanish/></w:rPr>'), clause(run('b'))], '1. a|2. b'],
])('reads a Word file as its reader would get it, %s', async (_, body, expected) => {
  // The second style hides text but has no id, so paragraphs that name no style must not take it
  // up. The id A1 ties the comment to its "done" mark, hence "(resolved)".
  const text = await readWord(body.join(''), { 'word/numbering.xml': `<w:numbering>${numbering}</w:numbering>`, 'word/styles.xml': `<w:styles><w:style w:styleId='Secret'>${hidden}</w:style><w:style>${hidden}</w:style></w:styles>`, 'word/comments.xml': `<w:comments><w:comment w:id="1" w:author="Ann"><w:p w14:paraId="A1">${run('Why?')}</w:p></w:comment></w:comments>`, 'word/commentsExtended.xml': '<w15:commentsEx><w15:commentEx w15:paraId="A1" w15:done="1"/></w15:commentsEx>' })
  expect(text.split(/\s*\n\s*/).join('|')).toBe(expected)
})

it('reads how many pages a Word file has, but not the number of one', async () => {
  // Both fields hold the same 14, so the name alone decides; with the page number kept, "14
  // pages14" would come out.
  const field = (name: string) => `<w:fldSimple w:instr="${name}"><w:r><w:t>14</w:t></w:r></w:fldSimple>`
  expect(await readWord(`<w:p>${field('NUMPAGES')}<w:r><w:t> pages</w:t></w:r>${field('PAGE')}</w:p>`)).toBe('14 pages')
})

it('takes no paragraph for a list in a Word file without lists', async () => {
  expect(await readWord(item(list(0, 0)))).toBe('x')
})

const letter = (sign: string) => `<m:e><m:r><m:t>${sign}</m:t></m:r></m:e>`
const accent = (sign: string) => `<m:acc><m:accPr><m:chr m:val="${sign}"/><m:ctrlPr/></m:accPr>${letter('x')}</m:acc>`
/**
 * The fraction without a bar becomes \genfrac with a line of 0pt, and the empty m:endChr means
 * that no bracket closes after y.
 */
const formulas = `<m:oMath>${accent('\u0303')}${accent('\u0302')}<m:f><m:fPr><m:type m:val="noBar"/></m:fPr><m:num>${letter('n')}</m:num><m:den>${letter('k')}</m:den></m:f><m:d><m:dPr><m:begChr m:val="{"/><m:endChr m:val=""/></m:dPr>${letter('y')}</m:d></m:oMath>`

it('reads formulas, and signs of symbol fonts, in Word files and slides', async () => {
  // F0B3 is place B3 of Symbol, "≥". The second one stays as it is, because its run names no font
  // and the font is forgotten where a run begins. The last sign, "<", has to be escaped on its
  // way, or it would be read as markup.
  const expected = /^\$\\tilde\{x\}\\hat\{x\}\\genfrac\{\}\{\}\{0pt\}\{\}\{n\}\{k\}\\\{y \$ ≥\uF0B3<$/m
  expect(await readWord(`<w:p>${formulas}<w:r><w:t xml:space="preserve"> </w:t></w:r><w:r><w:rPr><w:rFonts w:ascii="Symbol"/></w:rPr><w:t>\uF0B3</w:t></w:r><w:r><w:t>\uF0B3</w:t></w:r><w:r><w:sym w:font="Symbol" w:char="F03C"/></w:r></w:p>`)).toMatch(expected)
  const shape = `<p:sp><p:txBody><a:p>${formulas}<a:r><a:t> </a:t></a:r><a:r><a:rPr><a:sym typeface="Symbol"/></a:rPr><a:t>\uF0B3</a:t></a:r><a:r><a:t>\uF0B3&lt;</a:t></a:r></a:p></p:txBody></p:sp>`
  expect(await readSlide(shape)).toMatch(expected)
})

it('keeps lines apart in the table of a slide, and dates that the program keeps up to date', async () => {
  const cell = (content: string) => `<a:tc><a:txBody><a:p>${content}</a:p></a:txBody></a:tc>`
  const run = (text: string) => `<a:r><a:t>${text}</a:t></a:r>`
  // Breaks come closed at once or with properties inside; if either were passed over, numbers
  // would run together, as in 1015. The field has to become a run to be read in a cell.
  const table = `<a:tbl><a:tr>${cell(`${run('10')}<a:br />${run('15')}<a:br><a:rPr/></a:br>${run('20')}`)}${cell('<a:fld type="datetime1"><a:t>12.3.2026</a:t></a:fld>')}</a:tr></a:tbl>`
  expect(await readSlide(`<p:graphicFrame><a:graphic><a:graphicData>${table}</a:graphicData></a:graphic></p:graphicFrame>`)).toMatch(/^10 15 20\t12\.3\.2026$/m)
})
