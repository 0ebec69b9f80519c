/*
 * Answers git and file list requests by channel name: the request's required fields are checked,
 * the matching operation runs and its result is packed. Work that changes a working tree waits in
 * a queue kept for that tree, while reads and pushes start at once. Commits and pushes of a folder
 * share one stop signal, and setups have their own, so stopping a commit leaves a setup running. A
 * git failure becomes an answer with status 500, whereas a failed file listing rejects.
 */
import type { ThreadService, ThreadSurroundings } from '#main/threads/threadService.ts'
import type { WorkspaceFilesRequests } from '#shared/channels/workspaceFiles.ts'
import type { WorkspaceGitAnswer, WorkspaceGitCommitRequest, WorkspaceGitCommitResult, WorkspaceGitDone, WorkspaceGitPushRequest, WorkspaceGitPushResult, WorkspaceGitRequests } from '#shared/channels/workspaceGit.ts'
import type { WorkspaceGitAgentModeSetupRequest } from '#shared/git/workspaceGit.ts'
import pLimit from 'p-limit'
import { packValue } from '#shared/bridgeFrames.ts'
import { getAgentModeState } from './branches.ts'
import { commitChanges, pushChanges } from './commits.ts'
import { getFileDiff } from './fileDiff.ts'
import { applyOperation, moveFiles, revertAll } from './fileOperations.ts'
import { openGitFolder } from './gitFolder.ts'
import { GitError } from './runGit.ts'
import { changesAside } from './stash.ts'
import { switchBranch } from './switchBranch.ts'
import { listWorkspaceFiles } from './workspaceFiles.ts'
import { getWorkspaceStatus } from './workspaceStatus.ts'
import { listWorktrees, removeWorktree } from './worktrees.ts'

type GitRequests = WorkspaceGitRequests & WorkspaceFilesRequests

/** Answers come packed, since lists and diffs may be large. */
export interface GitFunctions { answer: (channel: keyof GitRequests, request: unknown) => Uint8Array<ArrayBuffer> }

/**
 * Ties each git channel to a handler that resolves to the bare data of its answer; `answerGit`
 * adds the status. A channel without a handler fails the type check.
 */
type Operations = {
  [C in keyof WorkspaceGitRequests]: (request: Parameters<WorkspaceGitRequests[C]>[0]) => Promise<NonNullable<ReturnType<WorkspaceGitRequests[C]>['data']>>
}

/** What a request must name, in this order. */
const REQUIRED: { [C in keyof GitRequests]?: string[] } = {
  'workspaceGit:getFileDiff': ['workspacePath', 'repoPath'],
  'workspaceGit:applyOperation': ['workspacePath', 'repoPath'],
  'workspaceGit:restoreStash': ['workspacePath', 'stash'],
  'workspaceGit:removeWorktree': ['workspacePath', 'worktreePath'],
}

function checkRequest(channel: keyof GitRequests, request: unknown): void {
  // Channels without an entry need only `workspacePath`. Restoring a stash with just a
  // `workspacePath` passes the first name and throws "stash is required" at the second. A missing
  // request fails at its first name.
  for (const name of REQUIRED[channel] ?? ['workspacePath']) {
    const value = (request as Record<string, unknown> | undefined)?.[name]
    if (typeof value !== 'string' || !value.trim())
      throw new Error(`${name} is required`)
  }
}

/** Requests for the same tree wait for each other. A new worktree goes by its branch: nobody in the folder waits for its hooks. */
function treeOf({ workspacePath, useWorktree, conversationWorktreePath, createBranchName }: WorkspaceGitAgentModeSetupRequest): string {
  // With `useWorktree`, an existing worktree's path wins over a new branch's name. Without it the
  // key is `workspacePath`, even when a branch name is given.
  return (useWorktree && (conversationWorktreePath || createBranchName)) || workspacePath
}

/** The user's hooks may never end: `stop` ends all that run in a folder. */
function createStops() {
  const stops = new Map<string, AbortController>()
  return {
    signalFor(folder: string): AbortSignal {
      // Work in the same folder shares one controller until it is stopped, so a single stop
      // reaches all of it.
      const stop = stops.get(folder) ?? new AbortController()
      stops.set(folder, stop)
      return stop.signal
    },
    async stop(folder: string): Promise<WorkspaceGitDone> {
      stops.get(folder)?.abort()
      // An aborted controller stays aborted: if it were kept, every later request for the folder
      // would be stopped at its start.
      stops.delete(folder)
      return { success: true }
    },
  }
}

const done = async (work: Promise<void>): Promise<WorkspaceGitDone> => work.then(() => ({ success: true }))

export function createService({ log }: ThreadSurroundings): ThreadService<GitFunctions> {
  const pushes = new AbortController()
  const [commits, setups] = [createStops(), createStops()]
  const turns = new Map<string, ReturnType<typeof pLimit>>()

  /** Git refuses to change a working tree from two sides, and the second change may build on the first. */
  function inTurn<T>(workspacePath: string, work: () => Promise<T>): Promise<T> {
    // A limit of one runs the work in order of arrival, and a failure does not hold up what
    // follows. Keys are compared as plain strings.
    const turn = turns.get(workspacePath) ?? pLimit(1)
    turns.set(workspacePath, turn)
    return turn(work)
  }

  async function commit(request: WorkspaceGitCommitRequest): Promise<WorkspaceGitCommitResult> {
    const { workspacePath } = request
    // Taken before the commit queues, so that a stop also reaches one that is still waiting.
    const signal = commits.signalFor(workspacePath)
    const left = Promise.withResolvers<never>()
    const leave = () => left.reject(signal.reason)
    // A commit that still waits for its turn is simply given up.
    signal.addEventListener('abort', leave)
    try {
      // A stop during the wait settles the race at once. The queued work still gets its turn
      // later, but `commitChanges` then throws at its first line, before touching the repository.
      await Promise.race([left.promise, inTurn(workspacePath, () => {
        // From here on only `commitChanges` decides the outcome: a stop may come after the commit
        // was made, and then the answer must still be success.
        signal.removeEventListener('abort', leave)
        return commitChanges(request, signal)
      })])
      return { success: true }
    }
    catch (error) {
      if (signal.aborted)
        return { success: false }
      throw error
    }
  }

  /** A server, a hook or the question for a password may hold up a push without end. */
  async function push(request: WorkspaceGitPushRequest): Promise<WorkspaceGitPushResult> {
    const signal = commits.signalFor(request.workspacePath)
    try {
      // Either signal ends the push: the folder's own, or the one for all pushes when the service
      // stops.
      return await pushChanges(request, AbortSignal.any([pushes.signal, signal]))
    }
    catch (error) {
      // Only a stop of this folder gives the quiet answer. When the service stops, the error goes
      // on and becomes a status 500.
      if (signal.aborted)
        return { success: false, remote: '', branch: '', summary: '' }
      throw error
    }
  }

  const operations: Operations = {
    'workspaceGit:getStatus': ({ workspacePath }) => getWorkspaceStatus(workspacePath),
    'workspaceGit:getAgentModeState': ({ workspacePath }) => getAgentModeState(workspacePath),
    'workspaceGit:getFileDiff': ({ workspacePath, repoPath }) => getFileDiff(workspacePath, repoPath),
    'workspaceGit:applyOperation': request => inTurn(request.workspacePath, () => done(applyOperation(request))),
    'workspaceGit:applyAgentModeSetup': (request) => {
      // The signal and the turn use the same key, and `stopSetup` works it out again from its own
      // request, so that must carry the same fields.
      const signal = setups.signalFor(treeOf(request))
      return inTurn(treeOf(request), () => switchBranch(request, signal))
    },
    'workspaceGit:stopSetup': request => setups.stop(treeOf(request)),
    'workspaceGit:batchStage': ({ workspacePath, repoPaths }) => inTurn(workspacePath, () => done(moveFiles(workspacePath, repoPaths, true))),
    'workspaceGit:batchUnstage': ({ workspacePath, repoPaths }) => inTurn(workspacePath, () => done(moveFiles(workspacePath, repoPaths, false))),
    'workspaceGit:commit': commit,
    'workspaceGit:stopCommit': ({ workspacePath }) => commits.stop(workspacePath),
    'workspaceGit:revertAll': ({ workspacePath, seen }) => inTurn(workspacePath, () => done(revertAll(workspacePath, seen))),
    'workspaceGit:push': push,
    'workspaceGit:restoreStash': ({ workspacePath, stash }) =>
      inTurn(workspacePath, async () => changesAside((await openGitFolder(workspacePath)).gitRoot, stash).bringBack()),
    'workspaceGit:listWorktrees': async ({ workspacePath }) => ({ worktrees: await listWorktrees((await openGitFolder(workspacePath)).gitRoot) }),
    'workspaceGit:removeWorktree': request => inTurn(request.workspacePath, () => done(removeWorktree(request))),
  }

  async function answerGit(channel: keyof WorkspaceGitRequests, request: unknown): Promise<WorkspaceGitAnswer<unknown>> {
    try {
      // Inside the `try`, so that a missing field is also answered with status 500 instead of a
      // rejection.
      checkRequest(channel, request)
      return { status: 200, data: await operations[channel](request as never) }
    }
    catch (error) {
      const { message } = error as Error
      log.warn(`${channel} failed:`, message)
      return { status: 500, message: message.trim() || 'Workspace Git operation failed', ...(error instanceof GitError && { details: error.details }) }
    }
  }

  return {
    async answer(channel, request) {
      if (channel !== 'workspaceFiles:listFiles')
        return packValue(await answerGit(channel, request))
      checkRequest(channel, request)
      const { workspacePath, maxFiles } = request as Parameters<WorkspaceFilesRequests[typeof channel]>[0]
      return packValue(await listWorkspaceFiles(workspacePath, maxFiles))
    },
    /** Ends a push, which may hang on the network, and waits for all that changes files here. */
    async stop() {
      pushes.abort()
      // An empty task at the end of each queue finishes only after all the work queued before it,
      // whether that succeeded or failed. Running commits and setups are thus waited for, not
      // aborted.
      await Promise.all([...turns.values()].map(turn => turn(() => {})))
    },
  }
}
