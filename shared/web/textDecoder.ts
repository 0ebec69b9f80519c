type Decoder = Pick<TextDecoder, 'decode'>

/** The upper half of what DOS wrote in America, and in Western Europe. */
const DOS_LETTERS: Record<string, string> = {
  ibm437: 'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\xA0',
  ibm850: 'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00AD±‗¾¶§÷¸°¨·¹³²■\u00A0',
}

function decodeDos(bytes: Uint8Array, letters: string): string {
  return new TextDecoder('utf-16le').decode(Uint16Array.from(bytes, byte => byte < 0x80 ? byte : letters.charCodeAt(byte - 0x80)))
}

/** Four bytes for each letter. */
function createUtf32Decoder(isLittleEndian: boolean): Decoder {
  /** The first bytes of a letter that was cut between two pieces. */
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
  const letters = DOS_LETTERS[encoding]
  if (letters)
    return { decode: (bytes: Uint8Array = new Uint8Array()) => decodeDos(bytes, letters) }
  return encoding.startsWith('utf-32') ? createUtf32Decoder(encoding === 'utf-32le') : new TextDecoder(encoding)
}
