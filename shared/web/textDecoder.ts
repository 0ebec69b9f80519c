type Decoder = Pick<TextDecoder, 'decode'>

/** The upper half of what DOS wrote. */
const DOS_LETTERS = 'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\xA0'

function decodeDos(bytes: Uint8Array): string {
  return new TextDecoder('utf-16le').decode(Uint16Array.from(bytes, byte => byte < 0x80 ? byte : DOS_LETTERS.charCodeAt(byte - 0x80)))
}

/** Four bytes for each letter. */
function createUtf32Decoder(isLittleEndian: boolean): Decoder {
  /** Of a letter that was cut between two pieces. */
  let rest = new Uint8Array()
  return {
    decode(piece: Uint8Array = new Uint8Array()) {
      const bytes = new Uint8Array(rest.length + piece.length)
      bytes.set(rest)
      bytes.set(piece, rest.length)
      const view = new DataView(bytes.buffer)
      let text = ''
      let place = 0
      for (; place + 4 <= bytes.length; place += 4) {
        const code = view.getUint32(place, isLittleEndian)
        text += code > 0x10FFFF ? '\uFFFD' : String.fromCodePoint(code)
      }
      rest = bytes.slice(place)
      return text.replace(/^\uFEFF/, '')
    },
  }
}

/** Also for encodings that browsers do not know. */
export function createTextDecoder(encoding: string): Decoder {
  if (encoding === 'ibm437')
    return { decode: (bytes: Uint8Array = new Uint8Array()) => decodeDos(bytes) }
  return encoding.startsWith('utf-32') ? createUtf32Decoder(encoding === 'utf-32le') : new TextDecoder(encoding)
}
