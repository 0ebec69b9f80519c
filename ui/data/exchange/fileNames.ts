/** A name that stays inside the folder it is put into. */
export function isPlainFileName(name: unknown): name is string {
  return typeof name === 'string' && name.trim() !== '' && !/[/\\\0]/.test(name) && name !== '.' && name !== '..'
}

/** Systems allow 255 bytes for a name. Those that are left take an ending and a number. */
const MAX_NAME_BYTES = 200

export function shortenFileName(name: string): string {
  const { read } = new TextEncoder().encodeInto(name, new Uint8Array(MAX_NAME_BYTES))
  return name.slice(0, read).trim()
}

/** A title as the name of a file or folder. */
export function titleAsFileName(title: string): string {
  // eslint-disable-next-line no-control-regex
  const plain = title.toWellFormed().replace(/[/\\:*?"<>|\x00-\x1F]/g, '-').replace(/^[.\s]+/, '')
  const name = shortenFileName(plain)
  return !name || name === 'metadata' ? `Conversation ${name}`.trim() : name
}
