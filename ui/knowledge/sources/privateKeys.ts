/** Keys are found by their text: their files have any name, and some hold other texts, too. */
const PRIVATE_KEYS = /-----BEGIN ([A-Z ]{0,20}PRIVATE KEY(?: BLOCK)?)-----(?:(?!-----)[\s\S]){0,99999}-----END \1-----/g

export const withoutPrivateKeys = (text: string): string => text.replace(PRIVATE_KEYS, '')

const LONGEST_KEY = 100_000

/** Where a key begins that may end in the next piece of a text, or -1. */
function findOpenKey(text: string): number {
  const begin = text.lastIndexOf('-----BEGIN ')
  const isOpen = begin >= 0 && text.length - begin < LONGEST_KEY && !/-----END [A-Z ]+-----/.test(text.slice(begin))
  // The key's first line itself may be cut. Dashes after a capital letter end the last line of a key instead.
  return isOpen ? begin : text.search(/(?<![-A-Z])-{1,5}[BEGIN]{0,5}$/)
}

/** Cuts the pieces of a text anew, so that no key lies in two of them. */
export async function* withWholeKeys(pieces: AsyncIterable<string>): AsyncGenerator<string> {
  let rest = ''
  for await (const piece of pieces) {
    const text = rest + piece
    const openKey = findOpenKey(text)
    const end = openKey < 0 ? text.length : openKey
    rest = text.slice(end)
    yield text.slice(0, end)
  }
  if (rest)
    yield rest
}
