/** More than a conversation says of itself before its files begin. */
const HEAD = 1 << 20
const OPENING = '"attachmentFiles":['
/** More than an entry has before its content, which no name can end early. */
const ENTRY_HEAD = 1 << 12
const ENTRY = /^,?(\{"fileId":"(?:[^"\\]|\\.)*","base64Data":")/
/** A multiple of four: four letters of base64 stand for three bytes. */
const PIECE = 1 << 24
const QUOTE = 0x22

/** One byte stays one letter, so that places in the text are places in the file. */
const readLetters = async (file: Blob, from: number, length: number) => new TextDecoder('latin1').decode(await file.slice(from, from + length).arrayBuffer())

async function readBase64(file: Blob, from: number): Promise<{ content: Blob, end: number }> {
  const parts: Uint8Array<ArrayBuffer>[] = []
  for (let start = from; start < file.size; start += PIECE) {
    const piece = new Uint8Array(await file.slice(start, start + PIECE).arrayBuffer())
    const quote = piece.indexOf(QUOTE)
    parts.push(Uint8Array.fromBase64(new TextDecoder().decode(quote < 0 ? piece : piece.subarray(0, quote))))
    if (quote >= 0)
      return { content: new Blob(parts), end: start + quote }
  }
  throw new Error('The file ends within an attachment')
}

/** Takes the attachments out of a conversation's JSON, one by one: they may be longer than the longest text that the browser takes. */
export async function separateAttachmentFiles(file: Blob): Promise<{ json: Blob, files: Map<string, Blob> }> {
  const files = new Map<string, Blob>()
  const opening = (await readLetters(file, 0, HEAD)).indexOf(OPENING)
  if (opening < 0)
    return { json: file, files }
  const begin = opening + OPENING.length
  let place = begin
  for (let entry = ENTRY.exec(await readLetters(file, place, ENTRY_HEAD)); entry; entry = ENTRY.exec(await readLetters(file, place, ENTRY_HEAD))) {
    const contentStart = place + entry[0].length
    const { fileId } = JSON.parse(`${await file.slice(contentStart - entry[1]!.length, contentStart).text()}"}`) as { fileId: string }
    const { content, end } = await readBase64(file, contentStart)
    files.set(fileId, content)
    place = end + '"}'.length
  }
  return { json: new Blob([file.slice(0, begin), file.slice(place)]), files }
}
