import { splitStoragePath } from '../files/storagePathKind.ts'

/** Texts of converted attachments lie beside their files, one for each scope that reads with limits of its own. */
const SUFFIX = '.text-cache'

/** Scopes that differ only in case or outer blanks are one. */
const normalizeCacheScope = (scope = ''): string => scope.trim().toLowerCase()

export function textCachePath(filePath: string, scope?: string): string {
  const name = normalizeCacheScope(scope).replace(/[^a-z0-9-]/g, character => `_${character.codePointAt(0)!.toString(16)}`)
  return `${filePath}${SUFFIX}${name && `-${name}`}`
}

/** The name of the file beside which a text lies; nothing for a name that is not one of a text. */
export function fileOfTextCache(name: string): string | undefined {
  const end = name.lastIndexOf(SUFFIX)
  return end > 0 && /^(?:-|$)/.test(name.slice(end + SUFFIX.length)) ? name.slice(0, end) : undefined
}

const goingPaths = new Map<string, number>()
const keyOf = (path: string) => splitStoragePath(path).join('/')

/** Marks files whose deletion has begun, so that nobody writes a text beside them any more. Answers how to lift the marks. */
export function markAsGoing(paths: string[]): () => void {
  const keys = paths.map(keyOf)
  keys.forEach(key => goingPaths.set(key, (goingPaths.get(key) ?? 0) + 1))
  return () => keys.forEach((key) => {
    const rest = goingPaths.get(key)! - 1
    rest > 0 ? goingPaths.set(key, rest) : goingPaths.delete(key)
  })
}

export const isGoing = (path: string): boolean => goingPaths.has(keyOf(path))
