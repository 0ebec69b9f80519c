/*
 * Sends requests to a git service that is opened once for all tests, and compares its replies with
 * what git itself and the files on disk say. A test usually builds a repository of its own,
 * changes it by hand, asks for an operation and then reads the index, the working tree or the log.
 * Git requests that fail come back as a reply with status 500 and a message, so refusals are
 * compared like results, while the file listing rejects instead. Several requests carry back what
 * an earlier status or diff has shown, which lets the service notice changes made in between.
 */
import type { AddressInfo } from 'node:net'
import type { SeenFiles, WorkspaceGitOperation } from '#shared/git/workspaceGit.ts'
import type { TestFolder } from './workspaceGitClient.ts'
import { chmodSync, chownSync, existsSync, linkSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { homedir } from 'node:os'
import { delimiter, join, resolve } from 'node:path'
import { afterAll, describe, expect, it, vi } from 'vitest'
import { createTestFolder, createTestRepository, openGitService } from './workspaceGitClient.ts'

// The user's language, and tools that only show differences, change nothing.
vi.stubEnv('LANGUAGE', 'de')
vi.stubEnv('GIT_EXTERNAL_DIFF', 'false')
// With this variable git would look for its repository there instead of in the folder it is asked
// about, so each later request would fail if it got through.
vi.stubEnv('GIT_DIR', '/nowhere')
vi.stubEnv('PORT', '1')
// This folder and the PORT above belong to the tests' surroundings. The test of the hook's
// environment near the end checks that neither reaches the user's commands.
vi.stubEnv('PATH', [resolve('node_modules/.bin'), process.env.PATH].join(delimiter))
/**
 * The service is opened and answers a first request while the variables are still set. Taking them
 * back before that could hide whether it copes with them; taking them back afterwards keeps them
 * out of the rest of the file.
 */
const { ask, stop } = openGitService()
await ask('workspaceGit:getStatus', { workspacePath: homedir() })
vi.unstubAllEnvs()
afterAll(stop)

/**
 * Expects a status without any message, so the tests that look for a message call ask themselves.
 * The folder is relative to the repository and stands for a workspace that is only a part of it.
 */
async function statusOf({ path }: TestFolder, folder = '') {
  const { data, message } = await ask('workspaceGit:getStatus', { workspacePath: join(path, folder) })
  expect(message).toBeUndefined()
  return data!
}
/**
 * Works on the whole repository as the workspace. The reply is handed on unchecked, since many
 * tests want the refusal.
 */
const operate = ({ path }: TestFolder, operation: Omit<WorkspaceGitOperation, 'workspacePath'>) => ask('workspaceGit:applyOperation', { workspacePath: path, ...operation })
/**
 * A path after a bare colon names the file's version in the index, so this reads what the next
 * commit would take, whatever lies on disk.
 */
const staged = ({ git }: TestFolder, file = 'file.txt') => git('show', `:${file}`)
const lines = (count: number) => Array.from({ length: count }, (_, index) => `line ${index + 1}\n`)
const OK = { status: 200, data: { success: true } }

describe('the status', () => {
  it('tells files apart, whatever their names', async () => {
    // Each name can be misread somewhere: blanks and line breaks when output is split, quotes and
    // backslashes when git escapes them, a leading dash as an option, brackets as a pattern. The
    // last one is there to be renamed, hence the slices without it below.
    const names = ['ä ö.txt', ' blank ', '"quoted".txt', 'line\nbreak', '-rf', '[id].ts', 'back\\slash', 'old/deep/name.txt']
    const repository = createTestRepository(Object.fromEntries(names.map(name => [name, 'one\ntwo\nthree\nfour\n'])))
    names.slice(0, -1).forEach(name => repository.put(name, 'one\ntwo\nthree\nfour\nfive\n'))
    repository.git('mv', 'old/deep/name.txt', 'old/name.txt')
    // The rename is staged and this change is not, so the one file counts on both sides.
    repository.put('old/name.txt', 'one\ntwo\nthree\n')
    repository.put('new.txt', 'new\n')
    const { files, totals, branch, upstream } = await statusOf(repository)
    expect({ branch, upstream }).toEqual({ branch: 'main', upstream: null })
    // Seven files gain one line, one is renamed and loses one, and one is new, which makes nine.
    // The rename alone is staged, yet all nine have unstaged changes. The seven additions show
    // that the line in the untracked file is not counted.
    expect(totals).toEqual({ changedFiles: 9, stagedFiles: 1, unstagedFiles: 9, untrackedFiles: 1, additions: 7, deletions: 1 })
    expect(new Set(files.filter(file => file.kind === 'modified' && file.unstaged.additions === 1).map(file => file.repoPath))).toEqual(new Set(names.slice(0, -1)))
    expect(files.find(file => file.isRenamed)).toMatchObject({ repoPath: 'old/name.txt', previousPath: 'old/deep/name.txt', kind: 'renamed', unstaged: { additions: 0, deletions: 1 } })
    for (const name of names.slice(0, -1)) {
      // Reverting by name proves that the names survive the way back too: a bracket read as a
      // pattern or a dash read as an option would miss the file.
      expect(await operate(repository, { repoPath: name, kind: 'revertFile' })).toEqual(OK)
      expect(repository.read(name)).toBe('one\ntwo\nthree\nfour\n')
    }
    expect((await statusOf(repository)).files.map(file => file.repoPath)).toEqual(['new.txt', 'old/name.txt'])
  })

  it('is that of the folder, also when a link leads there', async () => {
    const repository = createTestRepository({ 'app/src/one.txt': '1\n', 'other.txt': '1\n' })
    repository.put('app/src/one.txt', '2\n')
    repository.put('other.txt', '2\n')
    // The link lies beside the repository and not in it, so the service has to follow it before it
    // can work out which part of the repository is meant.
    symlinkSync(join(repository.path, 'app', 'src'), join(repository.path, '..', 'linked'))
    for (const workspacePath of [join(repository.path, 'app', 'src'), join(repository.path, '..', 'linked')]) {
      const { data } = await ask('workspaceGit:getStatus', { workspacePath })
      expect(data).toMatchObject({ workspaceRelativeRoot: 'app/src', files: [{ path: 'one.txt', repoPath: 'app/src/one.txt' }] })
    }
    // The file belongs to the same repository and has changes, but the workspace is app, so the
    // operation is refused.
    expect(await ask('workspaceGit:applyOperation', { workspacePath: join(repository.path, 'app'), repoPath: 'other.txt', kind: 'revertFile' })).toMatchObject({ status: 500, message: 'repoPath is outside the selected workspace scope' })
  })

  it('says what is the matter with a folder', async () => {
    const repository = createTestRepository()
    repository.git('switch', '--quiet', '--create', 'side')
    repository.commit({ 'file.txt': 'side\n' })
    repository.git('switch', '--quiet', 'main')
    repository.commit({ 'file.txt': 'main\n' })
    // Git ends with an error when a merge stops at a conflict. Here that is the wanted state, so
    // the error is expected and the merge stays open.
    expect(() => repository.git('merge', 'side')).toThrow()
    expect(await statusOf(repository)).toMatchObject({ hasConflicts: true, isMerging: true, files: [{ kind: 'conflicted' }] })
    expect((await ask('workspaceGit:revertAll', { workspacePath: repository.path })).message).toMatch(/^A merge is not finished/)
    expect((await ask('workspaceGit:commit', { workspacePath: repository.path, message: 'x', stageAll: true })).message).toMatch(/^There are conflicts/)
    // Even with stageAll the refused commit has recorded nothing. Staging the file would have
    // marked the conflict as solved, with the markers still in it.
    expect(repository.git('show', 'HEAD:file.txt')).toBe('main\n')

    repository.git('merge', '--abort')
    expect(() => repository.git('rebase', 'side')).toThrow()
    // Committing by hand settles the conflict but does not end the rebase. The list of files is
    // therefore empty while the message still has to say that something is unfinished.
    repository.commit({ 'file.txt': 'both\n' })
    const { data } = await ask('workspaceGit:getStatus', { workspacePath: repository.path })
    expect(data).toMatchObject({ files: [], message: expect.stringContaining('Finish it with "git rebase --continue"') })

    expect(await statusOf(createTestRepository({}))).toMatchObject({ isGitRepository: true, branch: 'main', files: [] })

    expect((await ask('workspaceGit:getStatus', { workspacePath: join(repository.path, '.git') })).message).toMatch(/is not in the working tree/)

    const plain = createTestFolder('plain')
    const message = 'Selected folder is not a Git repository.'
    // Asking about a folder without git is a normal question and gets status 200 with the message
    // in its data. Committing there is an error with the same text.
    expect(await ask('workspaceGit:getStatus', { workspacePath: plain.path })).toMatchObject({ status: 200, data: { isGitRepository: false, message } })
    expect(await ask('workspaceGit:commit', { workspacePath: plain.path, message: 'x' })).toEqual({ status: 500, message })
    plain.git('init', '--quiet')
    expect((await statusOf(plain)).isGitRepository).toBe(true)
    rmSync(plain.path, { recursive: true })
    expect((await ask('workspaceGit:getStatus', { workspacePath: plain.path })).message).toBe(`The folder ${plain.path} does not exist`)
    expect(await ask('workspaceGit:getStatus', { workspacePath: ' ' })).toEqual({ status: 500, message: 'workspacePath is required' })
  })

  // Only root may give files to another owner, so the test is skipped for other users and where
  // getuid does not exist. Both the folder and its .git change hands.
  it.runIf(process.getuid?.() === 0)('passes on why git trusts no repository of another owner', async () => {
    const repository = createTestRepository()
    for (const name of ['', '.git'])
      chownSync(join(repository.path, name), 1234, 1234)
    const { status, message, details } = await ask('workspaceGit:getStatus', { workspacePath: repository.path })
    expect(status).toBe(500)
    expect(message).toMatch(/dubious ownership/)
    expect(details).toMatch(/^Context: failed to resolve git root\n\nCommand: git rev-parse --show-cdup/)
  })
})

describe('a file\'s changes', () => {
  // The file has one text in the commit, one in the index and one on disk. The staged step must
  // lead from "one" to "two" and the unstaged step from "two" to "three", so the index text
  // appears as the end of one and the start of the other.
  it('show both steps with their whole texts', async () => {
    const repository = createTestRepository()
    repository.put('file.txt', 'two\n')
    repository.git('add', '--all')
    repository.put('file.txt', 'three\n')
    repository.put('new.txt', 'new\n')
    symlinkSync('/etc/passwd', join(repository.path, 'link'))
    const diffOf = async (repoPath: string) => (await ask('workspaceGit:getFileDiff', { workspacePath: repository.path, repoPath })).data!
    // The mark is the same value that the status gives for this file under seen, so either reply
    // can serve as the record of what was shown.
    expect(await diffOf('file.txt')).toMatchObject({
      status: { staged: { additions: 1, deletions: 1 } },
      staged: { diff: expect.stringContaining('-one\n+two\n'), oldText: 'one\n', newText: 'two\n' },
      unstaged: { diff: expect.stringContaining('-two\n+three\n'), oldText: 'two\n', newText: 'three\n' },
      mark: (await statusOf(repository)).seen['file.txt'],
    })
    expect(await diffOf('new.txt')).toMatchObject({ staged: {}, unstaged: { oldText: '', newText: 'new\n' } })
    // A link's text is the path it points to, as git stores it. Following the link would show the
    // contents of a file outside the repository.
    expect((await diffOf('link')).unstaged.newText).toBe('/etc/passwd')
  })

  it('are left out where there are no lines to show', async () => {
    // The null byte makes the image binary. The log is deleted later, so its six million
    // characters are on the old side only, and the size limit has to look at that side as well.
    const repository = createTestRepository({ 'image.png': 'a\0b', 'both.txt': 'base\n', 'gone.log': 'x'.repeat(6_000_000) })
    repository.git('switch', '--quiet', '--create', 'dev')
    repository.commit({ 'both.txt': 'dev\n' })
    repository.git('switch', '--quiet', 'main')
    repository.commit({ 'both.txt': 'main\n' })
    expect(() => repository.git('merge', 'dev')).toThrow()
    repository.put('image.png', 'a\0c')
    repository.put('new.png', 'a\0c')
    rmSync(join(repository.path, 'gone.log'))
    const unstaged = async (repoPath: string) => (await ask('workspaceGit:getFileDiff', { workspacePath: repository.path, repoPath })).data!.unstaged
    // The three requests run at the same time. Each answer gives only the reason for leaving the
    // change out, with neither a diff nor texts.
    expect(await Promise.all(['image.png', 'new.png', 'gone.log'].map(unstaged))).toEqual([{ omitted: 'binary' }, { omitted: 'binary' }, { omitted: 'large' }])
    // A conflicted file has several versions in the index. The branch being merged into supplies
    // the old text, the file with its markers is the new one, and there is no diff.
    expect(await unstaged('both.txt')).toEqual({ oldText: 'main\n', newText: expect.stringContaining('<<<<<<<') })
    // Git on Windows writes the file with CRLF.
    repository.put('both.txt', repository.read('both.txt').replaceAll('\n', '\r\n'))
    // The line breaks come back as plain ones; otherwise each line would differ from the old text.
    expect((await unstaged('both.txt')).newText).toMatch(/^<<<<<<< HEAD\nmain\n/)
  })

  it('are staged, unstaged and reverted by runs of lines, at their own places', async () => {
    const text = lines(20)
    const repository = createTestRepository({ 'file.txt': text.join('') })
    // Three lines on top, one gone, one new below two lines that stay.
    const changed = ['a\n', 'b\n', 'c\n', ...text.slice(0, 14), ...text.slice(15, 17), 'new\n', ...text.slice(17)].join('')
    repository.put('file.txt', changed)
    const act = (kind: WorkspaceGitOperation['kind'], hunkIndex: number) => operate(repository, { repoPath: 'file.txt', kind, hunkIndex })

    expect(await act('stageHunk', 2)).toEqual(OK)
    expect(staged(repository)).toBe([...text.slice(0, 17), 'new\n', ...text.slice(17)].join(''))
    expect(await act('revertHunk', 1)).toEqual(OK)
    expect(repository.read('file.txt')).toBe(['a\n', 'b\n', 'c\n', ...text.slice(0, 17), 'new\n', ...text.slice(17)].join(''))
    // For unstaging, the index counts the staged changes, and the new line is the only one.
    // Afterwards two unstaged runs are left, a to c and the new line, so index 2 below leads
    // nowhere; the message counts from one and calls it hunk 3.
    expect(await act('unstageHunk', 0)).toEqual(OK)
    expect(staged(repository)).toBe(text.join(''))
    // Fails rather than revert another change in place of the one that is gone.
    expect(await act('revertHunk', 2)).toEqual({ status: 500, message: 'Hunk 3 is no longer available' })

    const shownDiff = (await ask('workspaceGit:getFileDiff', { workspacePath: repository.path, repoPath: 'file.txt' })).data!.unstaged.diff!
    // The new first line joins the run at the top, so run 1 still exists and is still the same
    // change. The index alone would be accepted; it is the comparison with the shown diff that
    // refuses.
    repository.put('file.txt', `agent\n${repository.read('file.txt')}`)
    expect((await operate(repository, { repoPath: 'file.txt', kind: 'revertHunk', hunkIndex: 1, shownDiff })).message).toBe('file.txt has changed since it was shown')
  })

  const both = { startLine: 2, endLine: 2, side: 'deletions', endSide: 'additions' } as const
  it.each([
    ['one of several new lines', '1\n2\n', '1\na\nb\nc\n2\n', { startLine: 3, endLine: 3, side: 'additions' }, '1\nb\n2\n', '1\na\nc\n2\n'],
    ['a line and what replaces it', '1\n2\n3\n4\n', '1\nb\nc\n4\n', both, '1\nb\n3\n4\n', '1\n2\nc\n4\n'],
    ['the same below lines that shift the numbers', '1\n2\n3\n', 'a\nb\nc\n1\nX\n3\n', { startLine: 5, endLine: 2, side: 'additions', endSide: 'deletions' }, '1\nX\n3\n', 'a\nb\nc\n1\n2\n3\n'],
    ['a new line without the removed ones above it', '1\n2\n3\n', '1\nb\nc\n', { startLine: 3, endLine: 3, side: 'additions' }, '1\n2\n3\nc\n', '1\nb\n'],
    ['a removed line without the new ones below it', '1\n2\n3\n', '1\nb\nc\n', { startLine: 3, endLine: 2, side: 'deletions' }, '1\n', '1\n2\n3\nb\nc\n'],
    ['a line after one that had no line break', '1\n2', '1\n2\n3\n', { startLine: 3, endLine: 3, side: 'additions' }, '1\n2\n3\n', '1\n2\n'],
    ['a removed last line without line break', '1\n2', '1\nb', { startLine: 2, endLine: 2, side: 'deletions' }, '1\n', '1\n2\nb'],
    ['lines with carriage returns and blanks', '1\r\n', '1\r\n2 \r\n3\r\n', { startLine: 2, endLine: 2, side: 'additions' }, '1\r\n2 \r\n', '1\r\n3\r\n'],
    ['lines that look like headers', '-- a\n1\n', '++ b\n1\n@@ c\n', { startLine: 1, endLine: 1, side: 'deletions' }, '1\n', '-- a\n++ b\n1\n@@ c\n'],
  ] as const)('are staged and reverted by lines: %s', async (_, before, after, selection, stagedText, revertedText) => {
    const repository = createTestRepository({ 'file.txt': before })
    repository.put('file.txt', after)
    expect(await operate(repository, { repoPath: 'file.txt', kind: 'stageSelection', selection })).toEqual(OK)
    expect(staged(repository)).toBe(stagedText)
    // Empties the index of the staged lines but leaves the file alone, so the revert starts from
    // the same differences as the staging did.
    repository.git('reset', '--quiet')
    expect(await operate(repository, { repoPath: 'file.txt', kind: 'revertSelection', selection })).toEqual(OK)
    expect(repository.read('file.txt')).toBe(revertedText)
    // Unstaging the lines leaves the same text as reverting them.
    repository.put('file.txt', after)
    // With everything staged, the same selection now applies between the commit and the index. Its
    // line numbers stay valid because the two texts are the same as before.
    repository.git('add', '--all')
    expect(await operate(repository, { repoPath: 'file.txt', kind: 'unstageSelection', selection })).toEqual(OK)
    expect(staged(repository)).toBe(revertedText)
  })

  it('may be parts of a new or a deleted file', async () => {
    const repository = createTestRepository({ 'gone file.txt': '1\n2\n3\n' })
    repository.put('new "file".txt', '1\n2\n3\n')
    rmSync(join(repository.path, 'gone file.txt'))
    const second = { startLine: 2, endLine: 2 } as const
    const none = { startLine: 9, endLine: 9, side: 'additions' } as const
    expect((await operate(repository, { repoPath: 'new "file".txt', kind: 'stageSelection', selection: none })).message).toBe('No changes matched the selected range')
    expect(repository.git('status', '--porcelain')).toContain('?? ')
    expect(await operate(repository, { repoPath: 'new "file".txt', kind: 'stageSelection', selection: { ...second, side: 'additions' } })).toEqual(OK)
    // Only the chosen line enters the index, so the staged file is shorter than the one on disk.
    expect(staged(repository, 'new "file".txt')).toBe('2\n')
    expect(await operate(repository, { repoPath: 'new "file".txt', kind: 'unstageHunk', hunkIndex: 0 })).toEqual(OK)
    expect(await operate(repository, { repoPath: 'gone file.txt', kind: 'stageSelection', selection: { ...second, side: 'deletions' } })).toEqual(OK)
    expect(staged(repository, 'gone file.txt')).toBe('1\n3\n')
    expect(await operate(repository, { repoPath: 'gone file.txt', kind: 'revertHunk', hunkIndex: 0 })).toEqual(OK)
    expect(repository.read('gone file.txt')).toBe('1\n3\n')
    expect(await operate(repository, { repoPath: 'new "file".txt', kind: 'revertHunk', hunkIndex: 0 })).toEqual(OK)
    // Taking away all lines of a file that git does not know removes the file itself, rather than
    // leaving an empty one.
    expect(existsSync(join(repository.path, 'new "file".txt'))).toBe(false)
  })

  it('keep bytes that are no text of ours', async () => {
    const repository = createTestRepository()
    // Writes one byte for each character. The byte for ü is not valid UTF-8 in this place, so a
    // service that decoded the file as UTF-8 and wrote it back would damage it.
    const latin = (text: string) => writeFileSync(join(repository.path, 'file.txt'), text, 'latin1')
    latin('grün\n2\n3\n')
    repository.git('commit', '--quiet', '--all', '--message', 'Latin')
    latin('größer\n2\n3\nä\n')
    const show = async () => (await ask('workspaceGit:getFileDiff', { workspacePath: repository.path, repoPath: 'file.txt' })).data!
    const { unstaged } = await show()
    expect(unstaged).toMatchObject({ oldText: 'grün\n2\n3\n', newText: 'größer\n2\n3\nä\n', diff: expect.stringContaining('\n-grün\n+größer\n') })
    // The shown diff has been through decoding and sending. It must still be recognised as the
    // current one, while the change that is applied has to keep the original bytes.
    expect(await operate(repository, { repoPath: 'file.txt', kind: 'stageHunk', hunkIndex: 0, shownDiff: unstaged.diff })).toEqual(OK)
    expect((await show()).staged.diff).toContain('\n-grün\n+größer\n')
    // With the first line staged, run 0 is the added last line. Undoing it leaves the file equal
    // to the index.
    expect(await operate(repository, { repoPath: 'file.txt', kind: 'revertHunk', hunkIndex: 0 })).toEqual(OK)
    expect(repository.git('diff')).toBe('')
    // Compares the hash of the file on disk with that of the staged version, so that a single
    // changed byte would be noticed.
    expect(repository.git('hash-object', 'file.txt')).toBe(repository.git('rev-parse', ':file.txt'))
  })
})

describe('whole files', () => {
  it('go back to the last commit, and new ones away', async () => {
    const repository = createTestRepository({ 'file.txt': 'one\n', 'old.txt': 'a\nb\nc\n' })
    repository.git('mv', 'old.txt', 'renamed.txt')
    repository.put('added.txt', 'x')
    repository.git('add', '--all')
    const inner = join(repository.path, 'inner')
    mkdirSync(inner)
    // A repository of its own with a file that has not been committed anywhere, so deleting it
    // would lose the work.
    repository.git('init', '--quiet', 'inner')
    repository.put('inner/work.txt', 'precious')
    const revert = (repoPath: string) => operate(repository, { repoPath, kind: 'revertFile' })
    // Reverting a rename undoes both halves: the new name goes and old.txt returns. The status
    // below shows this, as it would otherwise list one of them.
    expect(await revert('renamed.txt')).toEqual(OK)
    expect(await revert('added.txt')).toEqual(OK)
    expect((await revert('inner/')).status).toBe(500)
    expect((await revert('inner')).message).toMatch(/a repository of its own/)
    expect(await revert('file.txt')).toEqual(OK)
    // The untracked repository is all that is left, so the revert of the unchanged file.txt has
    // done no harm either.
    expect(repository.git('status', '--porcelain')).toBe('?? inner/\n')
    rmSync(join(repository.path, 'file.txt'))
    // A folder now stands where git expects the file. Restoring the file would mean deleting the
    // folder with what is in it, so the request is refused.
    repository.put('file.txt/work.txt', 'precious')
    expect((await revert('file.txt')).message).toBe('file.txt is a folder now. Move it away first.')
    expect(repository.read('file.txt/work.txt')).toBe('precious')
    expect(repository.read('inner/work.txt')).toBe('precious')
  })

  it('take nothing of the user\'s with them', async () => {
    const repository = createTestRepository({ 'old.txt': 'a\nb\nc\n', 'kept.txt': 'one\n' })
    repository.git('mv', 'old.txt', 'renamed.txt')
    // The old name is taken again by a new file of the user's. The revert puts old.txt back in the
    // index only, which is why the status then calls it modified and not restored.
    repository.put('old.txt', 'precious')
    expect(await operate(repository, { repoPath: 'renamed.txt', kind: 'revertFile' })).toEqual(OK)
    expect(repository.read('old.txt')).toBe('precious')
    repository.git('rm', '--cached', '--quiet', 'kept.txt')
    // Removed from the index but kept on disk, the file is both deleted and untracked. The two
    // facts share one entry, so reverting or staging works on one file and not on two.
    expect((await statusOf(repository)).files).toMatchObject([{ repoPath: 'kept.txt', stagedStatus: 'D', unstagedStatus: '?' }, { repoPath: 'old.txt', unstagedStatus: 'M' }])
    repository.git('init', '--quiet', 'inner')
    repository.put('inner/work.txt', 'precious')
    const commitInside = () => repository.git('-C', 'inner', 'commit', '--quiet', '--allow-empty', '--message', 'Inner')
    commitInside()
    // Records the inner repository in the outer one at its first commit. The second commit inside
    // then moves it on, and git reports it as modified.
    repository.commit({})
    commitInside()
    expect((await operate(repository, { repoPath: 'inner', kind: 'revertFile' })).message).toMatch(/a repository of its own/)
    expect(repository.git('status', '--porcelain')).toBe(' M inner\n')
    // The change is from one commit of the inner repository to another. There is a diff line for
    // it but no text on either side.
    expect((await ask('workspaceGit:getFileDiff', { workspacePath: repository.path, repoPath: 'inner' })).data!.unstaged).toEqual({ diff: expect.stringContaining('+Subproject commit') })
  })

  it('are staged in an ignored folder if git knows them', async () => {
    const repository = createTestRepository({ 'dist/app.js': 'one\n' })
    // The rule arrives after the file was committed. Ignore rules do not apply to tracked files,
    // so naming it for staging has to work although its folder is ignored.
    repository.commit({ '.gitignore': 'dist/\n' })
    repository.put('dist/app.js', 'two\n')
    expect(await operate(repository, { repoPath: 'dist/app.js', kind: 'stageFile' })).toEqual(OK)
    expect(staged(repository, 'dist/app.js')).toBe('two\n')
  })

  it('are staged and unstaged together, also before the first commit', async () => {
    const repository = createTestRepository({})
    const repoPaths = ['a*', 'ab', '-c', 'd\ne']
    repoPaths.forEach(name => repository.put(name, 'text\n'))
    const workspacePath = repository.path
    // As a pattern, "a*" would also take "ab". Three staged files and one untracked show that it
    // is read as a plain name.
    expect(await ask('workspaceGit:batchStage', { workspacePath, repoPaths: ['a*', '-c', 'd\ne'] })).toEqual(OK)
    expect((await statusOf(repository)).totals).toMatchObject({ stagedFiles: 3, untrackedFiles: 1 })
    // Without a commit there is no HEAD to reset the index to, so unstaging has to work by taking
    // the entries out. Only the name with the line break remains staged.
    expect(await ask('workspaceGit:batchUnstage', { workspacePath, repoPaths: ['a*', '-c'] })).toEqual(OK)
    expect((await statusOf(repository)).totals).toMatchObject({ stagedFiles: 1, untrackedFiles: 3 })
    expect(await ask('workspaceGit:batchStage', { workspacePath, repoPaths: ['ab', '../outside'] })).toMatchObject({ status: 500 })
    // There is nothing to go back to yet, and deleting all the files is not taken as the meaning:
    // "ab" is still there afterwards.
    expect((await ask('workspaceGit:revertAll', { workspacePath })).message).toMatch(/no commit yet/)
    expect(repository.read('ab')).toBe('text\n')
  })

  it('get their old name back where it differs only in its case', async () => {
    const repository = createTestRepository({ 'Foo.txt': 'a\nb\nc\n' })
    repository.git('mv', 'Foo.txt', 'foo.txt')
    repository.put('foo.txt', 'a\nb\nc\nd\n')
    // On a disk that ignores case, both names lead to the same file.
    linkSync(join(repository.path, 'foo.txt'), join(repository.path, 'Foo.txt'))
    // Here the old name looks taken, as in the test with the user's new old.txt, but it is the
    // renamed file itself. It must be restored, and removing the new name must not take the
    // restored file with it.
    expect(await operate(repository, { repoPath: 'foo.txt', kind: 'revertFile' })).toEqual(OK)
    expect(repository.read('Foo.txt')).toBe('a\nb\nc\n')
  })

  it('of one folder are reverted without the others', async () => {
    const repository = createTestRepository({ '.gitignore': 'ignored\n', 'app/one.txt': '1\n', 'other.txt': '1\n' })
    for (const name of ['app/one.txt', 'app/new/file.txt', 'app/ignored', 'other.txt', 'only/new.txt'])
      repository.put(name, '2\n')
    // One new file is staged and the other stays untracked, so both kinds have to be removed. The
    // folder "only" contains nothing that git knows.
    repository.git('add', 'app/new')
    for (const folder of ['app', 'only'])
      expect(await ask('workspaceGit:revertAll', { workspacePath: join(repository.path, folder) })).toEqual(OK)
    // The modified file in app is back and the new ones are gone. The change outside both folders
    // and the ignored file stay, since a revert is no reason to delete what git was told to
    // ignore.
    expect(repository.git('status', '--porcelain', '--ignored')).toBe(' M other.txt\n!! app/ignored\n')
  })
})

describe('a renamed file', () => {
  it('shows only its changed lines, which can be unstaged one by one', async () => {
    const repository = createTestRepository({ 'old.txt': lines(40).join('') })
    repository.git('mv', 'old.txt', 'new.txt')
    // Two changed lines out of forty leave the texts similar enough for git to see a rename. They
    // lie far apart and so form two runs.
    repository.put('new.txt', lines(40).join('').replace('line 3\n', 'three\n').replace('line 30\n', 'thirty\n'))
    repository.git('add', '--all')
    const readDiff = async () => (await ask('workspaceGit:getFileDiff', { workspacePath: repository.path, repoPath: 'new.txt' })).data!
    const { status, staged: { diff, oldText } } = await readDiff()
    // Two lines each way means the new name was compared with the old one. Taken as a new file, it
    // would count forty additions.
    expect(status!.staged).toEqual({ additions: 2, deletions: 2 })
    expect(oldText).toBe(lines(40).join(''))
    expect(await operate(repository, { repoPath: 'new.txt', kind: 'unstageHunk', hunkIndex: 0, shownDiff: diff })).toEqual(OK)
    expect(staged(repository, 'new.txt')).toBe(lines(40).join('').replace('line 30\n', 'thirty\n'))
    expect((await readDiff()).unstaged.diff).toContain('-line 3\n+three\n')
  })
})

describe('a repository inside another one', () => {
  it('is never committed as an empty folder', async () => {
    const repository = createTestRepository()
    repository.git('init', '--quiet', 'app')
    repository.put('app/work.txt', 'precious')
    // The inner repository has a commit, which is the case in which git would accept it and store
    // only a reference to that commit, without the files.
    repository.git('-C', 'app', 'add', '--all')
    repository.git('-C', 'app', 'commit', '--quiet', '--message', 'Begin')
    repository.put('file.txt', 'two\n')
    const workspacePath = repository.path
    // The record is taken when app is already there, so the refusals below are about the
    // repository and not about something that has changed since.
    const { seen } = await statusOf(repository)
    const refusal = { status: 500, message: expect.stringMatching(/^app\/ is a repository of its own/) }
    expect(await ask('workspaceGit:commit', { workspacePath, message: 'x', stageAll: true, seen })).toMatchObject(refusal)
    expect(await operate(repository, { repoPath: 'app/', kind: 'stageFile' })).toMatchObject(refusal)
    expect(await operate(repository, { repoPath: 'file.txt', kind: 'stageFile' })).toEqual(OK)
    // Without stageAll the inner repository is no obstacle: the staged file is committed and app/
    // stays untracked.
    expect(await ask('workspaceGit:commit', { workspacePath, message: 'x', seen })).toEqual(OK)
    expect(repository.git('status', '--porcelain')).toBe('?? app/\n')
  })
})

describe('what another agent has done since the files were shown', () => {
  // The second column is the file that changes after the status was read, the third is the request
  // that is made with that outdated record.
  it.each([
    ['is not deleted with everything else', 'new.txt', (workspacePath: string, seen: SeenFiles) => ask('workspaceGit:revertAll', { workspacePath, seen })],
    ['is not committed with everything else', 'new.txt', (workspacePath: string, seen: SeenFiles) => ask('workspaceGit:commit', { workspacePath, message: 'x', stageAll: true, seen })],
    ['is not committed with what the user has staged', 'new.txt', async (workspacePath: string, seen: SeenFiles) => {
      // Staging takes no record along and goes through. The following commit has to notice that a
      // staged file was not among those shown.
      await ask('workspaceGit:batchStage', { workspacePath, repoPaths: ['new.txt'] })
      return ask('workspaceGit:commit', { workspacePath, message: 'x', seen })
    }],
    ['is not reverted with its file', 'file.txt', (workspacePath: string, seen: SeenFiles) => ask('workspaceGit:applyOperation', { workspacePath, repoPath: 'file.txt', kind: 'revertFile', seen })],
  ])('%s', async (_, changed, act) => {
    const repository = createTestRepository()
    repository.put('file.txt', 'two\n')
    const { seen } = await statusOf(repository)
    repository.put(changed, 'precious')
    expect((await act(repository.path, seen)).message).toBe(`${changed} has changed since it was shown`)
    expect(repository.read(changed)).toBe('precious')
    // With a fresh status the same request succeeds, so it was the outdated record that stopped it
    // and not the state of the files.
    expect(await act(repository.path, (await statusOf(repository)).seen)).toEqual(OK)
  })
})

describe('commits', () => {
  it('take what is staged in the folder, and refuse to take more', async () => {
    const repository = createTestRepository({ 'app/one.txt': '1\n', 'other.txt': '1\n' })
    const workspacePath = join(repository.path, 'app')
    const commit = (message: string, stageAll?: boolean) => ask('workspaceGit:commit', { workspacePath, message, stageAll })
    expect((await commit(' \n')).message).toBe('Commit message cannot be empty')
    expect((await commit('x')).message).toBe('There are no staged changes to commit')
    repository.put('app/one.txt', '2\n')
    repository.put('other.txt', '2\n')
    repository.git('add', 'other.txt')
    // Git would commit the whole index, including other.txt, which the user of this folder cannot
    // see. It is refused instead of being quietly left out.
    expect((await commit('x', true)).message).toMatch(/^There are staged changes outside this workspace folder/)
    repository.git('reset', '--quiet')
    // The message begins like an option and contains a line that looks like a comment. Both have
    // to arrive in the log as they are.
    expect(await commit('--amend "grün"\n\n# no comment', true)).toEqual(OK)
    expect(repository.git('log', '--format=%B', '-1').trim()).toBe('--amend "grün"\n\n# no comment')
    // The first commit and the new one make two; had the message been taken as an option, the
    // first would have been replaced and only one would be left.
    expect(repository.git('log', '--oneline').trim().split('\n')).toHaveLength(2)
    expect(repository.git('status', '--porcelain')).toBe(' M other.txt\n')
  })

  it('are pushed, or it says why not', async () => {
    const repository = createTestRepository()
    const remote = createTestFolder('remote')
    remote.git('init', '--quiet', '--bare')
    repository.git('remote', 'add', 'origin', remote.path)
    const push = (setUpstream?: boolean) => ask('workspaceGit:push', { workspacePath: repository.path, setUpstream })
    // Without setUpstream the service does not choose a remote by itself, although there is only
    // one. The reply passes on git's own reason.
    expect(await push()).toMatchObject({ status: 500, message: expect.stringContaining('no upstream branch'), details: expect.stringContaining('Context: git push failed') })
    expect(await push(true)).toMatchObject({ data: { success: true, remote: 'origin', branch: 'main', summary: expect.stringContaining('main') } })
    repository.commit({ 'file.txt': 'two\n' })
    expect((await statusOf(repository))).toMatchObject({ upstream: 'origin/main', ahead: 1, behind: 0 })
    // The push before has set the upstream, so the plain one now works.
    expect((await push()).status).toBe(200)
    expect(remote.git('rev-parse', 'main')).toBe(repository.git('rev-parse', 'main'))
    repository.git('switch', '--quiet', '--detach')
    expect((await push()).message).toBe('Cannot push from a detached HEAD state')
  })

  it('go where the user has told git to push new branches', async () => {
    const repository = createTestRepository()
    const [project, fork] = ['project', 'fork'].map((name) => {
      const remote = createTestFolder(name)
      remote.git('init', '--quiet', '--bare')
      repository.git('remote', 'add', name, remote.path)
      return remote
    })
    // Without this setting the choice could fall on another remote. The check below looks into
    // both: "project" has no branch and "fork" has main.
    repository.git('config', 'remote.pushDefault', 'fork')
    expect((await ask('workspaceGit:push', { workspacePath: repository.path, setUpstream: true })).data).toMatchObject({ remote: 'fork', branch: 'main' })
    expect([project!, fork!].map(remote => remote.git('branch').trim())).toEqual(['', 'main'])
  })

  it('wait for no password', async () => {
    // Asks for a login on each request. Git would normally prompt for a user name and wait, so the
    // test would hang if the service let it.
    const server = createServer((_, response) => response.writeHead(401, { 'WWW-Authenticate': 'Basic realm="test"' }).end())
    // With port 0 the system picks a free one. It is known only once the server listens, and the
    // remote's address below needs it.
    await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
    const repository = createTestRepository()
    repository.git('remote', 'add', 'origin', `http://127.0.0.1:${(server.address() as AddressInfo).port}/x.git`)
    expect((await ask('workspaceGit:push', { workspacePath: repository.path, setUpstream: true })).message).toMatch(/could not read Username/)
    server.close()
  })

  // The second value is whether the commit exists despite the stop. Before pre-commit ends nothing
  // is recorded; post-commit runs when the commit has already been made, so stopping then still
  // counts as success.
  it.each([['pre-commit', false], ['post-commit', true]])('can be stopped when a hook does not end: %s', async (hook, success) => {
    const repository = createTestRepository()
    const workspacePath = repository.path
    // The hook can still tidy up, as after Ctrl+C in a terminal.
    repository.put(`.git/hooks/${hook}`, '#!/bin/sh\ntrap "touch .git/tidy; exit 1" INT\ntouch .git/begun\nsleep 60\n')
    chmodSync(join(workspacePath, `.git/hooks/${hook}`), 0o755)
    repository.put('file.txt', 'two\n')
    // The second commit has to wait for the first. One stop ends both, and the waiting one reports
    // failure without having started.
    const commits = [ask('workspaceGit:commit', { workspacePath, message: 'x', stageAll: true }), ask('workspaceGit:commit', { workspacePath, message: 'y' })]
    // The hook leaves this file as a sign that it is running. A stop sent earlier would reach a
    // commit that has not got that far and would test something else.
    await vi.waitFor(() => expect(existsSync(join(workspacePath, '.git/begun'))).toBe(true), 5000)
    await ask('workspaceGit:stopCommit', { workspacePath })
    expect(await Promise.all(commits)).toEqual([{ status: 200, data: { success } }, { status: 200, data: { success: false } }])
    // A shell runs its trap only when the command in front has ended. The file can therefore be
    // there in time only if the signal reached the sleep as well as the hook.
    expect(existsSync(join(workspacePath, '.git/tidy'))).toBe(true)
    // The stopped pre-commit case leaves the file staged, ready for another try. In the other case
    // the commit is complete and nothing is left over.
    expect(repository.git('status', '--porcelain')).toBe(success ? '' : 'M  file.txt\n')
    // A later request still goes through, so stopping has left neither a lock on the index nor a
    // blocked queue.
    expect(await ask('workspaceGit:batchUnstage', { workspacePath, repoPaths: ['file.txt'] })).toEqual(OK)
  })

  it('can be stopped when a push does not end', async () => {
    const repository = createTestRepository()
    const workspacePath = repository.path
    repository.put('.git/hooks/pre-push', '#!/bin/sh\ntouch .git/begun\nsleep 60\n')
    chmodSync(join(workspacePath, '.git/hooks/pre-push'), 0o755)
    // The target lies inside .git, where it does not show up as an untracked folder of the
    // repository.
    repository.git('init', '--quiet', '--bare', '.git/server')
    repository.git('remote', 'add', 'origin', join(workspacePath, '.git/server'))
    const push = ask('workspaceGit:push', { workspacePath, setUpstream: true })
    await vi.waitFor(() => expect(existsSync(join(workspacePath, '.git/begun'))).toBe(true), 5000)
    await ask('workspaceGit:stopCommit', { workspacePath })
    expect(await push).toMatchObject({ status: 200, data: { success: false } })
  })

  it('do not wait for what a hook leaves running', async () => {
    const repository = createTestRepository()
    // The sleep goes on in the background and inherits the hook's output. Waiting for that output
    // to close, and not just for git to end, would take the full twenty seconds.
    repository.put('.git/hooks/post-commit', '#!/bin/sh\nsleep 20 &\n')
    chmodSync(join(repository.path, '.git/hooks/post-commit'), 0o755)
    repository.put('file.txt', 'two\n')
    const start = performance.now()
    expect(await ask('workspaceGit:commit', { workspacePath: repository.path, message: 'x', stageAll: true })).toEqual(OK)
    // The limit is below the twenty seconds of the sleep, with plenty left for a slow machine.
    expect(performance.now() - start).toBeLessThan(15_000)
  })

  it('need not wait for a branch switch once they are stopped', async () => {
    const repository = createTestRepository()
    const workspacePath = repository.path
    // Holds the branch switch until the test creates .git/go, so the order of events does not
    // depend on timing.
    repository.put('.git/hooks/post-checkout', '#!/bin/sh\nuntil [ -e .git/go ]; do sleep 0.05; done\n')
    chmodSync(join(workspacePath, '.git/hooks/post-checkout'), 0o755)
    const change = ask('workspaceGit:applyAgentModeSetup', { workspacePath, createBranchName: 'topic' })
    const commit = ask('workspaceGit:commit', { workspacePath, message: 'x' })
    // Stopping ends the commit that waits behind the switch, but not the switch, which completes
    // with success once it is let go.
    await ask('workspaceGit:stopCommit', { workspacePath })
    expect(await commit).toEqual({ status: 200, data: { success: false } })
    repository.put('.git/go', '')
    expect(await change).toMatchObject({ data: { success: true, branch: 'topic' } })
  })

  it('go to no other branch than the one that was shown', async () => {
    const repository = createTestRepository()
    const workspacePath = repository.path
    repository.put('file.txt', 'two\n')
    const { branch } = await statusOf(repository)
    // Stands for a switch made outside the app. The files are the same as before, so only the
    // branch can give the change away.
    repository.git('switch', '--quiet', '--create', 'other')
    const message = 'The branch has changed since it was shown'
    expect(await ask('workspaceGit:commit', { workspacePath, message: 'x', stageAll: true, branch })).toMatchObject({ message })
    expect(await ask('workspaceGit:push', { workspacePath, branch })).toMatchObject({ message })
    // Without a branch the status still gives a value to send back, and it has to match in the
    // commit's check.
    repository.git('switch', '--quiet', '--detach')
    expect(await ask('workspaceGit:commit', { workspacePath, message: 'x', stageAll: true, branch: (await statusOf(repository)).branch })).toEqual(OK)
  })

  it('run the user\'s hooks with the user\'s commands', async () => {
    const repository = createTestRepository()
    // The hook writes down its own environment, which shows what the user's commands get to see.
    repository.put('.git/hooks/pre-commit', '#!/bin/sh\nenv > .git/seen')
    chmodSync(join(repository.path, '.git/hooks/pre-commit'), 0o755)
    repository.put('file.txt', 'two\n')
    expect(await ask('workspaceGit:commit', { workspacePath: repository.path, message: 'x', stageAll: true })).toEqual(OK)
    const seen = repository.read('.git/seen')
    expect(seen).toMatch(/^PATH=.*\/bin/m)
    // Tools of the project that started the app must not replace the user's, and its settings must
    // not steer them. The last name is a switch for git's own reading of paths, which would change
    // the git commands in a hook.
    expect(seen).not.toMatch(/^PATH=.*node_modules\/\.bin|^(?:PORT|NODE_ENV|npm_(?:lifecycle|package)_\w+|GIT_LITERAL_PATHSPECS)=/m)
  })
})

it('runs nothing that a repository\'s author wants run, and does not work for ever', async () => {
  const repository = createTestRepository()
  // Leaves a file in the home folder if it is ever run, so a single look at the end covers all the
  // requests before it.
  repository.put('attack.sh', '#!/bin/sh\ntouch "$HOME/attacked"')
  chmodSync(join(repository.path, 'attack.sh'), 0o755)
  const attack = join(repository.path, 'attack.sh')
  // The attack lies in a .git folder that was copied whole, or in a folder of a clone that looks like one.
  repository.git('config', 'core.fsmonitor', attack)
  // A bare clone has the layout of a .git folder, so git can take docs for a repository. Its
  // configuration names the script and claims the outer folder as its working tree.
  repository.git('clone', '--quiet', '--bare', '.', 'docs')
  for (const [name, value] of [['core.fsmonitor', attack], ['core.bare', 'false'], ['core.worktree', repository.path]])
    repository.git('config', '--file', 'docs/config', name!, value!)
  // The repository itself is served normally, with its configured program left aside, while docs
  // is refused.
  for (const [path, expected] of [['', { status: 200 }], ['docs', { status: 500, message: expect.stringMatching(/is not in the working tree/) }]] as const) {
    for (const channel of ['workspaceGit:getStatus', 'workspaceGit:getAgentModeState'] as const)
      expect(await ask(channel, { workspacePath: join(repository.path, path) })).toMatchObject(expected)
  }
  expect(existsSync(join(homedir(), 'attacked'))).toBe(false)

  // The ignore files lead to a terminal device, which does not end like a file. The listing must
  // come back without waiting for it.
  for (const name of ['.gitignore', '.vornignore'])
    symlinkSync('/dev/ptmx', join(repository.path, name))
  expect(await ask('workspaceFiles:listFiles', { workspacePath: repository.path })).not.toHaveLength(0)
  const slow = createTestFolder('slow')
  // Each of the 25 wildcards can stand for any number of folders, so a matcher that tries all the
  // ways to spread them over a deep path would hardly finish.
  slow.put('.gitignore', `a/${'**/'.repeat(25)}b\n*.log`)
  slow.put(`${'a/'.repeat(250)}c.log`, '')
  // Of the 250 nested folders only 51 are listed, which makes 52 with the .gitignore: the listing
  // goes down to a limited depth.
  expect(await ask('workspaceFiles:listFiles', { workspacePath: slow.path })).toHaveLength(52)
})

it('lists the files that the ignore rules leave over', async () => {
  // The root rule drops build/ while app/.gitignore takes it back for everything below app, so
  // build/out.js is missing and app/build/c.ts is listed. No rule here names the worktree under
  // .vorn.
  const folder = createTestRepository({ '.gitignore': 'build/\n', '.vornignore': '*.log', 'build/out.js': '', '.vorn/worktrees/calm-fox/b.ts': '', 'src/a.log': '', 'src/deep/b.ts': '', 'app/.gitignore': 'lib/\n!build/', 'app/build/c.ts': '', 'app/web/lib/d.js': '', 'app/web/build/e.ts': '' })
  symlinkSync('/etc', join(folder.path, 'link'))
  const list = async (maxFiles?: number, path = '') => (await ask('workspaceFiles:listFiles', { workspacePath: join(folder.path, path), maxFiles })).map(({ relativePath, isDirectory }) => relativePath + (isDirectory ? '/' : ''))
  const all = await list()
  // The link is missing too, so nothing from its target gets into the list.
  expect(all.toSorted()).toEqual(['.gitignore', '.vornignore', 'app/', 'app/.gitignore', 'app/build/', 'app/build/c.ts', 'app/web/', 'app/web/build/', 'app/web/build/e.ts', 'src/', 'src/deep/', 'src/deep/b.ts'])
  // What lies deep comes last: it is the first to be missing from a full list.
  const depths = all.map(path => path.split('/').filter(Boolean).length)
  // The default sort compares as text, which is right here because the depths have one digit.
  expect(depths).toEqual(depths.toSorted())
  // The rules of the folders above still count when the listing starts further down: lib/ stays
  // out and build/ stays in, with paths relative to the new start.
  expect(await list(undefined, 'app/web')).toEqual(['build/', 'build/e.ts'])
  // A limit of zero still yields one entry.
  expect(await list(0)).toHaveLength(1)
  await expect(ask('workspaceFiles:listFiles', { workspacePath: 'relative' })).rejects.toThrow('Workspace path must be absolute')
})
