/** What Windows shows for the small letters of DOS stands between no others: "H„user", "perch‚". */
const DOS_LETTERS = /[a-z](?:[\x81-\x84\x86-\x8D\x93\x94\x9B\xA1-\xA4](?=[a-z\xE1])|\x82(?![a-z]))|\s\x8A(?=\s)/g
/** Umlauts, apostrophes, quotes and dashes of Windows, and letters of two bytes. */
const LETTERS_OF_OTHERS = /[a-z][\x92\xC0-\xE0\xE2-\xFF](?=[a-z])|\s[\x93\x96\x97]|[\x80-\xFF]{2}/g

export function isDos(sample: Uint8Array): boolean {
  const text = Array.from(sample, byte => String.fromCharCode(byte)).join('')
  const count = (letters: RegExp) => text.match(letters)?.length ?? 0
  return count(DOS_LETTERS) > count(LETTERS_OF_OTHERS)
}
