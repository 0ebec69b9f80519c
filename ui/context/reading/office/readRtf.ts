import { raise } from '#ui/core/texts/raisedText.ts'
import { commentInText, noteInText, onOneLine } from '../tableText.ts'
import { showEquation } from './markup/equationFields.ts'
import { signAt } from './markup/symbolFonts.ts'
import { addHeaders, PAGE_COUNT, PAGE_NUMBER } from './pageHeaders.ts'
import { RtfSections } from './rtfSections.ts'
import { nameStruck, strike, STRUCK } from './struckText.ts'

/** Encodings by the numbers that the format has for them: code pages of a document, character sets of its fonts. */
const CODE_PAGES: Record<number, string> = {
  874: 'windows-874',
  932: 'shift_jis',
  936: 'gb18030',
  949: 'euc-kr',
  950: 'big5',
  10000: 'macintosh',
  10007: 'x-mac-cyrillic',
  65001: 'utf-8',
}
const CHARACTER_SETS: Record<number, number> = {
  0: 1252,
  77: 10000,
  128: 932,
  129: 949,
  134: 936,
  136: 950,
  161: 1253,
  162: 1254,
  163: 1258,
  177: 1255,
  178: 1256,
  186: 1257,
  204: 1251,
  222: 874,
  238: 1250,
}
const encodingOf = (codePage: number) => CODE_PAGES[codePage] ?? (codePage >= 1250 && codePage <= 1258 ? `windows-${codePage}` : 'windows-1252')

/** Groups without text of the document, or with text that the document also has elsewhere. */
const SKIPPED = new Set(
  'fonttbl colortbl stylesheet info pict fldinst filetbl revtbl footer footerl footerr footerf ftnsep ftnsepc ftncn aftnsep aftnsepc aftncn nonshppict nonesttables shprslt sp xe tc txe rxe template'
    .split(' '),
)
/** Of the groups that the file marks as optional, only these are read. */
const KEPT = new Set(['shpinst', 'footnote', 'annotation'])

const TEXTS: Record<string, string> = {
  par: '\n',
  sect: '\n',
  page: '\n',
  line: '\n',
  tab: '\t',
  nestcell: ' ',
  emdash: '—',
  endash: '–',
  emspace: ' ',
  enspace: ' ',
  qmspace: ' ',
  bullet: '•',
  lquote: '‘',
  rquote: '’',
  ldblquote: '“',
  rdblquote: '”',
}
/** What Word keeps of a sign that was chosen from its table. The field mostly shows no text. */
const SYMBOL_FIELD = /^[^}]*?\bSYMBOL (\d+) [^}]*?\\\\f "([^"]+)"/
/** The number of the page, or with "num" how many there are. */
const PAGE_FIELD = /^(?:[{\s]|\\[a-z]+-?\d*)*(num)?pages?\b/i
/** A box to tick or a list to choose from. */
const FORM_FIELD = /^[^}]*?\bFORM(?:CHECKBOX|DROPDOWN)\b/
/** In Japanese texts, a word with its reading or a sign in a circle. */
const EQUATION_FIELD = /^(?:[{\s]|\\[a-z]+-?\d*)*eq\s/i
const SYMBOLS: Record<string, string> = { '~': '\u00A0', '_': '-' }

interface Group {
  isSkipped: boolean
  isHidden: boolean
  isFontTable: boolean
  isInTable: boolean
  isRaised: boolean
  isStruck: boolean
  /** The group's first word, which tells its kind, comes next. */
  isNew: boolean
  /** Marked with a star before that word. */
  isOptional: boolean
  font?: number
  /** The footnote or comment that the group belongs to: where its text begins, and who wrote the comment. */
  note?: { start: number, author?: string }
  /** Where the instruction of an equation field begins in the text. */
  equationStart?: number
  /** How many characters after a `\u` character replace it for older readers. */
  replacements: number
}

const TOKEN = /\\([a-z]+)(-?\d+)? ?|\\'([0-9a-f]{2})|\\([^a-z])|([{}])|[\r\n]+|[^\\{}\r\n]+/giy

/**
 * The text of a document in the Rich Text Format. Each row of a table is a line, with tabs between its cells.
 * The package for other office files reads this format, too, but shows hidden words, and loses comments, ticked boxes and signs.
 */
export function readRtf(bytes: Uint8Array): string {
  // Each byte becomes one character, whose lower half is the byte.
  const source = new TextDecoder('x-user-defined').decode(bytes)
  const tokens = new RegExp(TOKEN)
  const fonts = new Map<number, number>()
  /** Names of the fonts that may have signs at the places of letters. */
  const symbolFonts = new Map<number, string>()
  const outer: Group[] = []
  let group: Group = {
    isSkipped: false,
    isHidden: false,
    isFontTable: false,
    isInTable: false,
    isRaised: false,
    isStruck: false,
    isNew: false,
    isOptional: false,
    replacements: 1,
  }
  let codePage = 1252
  let defaultFont: number | undefined
  let lines: string[] = []
  /** The paragraph or row that is being read. */
  let text = ''
  /** Bytes to be decoded together: a character may have two, and the second may be written as a letter. */
  let encoded: number[] = []
  let toSkip = 0
  let cellStart = 0
  /** Where the paragraph's number begins and ends in the text. */
  let listNumber: { group: Group, start: number, end?: number } | undefined
  /** Who wrote the next comment. */
  let author = ''
  const sections = new RtfSections()
  /** The page header that is being read, with what was read of the text before. */
  let header: { kind: string, group: Group, lines: string[], text: string, cellStart: number } | undefined

  const fontNow = () => group.font ?? defaultFont ?? -1
  const symbolAt = (place: number) => signAt(symbolFonts.get(fontNow()) ?? '', place)
  function asShown(written: string): string {
    const shown = group.isRaised ? raise(written, text.slice(-3).replace(STRUCK, '')) : written
    return group.isStruck ? strike(shown) : shown
  }

  function flush(): void {
    if (encoded.length > 0) {
      const decoder = new TextDecoder(encodingOf(fonts.get(fontNow()) ?? codePage))
      const isOfSymbols = symbolFonts.has(fontNow()) && encoded.some(symbolAt)
      text += asShown(
        isOfSymbols ? encoded.map(place => symbolAt(place) ?? decoder.decode(Uint8Array.of(place))).join('') : decoder.decode(Uint8Array.from(encoded)),
      )
    }
    encoded = []
  }
  function write(written: string): void {
    flush()
    if (!group.isSkipped && !group.isHidden)
      text += asShown(written)
  }
  function take(byte: number): void {
    if (toSkip > 0)
      toSkip--
    else if (!group.isSkipped && !group.isHidden)
      encoded.push(byte)
  }

  /** Reads a text from elsewhere in the file. */
  function readAside(written = ''): string {
    return readRtf(Uint8Array.from(`{\\rtf1\\ansicpg${codePage} ${written}}`, byte => byte.charCodeAt(0) & 0xFF))
  }

  /** A box as it is ticked, or the chosen entry of a list. Some programs do not store the answer. With the result 25 the default counts. */
  function answerOf(form: string): string {
    const choices = Array.from(form.matchAll(/\\ffl ([^{}]*)/g), ([, choice]) => choice)
    const [, result = 0] = /\\ffres((?!25)\d+)/.exec(form) ?? /\\ffdefres(\d+)/.exec(form) ?? []
    return /\\fftype1/.test(form) ? (Number(result) ? '☒' : '☐') : readAside(choices[Number(result)])
  }

  /** Writes a sign in place of the whole field, or before the number of pages. */
  function writeField(field?: Group): void {
    const instruction = source.slice(tokens.lastIndex, tokens.lastIndex + 300)
    if (EQUATION_FIELD.test(instruction)) {
      Object.assign(group, { isSkipped: field?.isSkipped, equationStart: text.length })
      return
    }
    const [, place, font] = SYMBOL_FIELD.exec(instruction) ?? []
    const pageField = header && PAGE_FIELD.exec(instruction)
    const form = FORM_FIELD.test(instruction) && source.slice(tokens.lastIndex, tokens.lastIndex + 20_000).split('\\fldrslt')[0]
    const sign = form ? answerOf(form) : pageField ? (pageField[1] ? PAGE_COUNT : PAGE_NUMBER) : font && signAt(font, Number(place))
    if (!sign || !field || field.isSkipped || field.isHidden)
      return
    text += sign
    field.isSkipped = sign !== PAGE_COUNT
  }

  function beginHeader(kind: string): void {
    header = { kind, group, lines, text, cellStart }
    lines = []
    text = ''
  }
  function endHeader({ kind, ...before }: NonNullable<typeof header>): void {
    sections.headers.set(kind, lines.join('') + text)
    ;({ lines, text, cellStart } = before)
    header = undefined
  }

  function endNote({ start, author }: NonNullable<Group['note']>): void {
    const note = text.slice(start)
    text = text.slice(0, start) + (author === undefined ? noteInText(note) : commentInText(note, author))
  }

  /** Writes what the field shows, in place of the instruction and of any result. */
  function endEquation(start: number, field?: Group): void {
    const instruction = text.slice(start)
    const shown = showEquation(instruction.replaceAll(STRUCK, ''))
    text = text.slice(0, start) + (instruction.includes(STRUCK) ? strike(shown) : shown)
    if (field && shown)
      field.isSkipped = true
  }

  function readFontKind(characterSet: number): void {
    if (characterSet === 2)
      symbolFonts.set(group.font!, '')
    else if (CHARACTER_SETS[characterSet])
      fonts.set(group.font!, CHARACTER_SETS[characterSet])
  }

  /** What a word changes for the text after it. */
  const effects: Record<string, (value?: number) => unknown> = {
    f: value => group.font = value,
    deff: value => defaultFont = value,
    fcharset: value => group.isFontTable && readFontKind(value!),
    ansicpg: value => codePage = value!,
    mac: () => codePage = 10000,
    plain: () => Object.assign(group, { font: undefined, isHidden: false, isRaised: false, isStruck: false }),
    super: value => group.isRaised = value !== 0,
    sub: () => group.isRaised = false,
    nosupersub: () => group.isRaised = false,
    strike: value => group.isStruck = value !== 0,
    striked: value => group.isStruck = value !== 0,
    v: value => group.isHidden = value !== 0,
    deleted: value => group.isHidden = value !== 0,
    uc: value => group.replacements = value ?? 1,
    fldinst: () => writeField(outer.at(-1)),
    listtext: () => listNumber = { group, start: text.length },
    atnauthor: () => author = readAside(/^[^{}]*/.exec(source.slice(tokens.lastIndex, tokens.lastIndex + 300))![0]),
    footnote: () => group.note = { start: text.length },
    annotation: () => [group.note, author] = [{ start: text.length, author }, ''],
    pard: () => group.isInTable = false,
    intbl: () => group.isInTable = true,
  }

  function obey(word: string, value: number | undefined): void {
    effects[word]?.(value)
    if (TEXTS[word])
      write(TEXTS[word])
    if (group.isSkipped)
      return
    sections.obey(word, value)
    if (group.isNew && !header && /^header[flr]?$/.test(word))
      beginHeader(word)
    // Of a deleted paragraph the number would be left.
    if (word === 'par' && group.isHidden && text.length === listNumber?.end)
      text = text.slice(0, listNumber.start)
    if (word === 'cell')
      text = `${text.slice(0, cellStart)}${onOneLine(text.slice(cellStart))}\t`
    if (word === 'row')
      text = `${text.trimEnd()}\n`
    if (word === 'par' || word === 'cell' || word === 'row')
      listNumber = undefined
    if (word === 'row' || (word === 'par' && !group.isInTable && !group.note)) {
      lines.push(text)
      text = ''
    }
    if (word === 'cell' || text === '')
      cellStart = text.length
  }

  for (let token = tokens.exec(source); token; token = tokens.exec(source)) {
    const [whole, word, number, code, symbol, brace] = token
    if (brace) {
      flush()
      toSkip = 0
      group.isNew = false
      if (brace === '{')
        outer.push(group)
      else if (header?.group === group)
        endHeader(header)
      else if (group.note && group.note !== outer.at(-1)?.note)
        endNote(group.note)
      else if (group.equationStart !== undefined && outer.at(-1)?.equationStart === undefined)
        endEquation(group.equationStart, outer.at(-1))
      if (brace === '}' && listNumber?.group === group)
        listNumber.end = text.length
      group = brace === '{' ? { ...group, isNew: true, isOptional: false } : outer.pop() ?? group
      continue
    }
    if (word) {
      const value = number === undefined ? undefined : Number(number)
      if (word === 'bin') {
        tokens.lastIndex += Math.max(0, value ?? 0)
        continue
      }
      if (group.isNew) {
        Object.assign(group, {
          isSkipped: group.isSkipped || SKIPPED.has(word) || (group.isOptional && !KEPT.has(word)),
          isFontTable: group.isFontTable || word === 'fonttbl',
        })
      }
      if (word === 'u') {
        const unit = value! & 0xFFFF
        // Symbol fonts number their signs from F000 on.
        write(unit >> 8 === 0xF0 ? symbolAt(unit) ?? String.fromCharCode(unit & 0xFF) : String.fromCharCode(unit))
        toSkip = group.replacements
      }
      else {
        flush()
        obey(word, value)
      }
    }
    else if (code) {
      take(Number.parseInt(code, 16))
    }
    else if (symbol === '*') {
      group.isOptional = true
      continue
    }
    else if (symbol && '\\{}'.includes(symbol)) {
      take(symbol.charCodeAt(0))
    }
    else if (symbol === '\n' || symbol === '\r') {
      flush()
      obey('par', undefined)
    }
    else if (symbol) {
      write(SYMBOLS[symbol] ?? '')
    }
    else if (group.isFontTable && !group.isOptional && symbolFonts.has(group.font!)) {
      symbolFonts.set(group.font!, symbolFonts.get(group.font!)! + /^[^;\r\n]*/.exec(whole)![0])
    }
    else if (!group.isSkipped && !/^[\r\n]/.test(whole)) {
      for (let index = 0; index < whole.length; index++)
        take(whole.charCodeAt(index) & 0xFF)
    }
    group.isNew = false
  }
  flush()
  if (header)
    endHeader(header)
  sections.end()
  return addHeaders(nameStruck(lines.join('') + text), sections.shown)
}
