import { posix, resolve, sep } from 'node:path'

const WINDOWS_PATH_ENCODING_PREFIX = '~vorn-path~'
const RESERVED_DEVICE_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\..*)?$/i
// eslint-disable-next-line no-control-regex
const FORBIDDEN_CHARACTER = /[<>:"|?*\u0000-\u001F]/g

/** The logical path in its normal form, with "/" between its parts. Refuses whatever could leave the storage. */
export function ensureRelativeStoragePath(path: unknown): string {
  const text = String(path ?? '').replaceAll('\\', '/')
  if (!text || text.startsWith('/') || text.includes('\0') || /^[a-z]:\//i.test(text))
    throw new Error('Invalid storage path')
  const normalized = posix.normalize(text).replace(/\/$/, '')
  if (normalized === '..' || normalized.startsWith('../'))
    throw new Error('Invalid storage path')
  return normalized
}

/** The folder name of a workspace. */
export function normalizeWorkspaceSlug(slug: unknown): string {
  const trimmed = String(slug ?? '').trim()
  if (!/^[\w-]+$/.test(trimmed))
    throw new Error('Invalid workspace slug')
  return trimmed
}

/** The slug, when the path is a workspace's folder or lies in one. */
export function slugOfPath(logicalPath: string): string | undefined {
  const [first, slug] = logicalPath.split('/')
  return first === 'workspaces' && slug ? normalizeWorkspaceSlug(slug) : undefined
}

export function resolveInside(folder: string, segments: string[]): string {
  const root = resolve(folder)
  const target = resolve(root, ...segments)
  if (target !== root && !target.startsWith(root + sep))
    throw new Error('Invalid storage path')
  return target
}

const percentEncode = (character: string) => `%${character.charCodeAt(0).toString(16).toUpperCase().padStart(2, '0')}`

/** A name that Windows can store; most names stay as they are. */
export function encodeWindowsPathSegment(name: string): string {
  const needsEncoding = name.startsWith(WINDOWS_PATH_ENCODING_PREFIX)
    || RESERVED_DEVICE_NAME.test(name)
    || name.search(FORBIDDEN_CHARACTER) >= 0
    || /[. ]$/.test(name)
  if (!needsEncoding)
    return name
  const encoded = name
    .replaceAll('%', '%25')
    .replace(FORBIDDEN_CHARACTER, percentEncode)
    .replace(/[. ]+$/, ending => [...ending].map(percentEncode).join(''))
  return WINDOWS_PATH_ENCODING_PREFIX + encoded
}

export function decodeWindowsPathSegment(name: string): string {
  if (!name.startsWith(WINDOWS_PATH_ENCODING_PREFIX))
    return name
  try {
    return decodeURIComponent(name.slice(WINDOWS_PATH_ENCODING_PREFIX.length))
  }
  catch {
    return name
  }
}
