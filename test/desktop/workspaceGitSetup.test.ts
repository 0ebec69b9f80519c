/*
 * Checks against real git repositories how a workspace moves to another branch or into a worktree,
 * and what becomes of uncommitted changes, loose commits and submodules on the way. `setUp` sends
 * one request and hands back the data of its answer; the tests then compare that with the status,
 * stashes, refs and files on disk. One service answers for the whole file and is stopped after the
 * last test, while repositories are made anew in each. The home folder is shared too, so things
 * with fixed names there, such as `begun` or `.gitconfig`, have to be removed after use.
 */
import type { WorkspaceGitAgentModeSetupRequest } from '#shared/git/workspaceGit.ts'
import type { TestFolder } from './workspaceGitClient.ts'
import { spawnSync } from 'node:child_process'
import { appendFileSync, chmodSync, existsSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { afterAll, describe, expect, it, onTestFinished, vi } from 'vitest'
import { createTestFolder, createTestRepository, openGitService } from './workspaceGitClient.ts'

const { ask, stop } = openGitService()
afterAll(stop)

/**
 * A refused setup still answers with data, where `success` is false, so tests read the reason from
 * there. `request` is spread last, so a `workspacePath` that it carries at run time wins over the
 * one built here.
 */
async function setUp({ path }: TestFolder, request: Omit<WorkspaceGitAgentModeSetupRequest, 'workspacePath'>, folder = '') {
  return (await ask('workspaceGit:applyAgentModeSetup', { workspacePath: join(path, folder), ...request })).data!
}
/**
 * The repository's own folder comes first in this list, which the tests below rely on when they
 * pick out the others.
 */
const worktreesOf = async ({ path }: TestFolder) => (await ask('workspaceGit:listWorktrees', { workspacePath: path })).data!.worktrees
const stashes = ({ git }: TestFolder) => git('stash', 'list')

/** With a branch "dev", where "other.txt" differs. */
function createBranches() {
  // `file.txt` is the same on both branches, so an edit to it can move between them, while an edit
  // to `other.txt` collides. `app` is there to be opened as a workspace below the root.
  const repository = createTestRepository({ 'file.txt': 'one\n', 'other.txt': 'main\n', 'app/a.txt': 'a\n' })
  repository.git('switch', '--quiet', '--create', 'dev')
  repository.commit({ 'other.txt': 'dev\n' })
  repository.git('switch', '--quiet', 'main')
  return repository
}

describe('another branch', () => {
  it('takes uncommitted changes along once the user has said so', async () => {
    const repository = createBranches()
    expect(await setUp(repository, { targetBranch: 'dev' })).toMatchObject({ success: true, branch: 'dev', didSwitchBranch: true, requiresDirtyResolution: false })
    expect(await setUp(repository, { targetBranch: 'main' })).toMatchObject({ success: true, branch: 'main' })

    // An older stash is the user's and stays where it is.
    repository.put('file.txt', 'older\n')
    repository.git('stash')
    repository.put('file.txt', 'two\n')
    repository.git('add', '--all')
    // Square brackets form a character class in git's path patterns, and git quotes a name with a
    // space in its status, so this file shows whether names are taken literally.
    repository.put('new [1].txt', 'new\n')
    // Uncommitted changes need no decision when the wanted branch is the current one. The next
    // request does need one, and without it nothing is switched.
    expect(await setUp(repository, { targetBranch: 'main' })).toMatchObject({ success: true, didSwitchBranch: false })
    expect(await setUp(repository, { targetBranch: 'dev' })).toMatchObject({ success: false, requiresDirtyResolution: true, branch: 'main', message: 'Workspace has uncommitted changes.' })
    expect(await setUp(repository, { targetBranch: 'dev', dirtyResolution: 'stash' })).toMatchObject({ success: true, branch: 'dev', stashPopConflict: false })
    // The M in the first column means that the change is still staged. A stash applied without its
    // index would give ` M` instead.
    expect(repository.git('status', '--porcelain')).toBe('M  file.txt\n?? "new [1].txt"\n')
    expect(stashes(repository).trim().split('\n')).toHaveLength(1)
  })

  it('keeps changes that do not fit among the stashes', async () => {
    const repository = createBranches()
    repository.put('other.txt', 'mine\n')
    // The stash changes `main` to `mine` in `other.txt`, while dev has `dev` on the same line, so
    // putting it back ends in a conflict. The switch itself still counts as a success, and the
    // stash is kept as the one whole copy of the user's text.
    const result = await setUp(repository, { targetBranch: 'dev', dirtyResolution: 'stash' })
    expect(result).toMatchObject({ success: true, branch: 'dev', stashPopConflict: true, message: expect.stringMatching(/^Branch switched, but stashed changes had conflicts/) })
    expect(repository.git('stash', 'show', '--patch')).toContain('+mine')
    // Git cannot stash while a file has an unresolved conflict, so this request fails and leaves
    // the branch and the file as they are. With `force` the conflicted file is given up, but the
    // stash stays.
    expect(await setUp(repository, { targetBranch: 'main', dirtyResolution: 'stash' })).toMatchObject({ success: false, branch: 'dev' })
    expect(repository.read('other.txt')).toContain('mine')
    expect(await setUp(repository, { targetBranch: 'main', dirtyResolution: 'force' })).toMatchObject({ success: true, branch: 'main' })
    expect(repository.git('stash', 'show', '--patch')).toContain('+mine')
  })

  it.each(['stash', 'force'] as const)('costs nothing when the switch fails: %s', async (dirtyResolution) => {
    const repository = createBranches()
    // Git does not check out a branch that another worktree holds, which makes the switch to dev
    // fail. Its complaint contains the word "already".
    repository.git('worktree', 'add', '--quiet', '../taken', 'dev')
    repository.put('file.txt', 'two\n')
    repository.put('new.txt', 'new\n')
    expect(await setUp(repository, { targetBranch: 'dev', dirtyResolution })).toMatchObject({ success: false, branch: 'main', message: expect.stringContaining('already') })
    expect(repository.git('status', '--porcelain')).toBe(' M file.txt\n?? new.txt\n')
    expect(stashes(repository)).toBe('')
    // The worktree lies beside the repository under a fixed name, so the second run of this test
    // could not add it if it were still there.
    repository.git('worktree', 'remove', '../taken')
  })

  it('brings new files back when git may not delete one of them', async (context) => {
    const repository = createBranches()
    const { path, put, git, read } = repository
    put('file.txt', 'two\n')
    put('a [1].txt', 'a\n')
    put('data/db', 'db\n')
    // Deleting a file needs write permission on its folder, so taking that from `data` is enough
    // for an ordinary user. Root ignores permission bits and needs the immutable flag on the file
    // itself.
    const [command, on, off, target] = process.getuid?.() === 0 ? ['chattr', '+i', '-i', 'data/db'] : ['chmod', '555', '755', 'data']
    const protect = (isProtected: boolean) => spawnSync(command!, [isProtected ? on! : off!, target!], { cwd: path }).status === 0
    // The status is not 0 when the file system lacks the flag, and null when the command does not
    // exist. Either way there would be nothing to test.
    if (!protect(true))
      context.skip()
    const result = await setUp(repository, { targetBranch: 'dev', dirtyResolution: 'stash' })
    // Lifted before the checks, so that a failed one does not leave behind a folder that cannot be
    // deleted.
    protect(false)
    expect(result).toMatchObject({ success: false, branch: 'main', message: expect.stringContaining('data/db') })
    // Git stores untracked files in the stash and then deletes them from the folder, so it can
    // fail with some already gone. The request must therefore end with both new files in place,
    // the edit back and no stash left over.
    expect(git('status', '--porcelain')).toBe(' M file.txt\n?? "a [1].txt"\n?? data/\n')
    expect([read('a [1].txt'), stashes(repository)]).toEqual(['a\n', ''])
  })

  it('names changes that a killed program has left among the stashes, and brings them back', async () => {
    const repository = createBranches()
    const { path, git } = repository
    const forgotten = async () => (await ask('workspaceGit:getAgentModeState', { workspacePath: path })).data!.forgottenStashes
    repository.put('other.txt', 'own\n')
    git('stash', 'push', '--message', 'mine')
    repository.put('file.txt', 'two\n')
    repository.put('new.txt', 'new\n')
    // Stands for what a program that was killed between stashing and restoring leaves behind. The
    // name in the message sets it apart from the stash `mine`, which is not reported.
    git('stash', 'push', '--include-untracked', '--message', 'vorn-amc-1')
    // A stash that the user has been told of does not count as forgotten.
    repository.put('other.txt', 'conflict\n')
    expect(await setUp(repository, { targetBranch: 'dev', dirtyResolution: 'stash' })).toMatchObject({ stashPopConflict: true })
    // Clears the conflict, so that the stash restored next meets a folder without changes.
    git('reset', '--hard', '--quiet')
    expect(await forgotten()).toEqual(['vorn-amc-1'])

    // The stash is asked for by its message because its position shifts: the conflicting one was
    // added later, so this one is now second in the list. It is gone once restored, and asking
    // again therefore gives 500.
    expect(await ask('workspaceGit:restoreStash', { workspacePath: path, stash: 'vorn-amc-1' })).toEqual({ status: 200, data: { hasConflict: false } })
    expect(git('status', '--porcelain')).toBe(' M file.txt\n?? new.txt\n')
    expect(await forgotten()).toEqual([])
    expect(git('stash', 'list')).toContain('mine')
    expect((await ask('workspaceGit:restoreStash', { workspacePath: path, stash: 'vorn-amc-1' })).status).toBe(500)
  })

  it('discards changes only when told to, and never untracked files', async () => {
    const repository = createBranches()
    repository.put('file.txt', 'two\n')
    repository.put('new.txt', 'new\n')
    // The edit to `file.txt` is thrown away without a stash, while `new.txt`, which git does not
    // know, has no other copy and stays.
    expect(await setUp(repository, { createBranchName: 'fresh', dirtyResolution: 'force' })).toMatchObject({ success: true, branch: 'fresh', didCreateBranch: true })
    expect(repository.git('status', '--porcelain')).toBe('?? new.txt\n')
    expect(stashes(repository)).toBe('')
    repository.git('switch', '--quiet', 'dev')
    repository.commit({ 'new.txt': 'dev\n' })
    repository.git('switch', '--quiet', 'main')
    repository.put('new.txt', 'mine\n')
    // A forced switch in git may overwrite untracked files that are in the way. Here dev has a
    // `new.txt` of its own, so the request is refused and the user's file keeps its content.
    expect(await setUp(repository, { targetBranch: 'dev', dirtyResolution: 'force' })).toMatchObject({ success: false, errorCode: 'untracked_conflict' })
    expect(repository.read('new.txt')).toBe('mine\n')
  })

  it('names commits that no branch holds any more', async () => {
    const repository = createBranches()
    const { git, commit, put } = repository
    git('tag', 'v1')
    git('switch', '--quiet', '--detach', 'v1')
    // The commit at `v1` is also on main, so leaving it loses nothing and there is no commit to
    // name.
    expect((await setUp(repository, { targetBranch: 'dev' })).leftCommit).toBeUndefined()
    git('switch', '--quiet', '--detach', 'v1')
    commit({ 'file.txt': 'loose\n' })
    const sha = git('rev-parse', 'HEAD').trim()
    put('new.txt', 'new\n')
    // The commit was made on a detached HEAD, so once main is checked out no branch leads to it.
    // Its hash in the answer is what lets the user find it again.
    expect(await setUp(repository, { targetBranch: 'main', dirtyResolution: 'stash' })).toMatchObject({ success: true, leftCommit: sha })
    git('switch', '--quiet', '--detach', sha)
    // The new branch starts at the loose commit and so holds it, and nothing is left behind.
    expect((await setUp(repository, { createBranchName: 'kept', dirtyResolution: 'stash' })).leftCommit).toBeUndefined()
  })

  it('is refused by its name', async () => {
    const repository = createBranches()
    // Git would read `--force` as an option and `@{-1}` as the branch that was checked out before,
    // so such names must be stopped before they reach a command. A space is not allowed in a
    // branch name at all.
    for (const [request, errorCode] of [
      [{ useWorktree: true }, 'missing_worktree_branch_name'],
      [{ createBranchName: '--force' }, 'invalid_branch_name'],
      [{ createBranchName: '@{-1}' }, 'invalid_branch_name'],
      [{ targetBranch: 'a b' }, 'invalid_branch_name'],
      [{ createBranchName: 'dev' }, 'branch_exists'],
      [{ targetBranch: 'nowhere' }, 'branch_not_found'],
    ] as const)
      expect(await setUp(repository, request)).toMatchObject({ success: false, errorCode, message: expect.any(String) })
    // Without a first commit there is nothing that a new branch could start from.
    expect(await setUp(createTestRepository({}), { createBranchName: 'new' })).toMatchObject({ errorCode: 'branch_not_found' })
    const { data } = await ask('workspaceGit:getAgentModeState', { workspacePath: repository.path })
    // None of the refusals has left a trace: the same two branches, the same commit and a folder
    // without changes.
    expect(data).toMatchObject({ currentBranch: 'main', branches: ['dev', 'main'], isDirty: false, headSha: repository.git('rev-parse', 'HEAD').trim() })
  })
})

describe.each([['another branch', {}], ['a worktree', { useWorktree: true }]])('%s', (_, place) => {
  // The unfinished setup is returned inside an object on purpose. An async function that returned
  // the promise itself would make the caller wait for its end, and the caller could no longer act
  // while the hook runs.
  async function setUpWithHook(hook: string) {
    const repository = createBranches()
    repository.put('.git/hooks/post-checkout', `#!/bin/sh\n${hook}\n`)
    // Git skips a hook that is not executable.
    chmodSync(join(repository.path, '.git/hooks/post-checkout'), 0o755)
    repository.put('file.txt', 'two\n')
    const request = { ...place, workspacePath: repository.path, createBranchName: 'topic', dirtyResolution: 'stash' } as const
    return { repository, request, asked: setUp(repository, request) }
  }

  it('stands when the user\'s hook fails', async () => {
    const { asked } = await setUpWithHook('echo No LFS >&2; exit 2')
    // Git runs this hook when the checkout is already done, so its exit code 2 says nothing
    // against the branch. What the hook printed is passed on as a message.
    expect(await asked).toMatchObject({ success: true, branch: 'topic', didCreateBranch: true, message: expect.stringContaining('No LFS') })
  })

  it('stands when the user ends a hook that does not end', async () => {
    const begun = join(homedir(), 'begun')
    const { repository, request, asked } = await setUpWithHook(`touch '${begun}'\nsleep 60`)
    // `rmSync` throws as long as the file is missing, so this tries again until the hook has
    // begun. It also clears the file away for the second run, which would otherwise take the old
    // one for its own.
    await vi.waitFor(() => rmSync(begun), 5000)
    // The same request that started the setup tells the service which one to stop. Without this
    // the answer would have to wait for the 60 seconds of sleep.
    await ask('workspaceGit:stopSetup', request)
    const result = await asked
    expect(result).toMatchObject({ success: true, branch: 'topic' })
    // A hook that the user has ended is not reported as one that failed, and the rest of the setup
    // still runs: the edit is in the folder and no stash remains.
    expect(result.message).toBeUndefined()
    expect(repository.git('status', '--porcelain')).toBe(' M file.txt\n')
    expect(stashes(repository)).toBe('')
  })
})

/** Git refuses submodules from the same disk otherwise. */
function allowSubmodules(): void {
  // The setting has to be in the global file to reach the service's git commands as well, and it
  // is removed so that the other tests run without it.
  const settings = join(homedir(), '.gitconfig')
  writeFileSync(settings, '[protocol "file"]\n\tallow = always\n')
  onTestFinished(() => rmSync(settings))
}

describe('a worktree', () => {
  it('is a place of the conversation\'s own, which leaves the folder clean', async () => {
    const repository = createBranches()
    const result = await setUp(repository, { useWorktree: true, createBranchName: 'topic' }, 'app')
    const worktreePath = result.worktreePath!
    expect(worktreePath).toMatch(/\/\.vorn\/worktrees\/[a-z]+-[a-z]+-[0-9a-f]{4}$/)
    // The worktree holds the whole repository, but the workspace was its folder `app`, so the
    // conversation goes on in `app` inside the worktree.
    expect(result).toMatchObject({ success: true, branch: 'topic', effectiveWorkspacePath: join(worktreePath, 'app'), gitRoot: repository.path, didCreateWorktree: true, didCreateBranch: true })
    expect(repository.git('status', '--porcelain')).toBe('')
    // A worktree that the conversation already has is used again. With its own branch nothing
    // changes; with dev it is the worktree that switches, and the folder stays on main.
    expect(await setUp(repository, { useWorktree: true, conversationWorktreePath: worktreePath, targetBranch: 'topic' })).toMatchObject({ success: true, branch: 'topic', didSwitchBranch: false })
    expect(await setUp(repository, { useWorktree: true, conversationWorktreePath: worktreePath, targetBranch: 'dev' })).toMatchObject({ success: true, branch: 'dev', didSwitchBranch: true })

    // A worktree that was made from within another must not be removed with it.
    const second = await ask('workspaceGit:applyAgentModeSetup', { workspacePath: worktreePath, useWorktree: true, createBranchName: 'second' })
    const [main, ...others] = await worktreesOf(repository)
    expect(main).toMatchObject({ branch: 'main', isMain: true, path: repository.path })
    expect(others.map(({ branch }) => branch).sort()).toEqual(['dev', 'second'])
    // The request comes from the very worktree that is to go, so the work must not depend on that
    // folder still being there.
    expect(await ask('workspaceGit:removeWorktree', { workspacePath: worktreePath, worktreePath, deleteBranch: true, branchName: 'dev' })).toMatchObject({ status: 200 })
    expect(existsSync(worktreePath)).toBe(false)
    expect(existsSync(second.data!.worktreePath!)).toBe(true)
    expect(await ask('workspaceGit:removeWorktree', { workspacePath: repository.path, worktreePath: second.data!.worktreePath!, deleteBranch: true, branchName: 'main' })).toMatchObject({ status: 200 })
    // Of the branches, dev was deleted along with its worktree. The second removal named main,
    // which the repository's folder has checked out, so main stays, and `second` stays because it
    // was not the one named.
    expect(repository.git('branch', '--format=%(refname:short)')).toBe('main\nsecond\ntopic\n')
  })

  it('holds up nobody while its hooks run, and is still there for a page that was loaded anew meanwhile', async () => {
    const repository = createBranches()
    // The hook waits for `new.txt`, which is written after staging has been answered. If staging
    // had to wait for the setup, neither could finish and the test would time out.
    repository.put('.git/hooks/post-checkout', `#!/bin/sh\nuntil [ -e '${repository.path}/new.txt' ]; do sleep 0.05; done\n`)
    chmodSync(join(repository.path, '.git/hooks/post-checkout'), 0o755)
    const wish = { useWorktree: true, createBranchName: 'vorn/calm-fox-3f2a' }
    const asked = [setUp(repository, wish), setUp(repository, wish)]
    repository.put('file.txt', 'two\n')
    await ask('workspaceGit:batchStage', { workspacePath: repository.path, repoPaths: ['file.txt'] })
    repository.put('new.txt', 'new\n')
    // Three equal wishes, two of them sent at once, end in one worktree. A repeated wish is not
    // refused with `branch_exists`, so a page that has lost the first answer can ask again; the
    // list then has two entries, the folder and this worktree.
    const [first, again] = await Promise.all([...asked, setUp(repository, wish)])
    expect(again).toMatchObject({ success: true, branch: wish.createBranchName, worktreePath: first!.worktreePath })
    expect(await worktreesOf(repository)).toHaveLength(2)
  })

  it('brings the repositories that lie in this one, where they can be had', async () => {
    const [repository, inner] = [createBranches(), createTestRepository()]
    allowSubmodules()
    const address = `file://${inner.path}`
    repository.git('submodule', '--quiet', 'add', address, 'inner')
    // Adding a submodule stages it, so a commit without files of its own is enough to record it.
    repository.commit({})
    const bring = (createBranchName: string) => setUp(repository, { useWorktree: true, createBranchName })
    const { worktreePath } = await bring('topic')
    expect(readdirSync(join(worktreePath!, 'inner'))).toContain('file.txt')
    // The submodule must keep its real address, even if its commits were taken from the copy on
    // this disk; otherwise later fetches and pushes would go to that copy.
    expect(inner.git('-C', join(worktreePath!, 'inner'), 'remote', 'get-url', 'origin').trim()).toBe(address)

    // A commit that the repository lacks is fetched from the submodule's address.
    inner.commit({ 'new.txt': 'new\n' })
    // Mode 160000 marks a submodule's entry. Writing it straight into the index makes the
    // repository point to the new commit without fetching it, so its own copy of the submodule
    // lacks that commit.
    repository.git('update-index', '--cacheinfo', `160000,${inner.git('rev-parse', 'HEAD').trim()},inner`)
    repository.git('commit', '--quiet', '--message', 'Newer')
    expect(readdirSync(join((await bring('newer')).worktreePath!, 'inner'))).toContain('new.txt')
    repository.git('reset', '--quiet', '--hard', 'HEAD~')

    // A commit that the repository has already needs no address, not even in a shallow submodule.
    inner.remove()
    // Git lists in `shallow` the commits whose parents it should treat as absent, so this entry
    // makes the copy count as a shallow one. With `inner` deleted, its commits can come from
    // nowhere else.
    repository.put('.git/modules/inner/shallow', repository.git('rev-parse', 'HEAD:inner'))
    expect(readdirSync(join((await bring('later')).worktreePath!, 'inner'))).toContain('file.txt')
    rmSync(join(repository.path, '.git/modules/inner'), { recursive: true })
    // Now both the local copy and the address are gone. The worktree is made all the same, and the
    // answer names the submodule that it lacks.
    expect(await bring('second')).toMatchObject({ success: true, missingSubmodules: ['inner'] })
    // Git refuses to remove a worktree with submodules unless it is forced to, so this case is
    // checked too.
    expect(await ask('workspaceGit:removeWorktree', { workspacePath: repository.path, worktreePath: worktreePath! })).toMatchObject({ status: 200 })
  })

  it('leaves behind what was committed in its submodules, and in theirs', async () => {
    const [repository, outer, inner] = [createBranches(), createTestRepository(), createTestRepository()]
    allowSubmodules()
    outer.git('submodule', '--quiet', 'add', `file://${inner.path}`, 'inner')
    outer.commit({})
    repository.git('submodule', '--quiet', 'add', `file://${outer.path}`, 'my outer')
    repository.commit({})
    // The repository gets copies of both levels, which are to take over the commits once the
    // worktree is gone.
    repository.git('submodule', '--quiet', 'update', '--init', '--recursive')
    const worktreePath = (await setUp(repository, { useWorktree: true, createBranchName: 'topic' })).worktreePath!
    // Two commits, so that a fetch of depth 1 brings the second without its parent and the
    // worktree's history has a gap.
    inner.commit({ 'new.txt': 'new\n' })
    inner.commit({ 'new.txt': 'newer\n' })
    const commits = ['my outer', 'my outer/inner'].map((place) => {
      const inWorktree = (...args: string[]) => repository.git('-C', join(worktreePath, place), ...args)
      // Of the newer commits, only the last one is there.
      inWorktree('fetch', '--quiet', '--depth', '1', 'origin', 'main')
      // On a detached HEAD no branch in the submodule holds the commit made next, so looking
      // through branches alone would miss it.
      inWorktree('switch', '--quiet', '--detach', 'FETCH_HEAD')
      inWorktree('commit', '--quiet', '--allow-empty', '--message', 'Own')
      return { place, commit: inWorktree('rev-parse', 'HEAD').trim() }
    })
    // Followed, this name would lead further and further up.
    appendFileSync(join(worktreePath, '.gitmodules'), '[submodule "../.."]\n\tpath = .\n')
    expect(await ask('workspaceGit:removeWorktree', { workspacePath: repository.path, worktreePath })).toMatchObject({ status: 200 })
    // `--contains` lists refs that reach the commit, and each line starts with the hash a ref
    // points to. A match shows that the commit has arrived and that a ref protects it from git's
    // cleanup.
    for (const { place, commit } of commits)
      expect(repository.git('-C', place, 'for-each-ref', '--contains', commit)).toContain(commit)
  })

  it('leaves behind what was committed in submodules that only it had', async () => {
    const [origin, inner, pushed] = [createBranches(), createTestRepository(), createTestRepository()]
    allowSubmodules()
    for (const [name, { path }] of Object.entries({ 'libs/inner': inner, pushed }))
      origin.git('submodule', '--quiet', 'add', `file://${path}`, name)
    origin.commit({})
    // Git clones without submodules unless told otherwise.
    const repository = createTestFolder('clone')
    repository.git('clone', '--quiet', origin.path, '.')
    // The clone has no copy of either submodule, so their data first arrives with this worktree
    // and would disappear with it.
    const worktreePath = (await setUp(repository, { useWorktree: true, createBranchName: 'topic' })).worktreePath!
    const inWorktree = (place: string, ...args: string[]) => repository.git('-C', join(worktreePath, place), ...args)
    inWorktree('libs/inner', 'commit', '--quiet', '--allow-empty', '--message', 'Own')
    // Records the submodule's new commit on topic, which from then on refers to something that
    // exists in this worktree alone.
    inWorktree('', 'commit', '--quiet', '--all', '--message', 'Take it')
    expect(await ask('workspaceGit:removeWorktree', { workspacePath: repository.path, worktreePath })).toMatchObject({ status: 200 })
    // `libs/inner` had a commit of its own and was kept. `pushed` had nothing that its address
    // lacks, so no copy of it remains.
    expect(readdirSync(join(repository.path, '.git/modules'))).toEqual(['libs'])
    repository.git('merge', '--quiet', 'topic')
    // `Own` was not pushed to the address of `inner`, so this update succeeds because it finds the
    // kept copy.
    repository.git('submodule', '--quiet', 'update', '--init')
    expect(repository.git('-C', 'libs/inner', 'log', '-1', '--format=%s')).toBe('Own\n')
  })

  it('that was deleted by hand comes back with what was committed there', async () => {
    const repository = createBranches()
    const { worktreePath } = await setUp(repository, { useWorktree: true, createBranchName: 'topic' })
    rmSync(worktreePath!, { recursive: true })
    // Git still has the worktree on record after its folder is gone, and that record is what it
    // can be brought back from.
    expect((await worktreesOf(repository))[1]).toMatchObject({ branch: 'topic', isMissing: true })
    expect((await ask('workspaceGit:getStatus', { workspacePath: worktreePath! })).message).toMatch(/does not exist$/)
    // No branch is named here. The worktree returns to the same path on topic, the branch it was
    // on, so its commits are there again.
    expect(await setUp(repository, { useWorktree: true, conversationWorktreePath: worktreePath! })).toMatchObject({ success: true, worktreePath, branch: 'topic', didCreateWorktree: true, didCreateBranch: false })
    rmSync(worktreePath!, { recursive: true })
    // Removing a worktree whose folder is already gone also succeeds, and clears the record.
    expect((await ask('workspaceGit:removeWorktree', { workspacePath: repository.path, worktreePath: worktreePath! })).status).toBe(200)
    expect(await worktreesOf(repository)).toHaveLength(1)
  })

  it('is only used when it belongs to the repository and holds the folder', async () => {
    const [repository, other] = [createBranches(), createBranches()]
    expect(await setUp(repository, { useWorktree: true, conversationWorktreePath: other.path, targetBranch: 'dev' })).toMatchObject({ success: false, message: expect.stringMatching(/not a worktree of this repository$/) })
    // The other repository has a branch dev too, so a switch would have worked there. That it is
    // still on main shows that the worktree is checked before anything is changed.
    expect(other.git('branch', '--show-current')).toBe('main\n')
    // The folder is not committed, so a new worktree does not contain it. The setup fails after
    // the worktree was made, and the answer still reports that worktree and its branch.
    repository.put('later/file.txt', 'x')
    expect(await setUp(repository, { useWorktree: true, createBranchName: 'topic' }, 'later')).toMatchObject({ success: false, errorCode: 'workspace_missing', didCreateWorktree: true, branch: 'topic' })
  })
})
