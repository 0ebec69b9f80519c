/** A path with the user's folder written as "~". */
export function formatDataPath(path: string): string {
  return path.includes('/Users/') ? path.replace(/\/Users\/[^/]*/, '~') : path.replace(/\\Users\\[^\\]*/, '~')
}
