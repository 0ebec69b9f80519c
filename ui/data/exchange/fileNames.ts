/** A name that stays inside the folder it is put into. */
export const isPlainFileName = (name: unknown): name is string => typeof name === 'string' && name.trim() !== '' && !/[/\\\0]/.test(name) && name !== '.' && name !== '..'

/** A title as the name of a file or folder. */
export function titleAsFileName(title: string): string {
  // eslint-disable-next-line no-control-regex
  const name = title.replace(/[/\\:*?"<>|\x00-\x1F]/g, '-').replace(/^\.+/, '').trim().slice(0, 120)
  return !name || name === 'metadata' ? `Conversation ${name}`.trim() : name
}
