/*
 * Runs prepareWorkspace with the real branch draft against a fake desktop process, whose answers
 * depend on a few variables that a test changes as it goes. Requests to change the repository are
 * recorded in `setups` and requests to stop in `stopped`, and most expectations read these lists.
 * The variables are reset before each test, but a draft belongs to its split id, so the tests use
 * different ids. A usual test reads the repository, makes a choice on the draft, then prepares a
 * prompt.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { useStreamingFlag } from '#ui/core/conversations/streamingFlag.ts'
import { rememberFolder } from '../agents/lastChoices.ts'
import { askAboutUncommittedChanges, askToRestoreWorktree } from './askAboutBranch.ts'
import { prepareWorkspace } from './prepareWorkspace.ts'
import { useBranchDraft } from './useBranchDraft.ts'

// The global is read at each call, so the stub that beforeEach installs later is the one found.
vi.mock('#ui/core/desktop.ts', async original => ({ ...await original<object>(), requireDesktopApi: () => globalThis.desktopApi }))
// With no available splits a draft begins without saved git state; it gets one from an earlier
// prepare or from the test itself.
vi.mock('#ui/chat/session/activeTextConversationSession.ts', () => ({ useActiveTextConversationSession: () => ({ activeConversation: { id: 'c' }, availableSplits: [], visibleSplits: [] }) }))
vi.mock('../session/keepOnSplit.ts', () => ({ keepOnSplit: vi.fn() }))
// Unless a test queues an answer, both questions yield undefined, which prepareWorkspace takes as
// a refusal.
vi.mock('./askAboutBranch.ts', () => ({ askAboutUncommittedChanges: vi.fn(), askToRestoreWorktree: vi.fn() }))

const TREE = '/work/.vorn/worktrees/calm-fox'
let isDirty: boolean
/**
 * Folders whose state cannot be read. A successful setup empties the list, as if the worktree were
 * back on disk.
 */
let missing: string[]
/** Git has forgotten the worktree, and its branch is deleted. */
let isMerged: boolean
/** What was to be changed, in order. */
let setups: any[]
/** The user stops the prompt while git is at work. */
let stopper: AbortController | undefined
let stopped: unknown[]

beforeEach(() => {
  [isDirty, isMerged, missing, setups, stopped, stopper] = [false, false, [], [], [], undefined]
  rememberFolder('/work')
  const answers: Record<string, (request: any) => object | undefined> = {
    'workspaceGit:getAgentModeState': ({ workspacePath }) => missing.includes(workspacePath)
      ? undefined
      : { isGitRepository: true, workspacePath, gitRoot: '/work', treeRoot: workspacePath, currentBranch: workspacePath === TREE ? 'topic' : 'main', headSha: 'abc', branches: ['main', 'dev'], forgottenStashes: [] },
    'workspaceGit:listWorktrees': () => ({ worktrees: [{ path: '/work', isMissing: false }, ...isMerged ? [] : [{ path: TREE, isMissing: missing.includes(TREE) }]] }),
    'workspaceGit:stopSetup': request => ({ count: stopped.push(request) }),
    'workspaceGit:applyAgentModeSetup': (request) => {
      // Recorded before the check for uncommitted changes, so an attempt that is turned back
      // counts as well.
      setups.push(request)
      // The abort comes before the answer, while apply still listens to the signal; later it would
      // send no stopSetup.
      stopper?.abort()
      if (isDirty && !request.dirtyResolution)
        return { success: false, requiresDirtyResolution: true }
      missing = []
      const worktreePath = request.useWorktree ? TREE : null
      return { success: true, requiresDirtyResolution: false, effectiveWorkspacePath: worktreePath ?? request.workspacePath, gitRoot: '/work', branch: request.createBranchName ?? request.targetBranch, commitSha: 'def', worktreePath, didSwitchBranch: true, didCreateBranch: false }
    },
  }
  vi.stubGlobal('desktopApi', { sendAndReceive: async (channel: string, request: unknown) => {
    const data = answers[channel]!(request)
    // An undefined answer becomes a failed status, which requestWorkspaceGit turns into an error
    // result.
    return data ? { status: 200, data } : { status: 500, message: 'The folder does not exist' }
  } })
})

/**
 * isFirst is always true here, so setUp never refuses a worktree because of the agent.
 */
const prepare = (splitId: string, workspacePath = '/work') => prepareWorkspace({ splitId, agentId: 'claude', workspacePath, isFirst: true, signal: (stopper ?? new AbortController()).signal })

async function choose(splitId: string, branch: string) {
  const draft = useBranchDraft(splitId)
  // Must come before the choice: the first reading of a repository clears the draft, and a branch
  // chosen earlier would be lost.
  await draft.refresh('/work')
  draft.chosenBranch = branch
  return draft
}

it('follows the branch that is there, and switches only once and when it is told to', async () => {
  expect(await prepare('a')).toEqual({ workspacePath: '/work', gitStamp: { gitRoot: '/work', workspacePath: '/work', branch: 'main', commitSha: 'abc' } })
  expect(setups).toEqual([])
  await choose('a', 'dev')
  expect(await prepare('a')).toMatchObject({ gitStamp: { branch: 'dev', commitSha: 'def' } })
  // The first setup cleared the choice, so this prompt finds nothing to change.
  await prepare('a')
  expect(setups).toMatchObject([{ workspacePath: '/work', targetBranch: 'dev' }])
  // The fake goes on reporting 'main' as current, so this choice needs no setup, yet setUp still
  // has to clear it.
  const draft = await choose('a', 'main')
  await prepare('a')
  expect(draft.chosenBranch).toBeNull()
})

it('changes nothing until the user has said what becomes of uncommitted changes', async () => {
  isDirty = true
  const draft = await choose('b', 'dev')
  expect(await prepare('b')).toBeUndefined()
  expect(draft.chosenBranch).toBe('dev')
  vi.mocked(askAboutUncommittedChanges).mockResolvedValueOnce('stash')
  expect(await prepare('b')).toMatchObject({ gitStamp: { branch: 'dev' } })
  // The refused prompt made one attempt. The second made two: one that was turned back, and one
  // with the answer 'stash'.
  expect(setups.map(({ dirtyResolution }) => dirtyResolution)).toEqual([undefined, undefined, 'stash'])
})

it('ends a hook that holds up the branch when the prompt is stopped', async () => {
  await choose('f', 'dev')
  stopper = new AbortController()
  // Does not reject: the fake setup still succeeds, and the signal is not checked again after it.
  await prepare('f')
  // The stop carries the same request as the setup that it ends.
  expect(stopped).toEqual(setups)
  expect(stopped).toHaveLength(1)
})

it('takes no branch away from another agent that works in the same tree', async () => {
  // Notes '/work' as the tree of this split; without that its streaming flag would not stand in
  // the way of 'c'.
  await prepare('busy')
  const isBusy = useStreamingFlag('busy')
  isBusy.value = true
  onTestFinished(() => void (isBusy.value = false))
  await choose('c', 'dev')
  await expect(prepare('c')).rejects.toThrow()
  expect(setups).toEqual([])
  isBusy.value = false
  // The refusal came before the draft was cleared, so the choice of 'dev' still stands and now
  // goes through.
  await prepare('c')
  expect(setups).toHaveLength(1)
})

it('makes a worktree once, and asks before it makes one again that was deleted', async () => {
  const draft = await choose('d', 'main')
  draft.setUseWorktree(true)
  expect(await prepare('d')).toMatchObject({ workspacePath: TREE })
  // The worktree is listed and present, and the draft is empty again, so no second setup follows.
  expect(await prepare('d', TREE)).toMatchObject({ workspacePath: TREE })
  expect(setups).toMatchObject([{ useWorktree: true, createBranchName: expect.stringMatching(/^vorn\//) }])
  missing = [TREE]
  expect(await prepare('d', TREE)).toBeUndefined()
  expect(setups).toHaveLength(1)
  vi.mocked(askToRestoreWorktree).mockResolvedValueOnce(true)
  expect(await prepare('d', TREE)).toMatchObject({ workspacePath: TREE })
  // Git still lists the worktree, so the request names no branch to go on from.
  expect(setups[1]).toEqual({ workspacePath: '/work', useWorktree: true, conversationWorktreePath: TREE })
})

it('goes on in a new worktree once the old one was merged and deleted with its branch', async () => {
  const draft = await choose('e', 'main')
  draft.setUseWorktree(true)
  await prepare('e')
  missing = [TREE]
  isMerged = true
  vi.mocked(askToRestoreWorktree).mockResolvedValueOnce(true)
  await prepare('e', TREE)
  // The branch drawn for the first worktree is not among 'main' and 'dev', hence hasBranch is
  // false and no targetBranch is sent.
  expect(askToRestoreWorktree).toHaveBeenLastCalledWith(expect.objectContaining({ path: TREE, hasBranch: false }))
  expect(setups[1]).toEqual({ workspacePath: '/work', useWorktree: true, conversationWorktreePath: TREE })
})

// The title of a case also serves as its split id, which gives each case a draft of its own.
it.each([
  ['makes the copy of a chat in a worktree of the program\'s one of its own, with the same commits', TREE, false, [{ useWorktree: true, targetBranch: 'dev', createBranchName: expect.stringMatching(/^vorn\//) }]],
  ['leaves the copy in a worktree of the user\'s where it is', '/mine', false, []],
  ['lets the user have the copy work in the folder itself, on the branch that is there', TREE, true, []],
])('%s', async (splitId, workspacePath, isSwitchedOff, expected) => {
  const draft = useBranchDraft(splitId)
  // A folder inside a worktree but no worktreePath is what marks a copied split.
  draft.saved = { gitRoot: '/work', workspacePath, branch: 'dev', useWorktree: true }
  await draft.refresh('/work')
  // Switching off must also drop the chosen 'dev', or '/work' itself would be switched to it.
  if (isSwitchedOff)
    draft.setUseWorktree(false)
  await prepare(splitId)
  expect(setups).toMatchObject(expected)
})
