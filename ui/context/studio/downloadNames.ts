import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import { extensionOf, HEAD_LENGTH, kindOf, sniffMimeType } from '../reading/fileKind.ts'

const READ_AS_TEXT = /\.(?:pdf|docx?|docm|xlsx?|xlsm|xlsb|pptx?|pptm|od[tsp]|rtf|epub|zip)$/i

/** The library keeps documents, pages and videos as texts, which could not be opened under their former ending. Pictures that models have made have a title without an ending. */
export async function downloadNameOf({ name, type, fileId }: Pick<AttachmentRow, 'name' | 'type' | 'fileId'>, file: Blob): Promise<string> {
  // eslint-disable-next-line no-control-regex
  const plain = (name || fileId).replace(/[/\\\x00-\x1F]/g, '-')
  const head = new Uint8Array(await file.slice(0, HEAD_LENGTH).arrayBuffer())
  if (kindOf(head) === 'text')
    return type === 'webpage' || type === 'youTubeLink' || READ_AS_TEXT.test(plain) ? `${plain}.txt` : plain
  const mediaType = sniffMimeType(head)
  return mediaType && !/\.[^.\s]+$/.test(plain) ? `${plain}.${extensionOf(mediaType)}` : plain
}

/** "report (2).pdf" where another "report.pdf" was before. Systems that ignore case can unpack it too. */
export function uniqueName(name: string, taken: Set<string>): string {
  const ending = /\.[^.]+$/.exec(name)?.[0] ?? ''
  const stem = name.slice(0, name.length - ending.length)
  let unique = name
  for (let count = 2; taken.has(unique.toLowerCase()); count++)
    unique = `${stem} (${count})${ending}`
  taken.add(unique.toLowerCase())
  return unique
}
