/** The folder's own name, on any system. */
export const lastPartOf = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path

const LONGEST = 34

/** A path in one short line: its end tells most. */
export function pathEnd(path: string): string {
  if (path.length <= LONGEST)
    return path
  const end = path.slice(-LONGEST)
  return `…${end.slice(Math.max(end.search(/[\\/]/), 0))}`
}
