import type { RtfGroup } from './rtfGroup.ts'
import { signAt } from '../markup/symbolFonts.ts'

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

/** Tells what the bytes of a text stand for: its font may have an encoding of its own, or signs in place of letters. */
export class RtfFonts {
  /** The encoding of the document. */
  codePage = 1252
  private defaultFont?: number
  private readonly codePages = new Map<number | undefined, number>()
  /** Names of the fonts that may have signs at the places of letters. */
  private readonly symbolFonts = new Map<number | undefined, string>()

  obey(word: string, value: number | undefined, group: RtfGroup): void {
    if (word === 'ansicpg')
      this.codePage = value ?? 1252
    else if (word === 'mac')
      this.codePage = 10000
    else if (word === 'deff')
      this.defaultFont = value
    else if (word === 'fcharset' && group.isFontTable && value !== undefined)
      this.setCharacterSet(value, group)
  }

  private setCharacterSet(characterSet: number, { font }: RtfGroup): void {
    if (characterSet === 2)
      this.symbolFonts.set(font, '')
    else if (CHARACTER_SETS[characterSet])
      this.codePages.set(font, CHARACTER_SETS[characterSet])
  }

  /** Whether the next text is the name of a font that may have signs. */
  needsName({ isFontTable, isOptional, font }: RtfGroup): boolean {
    return isFontTable && !isOptional && this.symbolFonts.has(font)
  }

  /** A name may come in pieces, and ends with a semicolon. */
  addToName(text: string, { font }: RtfGroup): void {
    this.symbolFonts.set(font, (this.symbolFonts.get(font) ?? '') + text.split(';')[0]!)
  }

  decode(bytes: number[], group: RtfGroup): string {
    const decoder = new TextDecoder(encodingOf(this.codePages.get(this.fontOf(group)) ?? this.codePage))
    return bytes.some(byte => this.signAt(byte, group))
      ? bytes.map(byte => this.signAt(byte, group) ?? decoder.decode(Uint8Array.of(byte))).join('')
      : decoder.decode(Uint8Array.from(bytes))
  }

  /** The character with this number in UTF-16. Symbol fonts number their signs from F000 on. */
  characterOf(unit: number, group: RtfGroup): string {
    return unit >> 8 === 0xF0 ? this.signAt(unit, group) ?? String.fromCharCode(unit & 0xFF) : String.fromCharCode(unit)
  }

  private signAt(place: number, group: RtfGroup): string | undefined {
    const name = this.symbolFonts.get(this.fontOf(group))
    return name ? signAt(name, place) : undefined
  }

  private fontOf({ font }: RtfGroup): number {
    return font ?? this.defaultFont ?? -1
  }
}
