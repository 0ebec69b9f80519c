import { generateId } from '#ui/core/generateId.ts'

/** Systems allow 255 bytes for a name; converted texts lie beside their file under a longer one. */
const MAX_NAME_BYTES = 150

const byteLength = (text: string) => new TextEncoder().encode(text).length

/** A new name in the workspace's folder that still tells whose file it is. */
export function newFileId(name: string): string {
  // eslint-disable-next-line no-control-regex
  const plain = name.toWellFormed().replace(/[/\\:*?"<>|\x00-\x1F]/g, '-').replace(/[. ]+$/, '')
  const ending = /\.[^.]{1,20}$/.exec(plain)?.[0] ?? ''
  let stem = plain.slice(0, plain.length - ending.length)
  while (byteLength(stem + ending) > MAX_NAME_BYTES)
    stem = [...stem].slice(0, -1).join('')
  return `${generateId()}-${stem}${ending}`
}
