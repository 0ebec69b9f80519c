import type { RtfGroup } from './rtfGroup.ts'
import { PAGE_COUNT } from '../pageHeaders.ts'
import { isEquation, showField } from './rtfFields.ts'
import { RtfFonts } from './rtfFonts.ts'
import { beginGroup, changeGroup, OUTERMOST_GROUP, setKind } from './rtfGroup.ts'
import { RtfParts } from './rtfParts.ts'

/**
 * The text of a document in the Rich Text Format. Each row of a table is a line, with tabs between its cells.
 * The package for other office files reads this format, too, but shows hidden words, and loses comments, ticked boxes and signs.
 */
export function readRtf(bytes: Uint8Array): string {
  // Each byte becomes one character, whose lower half is the byte.
  return new RtfReader(new TextDecoder('x-user-defined').decode(bytes)).read()
}

/** A word with its number, a byte, a symbol, a brace, or text. Line ends of the file mean nothing. */
const TOKEN = /\\([a-z]+)(-?\d+)? ?|\\'([0-9a-f]{2})|\\([^a-z])|([{}])|([^\\{}\r\n]+)|[\r\n]+/giy

/** The texts that control words stand for. */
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
const SYMBOLS: Record<string, string> = { '~': '\u00A0', '_': '-' }

/** Goes through the file once, token by token. */
class RtfReader {
  private readonly source: string
  private readonly tokens = new RegExp(TOKEN)
  private readonly fonts = new RtfFonts()
  private readonly parts = new RtfParts()
  private group: RtfGroup = { ...OUTERMOST_GROUP }
  /** The groups around this one. */
  private readonly outer: RtfGroup[] = []
  /** Bytes to be decoded together: a character may have two, and the second may be written as a letter. */
  private bytes: number[] = []
  /** How many of the next bytes only replace a `\u` character for older readers. */
  private toSkip = 0

  constructor(source: string) {
    this.source = source
  }

  read(): string {
    for (let token = this.tokens.exec(this.source); token; token = this.tokens.exec(this.source)) {
      const [, word, number, byte, symbol, brace, text] = token
      const { group } = this
      // Behind a star or binary data, the word that tells the group's kind may still come.
      if (symbol === '*') {
        group.isOptional = true
        continue
      }
      if (word === 'bin') {
        this.tokens.lastIndex += Math.max(0, Number(number ?? 0))
        continue
      }
      if (word)
        this.readWord(word, number === undefined ? undefined : Number(number))
      else if (byte)
        this.readByte(Number.parseInt(byte, 16))
      else if (symbol)
        this.readSymbol(symbol)
      else if (brace)
        this.readBrace(brace)
      else if (text)
        this.readText(text)
      group.isNew = false
    }
    this.writeBytes()
    return this.parts.finish()
  }

  private readWord(word: string, value?: number): void {
    if (this.group.isNew)
      setKind(this.group, word)
    if (word === 'u')
      this.readCharacter(value ?? 0)
    else
      this.obey(word, value)
  }

  private readCharacter(number: number): void {
    this.write(this.fonts.characterOf(number & 0xFFFF, this.group))
    this.toSkip = this.group.replacements
  }

  private readByte(byte: number): void {
    if (this.toSkip > 0)
      this.toSkip--
    else if (!this.group.isSkipped && !this.group.isHidden)
      this.bytes.push(byte)
  }

  private readSymbol(symbol: string): void {
    if ('\\{}'.includes(symbol))
      this.readByte(symbol.charCodeAt(0))
    else if (symbol === '\n' || symbol === '\r')
      this.obey('par')
    else
      this.write(SYMBOLS[symbol] ?? '')
  }

  private readBrace(brace: string): void {
    this.writeBytes()
    this.toSkip = 0
    if (brace === '{') {
      this.outer.push(this.group)
      this.group = beginGroup(this.group)
      return
    }
    const outer = this.outer.pop()
    this.parts.end(this.group, outer)
    // A broken file may close more groups than it opens.
    this.group = outer ?? this.group
  }

  private readText(text: string): void {
    if (this.fonts.needsName(this.group)) {
      this.fonts.addToName(text, this.group)
    }
    else if (!this.group.isSkipped) {
      for (let index = 0; index < text.length; index++)
        this.readByte(text.charCodeAt(index) & 0xFF)
    }
  }

  private write(text: string): void {
    this.writeBytes()
    if (!this.group.isSkipped && !this.group.isHidden)
      this.parts.lines.write(text, this.group)
  }

  /** Must come before all that changes how bytes are decoded, how their text looks, or where it belongs. */
  private writeBytes(): void {
    if (this.bytes.length === 0)
      return
    this.parts.lines.write(this.fonts.decode(this.bytes, this.group), this.group)
    this.bytes = []
  }

  /** A word changes the text after it, stands for a text, or begins or ends a part of the document. */
  private obey(word: string, value?: number): void {
    const { group, fonts, parts } = this
    this.writeBytes()
    changeGroup(group, word, value)
    fonts.obey(word, value, group)
    parts.begin(word, group)
    if (word === 'fldinst')
      this.beginField(this.outer.at(-1))
    else if (word === 'atnauthor')
      parts.author = this.readAside(/^[^{}]*/.exec(this.ahead(300))![0])
    else if (Object.hasOwn(TEXTS, word))
      this.write(TEXTS[word]!)
    if (!group.isSkipped)
      parts.obey(word, value, group)
  }

  /** This group is the field's instruction. The group around it, `field`, also holds the result. */
  private beginField(field?: RtfGroup): void {
    const { group, parts } = this
    // Enough for a list with all its entries.
    const written = this.ahead(20_000)
    if (isEquation(written)) {
      group.isSkipped = field?.isSkipped ?? false
      group.equationStart = parts.lines.end
      return
    }
    if (!field || field.isSkipped || field.isHidden)
      return
    const shown = showField(written, parts.isInHeader, text => this.readAside(text))
    if (shown) {
      parts.lines.add(shown)
      // The number of pages stands only in the result, which is then read, too.
      field.isSkipped = shown !== PAGE_COUNT
    }
  }

  /** What comes next in the file, without reading on. */
  private ahead(length: number): string {
    return this.source.slice(this.tokens.lastIndex, this.tokens.lastIndex + length)
  }

  /** Reads a piece of the file like a document of its own. */
  private readAside(written: string): string {
    return new RtfReader(`{\\rtf1\\ansicpg${this.fonts.codePage} ${written}}`).read()
  }
}
