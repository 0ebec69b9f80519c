import ignore from 'ignore'
import { isTooDeep, withoutSlowRules } from '../shell/system/withoutSlowRules.ts'

/** Tells whether a path, relative and with slashes, is left out. */
export type IgnoreTest = (path: string, isFolder: boolean) => boolean

/** Office programs put these beside a document that is open. */
const LOCK_FILES = ['~$*', '.~lock.*#']

/** What systems keep at the top of a disk: most of it is closed to users, and one closed folder ends a listing. The rest is rubbish. */
const DISK_FOLDERS = ['lost+found', '.Trash-*', '.Trashes', '.Spotlight-V100', '.fseventsd', '.DocumentRevisions-V100', '.TemporaryItems', '$RECYCLE.BIN', 'System Volume Information'].map(name => `/${name}/`)

/** From rules in the syntax of .gitignore; without any, only what is never a source is left out. */
export function createIgnore(rules = ''): IgnoreTest {
  const matcher = ignore().add(withoutSlowRules(rules)).add(LOCK_FILES).add(DISK_FOLDERS)
  return (path, isFolder) => isTooDeep(path) || matcher.ignores(isFolder ? `${path}/` : path)
}

/** The file with a folder's own rules: those made for the program, else those of its version control. */
export const findIgnoreFile = (names: string[]): string | undefined => ['.vornignore', '.gitignore'].find(name => names.includes(name))
