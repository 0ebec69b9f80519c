/** A picture or font within a page, a notebook or a note. Short ones may be what the text is about. */
const FILE_DATA = /(;base64,|"image\/[\w.+-]+":\s*")[\w+/=\\]{1000,}/g
const REST_OF_IT = /^[\w+/=\\]+/

/** Leaves out the files that lie in a text as letters: models would get a book of nothing. The text may come in pieces. */
export function createFileDataFilter(): (piece: string) => string {
  let isWithin = false
  return (piece) => {
    const text = isWithin ? piece.replace(REST_OF_IT, '') : piece
    const left = text.replace(FILE_DATA, '$1…')
    isWithin = text === '' ? isWithin : left !== text && left.endsWith('…')
    return left
  }
}
