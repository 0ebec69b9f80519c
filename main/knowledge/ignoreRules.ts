import ignore from 'ignore'

/** Tells whether a path, relative and with slashes, is left out. */
export type IgnoreTest = (path: string, isFolder: boolean) => boolean

/** From rules in the syntax of .gitignore; without any, nothing is left out. */
export function createIgnore(rules = ''): IgnoreTest {
  const matcher = ignore().add(rules)
  return (path, isFolder) => matcher.ignores(isFolder ? `${path}/` : path)
}

/** The file with a folder's own rules: those made for the program, else those of its version control. */
export const findIgnoreFile = (names: string[]): string | undefined => ['.vornignore', '.gitignore'].find(name => names.includes(name))
