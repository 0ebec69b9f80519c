import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import { HEAD_LENGTH, kindOf } from '../reading/fileKind.ts'

const READ_AS_TEXT = /\.(?:pdf|docx?|docm|xlsx?|xlsm|xlsb|pptx?|pptm|od[tsp]|rtf|epub|zip)$/i

/** Of documents, pages and videos the library keeps the text: a file that says otherwise could not be opened. */
export async function downloadNameOf({ name, type, fileId }: Pick<AttachmentRow, 'name' | 'type' | 'fileId'>, file: Blob): Promise<string> {
  // eslint-disable-next-line no-control-regex
  const plain = (name || fileId).replace(/[/\\\x00-\x1F]/g, '-')
  const isText = kindOf(new Uint8Array(await file.slice(0, HEAD_LENGTH).arrayBuffer())) === 'text'
  return isText && (type === 'webpage' || type === 'youTubeLink' || READ_AS_TEXT.test(plain)) ? `${plain}.txt` : plain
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
