import { relative } from 'node:path'
import ignore from 'ignore'
import { isTooDeep, withoutSlowRules } from '#main/shell/system/withoutSlowRules.ts'
import { DATABASE_FILE_NAME, WORKSPACE_MARKER_FILE_NAME } from '#shared/channels/workspaceStorage.ts'

/** Tells whether a path, relative and with slashes, is left out. */
export type IgnoreTest = (path: string, isFolder: boolean) => boolean

/** Office programs put these beside a document that is open. */
const LOCK_FILES = ['~$*', '.~lock.*#']

/** What systems keep at the top of a disk: most of it is closed to users, the rest is rubbish. */
const DISK_FOLDERS = [
  'lost+found',
  '.Trash-*',
  '.Trashes',
  '.Spotlight-V100',
  '.fseventsd',
  '.DocumentRevisions-V100',
  '.TemporaryItems',
  '$RECYCLE.BIN',
  'System Volume Information',
].map(name => `/${name}/`)

/** Programs for notes and synced folders keep deleted files and earlier versions in these, at any depth. */
const FORMER_FILES = ['.trash/', '.stversions/', '.dropbox.cache/', '**/logseq/bak/', '**/logseq/.recycle/']

/** A workspace's database changes with each compose, which would begin the next compose. */
const WORKSPACE_FILES = [`${DATABASE_FILE_NAME}*`, WORKSPACE_MARKER_FILE_NAME]

/** Makes the test from rules in the syntax of .gitignore. Without rules, only what is never a source is left out. */
export function createIgnore(rules = ''): IgnoreTest {
  const matcher = ignore().add(withoutSlowRules(rules)).add(LOCK_FILES).add(DISK_FOLDERS).add(FORMER_FILES).add(WORKSPACE_FILES)
  return (path, isFolder) => isTooDeep(path) || matcher.ignores(isFolder ? `${path}/` : path)
}

/** The program's data folder is no source of a folder that holds it, such as the user's home: the stacks' stores in it change with each compose, which would begin the next compose. */
export const isOwnData = (path: string, userDataPath: string): boolean => relative(userDataPath, path) === ''

/** The file with a folder's own rules: those made for the program, else those of its version control. */
export const findIgnoreFile = (names: string[]): string | undefined => ['.vornignore', '.gitignore'].find(name => names.includes(name))
