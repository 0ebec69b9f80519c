const ABSOLUTE = /^(?:[a-z]:)?[\\/]/i

/** The path without "." and "..", with slashes. Nothing when it leads above the root, or to another machine. */
function normalize(path: string): string | undefined {
  const text = path.trim().replaceAll('\\', '/')
  const [, drive = '', rest] = /^([a-z]:)?(\/.*)$/i.exec(text) ?? []
  if (rest === undefined || text.startsWith('//') || text.includes('\0'))
    return undefined
  const parts: string[] = []
  for (const part of rest.split('/').filter(part => part && part !== '.')) {
    if (part !== '..')
      parts.push(part)
    else if (parts.pop() === undefined)
      return undefined
  }
  return `${drive}/${parts.join('/')}`
}

/** The absolute path of a file that an agent names from its folder. */
export function absolutePath(path: string, folder: string | null | undefined): string | undefined {
  if (ABSOLUTE.test(path))
    return normalize(path)
  return folder && path && !path.startsWith('~') ? normalize(`${folder}/${path}`) : undefined
}

/** The path of a file below its folder; other paths stay whole. */
export function pathInFolder(path: string, folder: string | null | undefined): string {
  const [file, root] = [normalize(path), folder ? normalize(folder) : undefined]
  return file && root && file.startsWith(`${root}/`) ? file.slice(root.length + 1) : path
}
