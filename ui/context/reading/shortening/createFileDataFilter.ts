/** Where a file begins that lies in a page, a notebook or a note; in the group, one in an electronic invoice, which may have line ends. Short ones may be what the text is about. */
const BEGIN = /(?:;base64,|"image\/[\w.+-]+":\s*")(?=[\w+/=\\]{1000})|((?:\bmimeCode=[^<>]{0,500}>|<Attachment>)(?=[\w+/=\s]{1000}))/

/** Leaves out the files that lie in a text as letters: models would get a book of nothing. The text may come in pieces. */
export function createFileDataFilter(): (piece: string) => string {
  /** Finds the first sign behind the file in which the last piece ended. */
  let end: RegExp | undefined
  return (piece) => {
    let kept = ''
    for (let left = piece; ;) {
      const length = end ? left.search(end) : 0
      if (length < 0)
        return kept
      left = left.slice(length)
      const begin = BEGIN.exec(left)
      if (!begin) {
        end = undefined
        return kept + left
      }
      end = begin[1] ? /[^\w+/=\s]/ : /[^\w+/=\\]/
      const place = begin.index + begin[0].length
      kept += `${left.slice(0, place)}…`
      left = left.slice(place)
    }
  }
}
