import type { SeenFiles, WorkspaceGitFileDiff, WorkspaceGitFileEntry, WorkspaceGitLineSelection, WorkspaceGitOperation, WorkspaceGitStatus } from '#shared/git/workspaceGit.ts'
import type { Result } from '#ui/core/result.ts'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { translateDesktopError } from '#ui/core/i18n/desktopErrors.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useKeyedState } from '#ui/core/keyedState.ts'
import { tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { requestWorkspaceGit } from './requestWorkspaceGit.ts'

export type DiffSection = 'unstaged' | 'staged'
/** A run of changed lines, or the lines that are selected. */
export type ChangedPart = { hunkIndex: number } | { selection: WorkspaceGitLineSelection }
export type PartAction = 'stage' | 'unstage' | 'revert'

/** Steps that are not begun a second time while they run, and what git or a hook said when it refused the last one. They belong to the folder: the panel may be closed meanwhile. */
const useSteps = (folder: string) => useKeyedState(`agentMode.gitSteps:${folder}`, () => ({ commit: false, push: false, refusal: '' }))

const mayStage = ({ hasUnstagedChanges, isUntracked }: WorkspaceGitFileEntry) => hasUnstagedChanges || isUntracked

/** What has changed in a folder, one of its files in full, and all that git can do with it. */
export function useFolderChanges(folder: () => string) {
  const status = shallowRef<WorkspaceGitStatus>()
  const problem = ref<string>()
  const repoPath = ref<string>()
  /** The user has closed the file: none is shown until another one is opened. */
  let isFileClosed = false
  const diff = shallowRef<WorkspaceGitFileDiff>()
  /** The versions of the files that the user has seen. For the open file that is the version whose lines are shown, which may be older or newer than the list. */
  const seen = computed<SeenFiles>(() => ({ ...status.value?.seen, ...diff.value?.mark !== undefined && { [diff.value.repoPath]: diff.value.mark } }))
  const steps = computed(() => useSteps(folder()).value)
  /** Lines are selected or commented on: their file stays as it is shown. */
  const isHeld = ref(false)
  const files = computed(() => status.value?.files ?? [])
  /** The files that are staged and unstaged all at once. A conflict is staged by itself once it is solved, a repository inside this one ("app/") never. */
  const plainFiles = computed(() => files.value.filter(file => !file.isConflicted && !file.repoPath.endsWith('/')))
  /** The list may not show them as staged yet when the user commits. */
  const stagingPaths = new Set<string>()
  let lastDiff = 0

  async function readDiff(): Promise<void> {
    const request = ++lastDiff
    const wanted = repoPath.value
    const answer = wanted === undefined ? undefined : await requestWorkspaceGit('workspaceGit:getFileDiff', { workspacePath: folder(), repoPath: wanted })
    if (request !== lastDiff || (isHeld.value && wanted !== undefined && diff.value?.repoPath === wanted))
      return
    diff.value = answer?.isOk ? answer.value : undefined
    if (answer?.isErr)
      problem.value = answer.error.message
  }

  async function readStatus(): Promise<void> {
    const workspacePath = folder()
    const answer = await requestWorkspaceGit('workspaceGit:getStatus', { workspacePath })
    if (workspacePath !== folder())
      return
    problem.value = answer.isErr ? translateDesktopError(answer.error.message) : undefined
    if (answer.isErr)
      return
    status.value = answer.value
    if (!isFileClosed && !files.value.some(file => file.repoPath === repoPath.value)) {
      repoPath.value = files.value[0]?.repoPath
      isHeld.value = false
    }
    await readDiff()
  }

  let reading: Promise<void> | undefined
  let isAskedAgain = false
  /** Reads the status once at a time. A call meanwhile leads to one more reading afterwards. */
  function refresh(): Promise<void> {
    isAskedAgain = true
    return reading ??= (async () => {
      while (isAskedAgain) {
        isAskedAgain = false
        await readStatus()
      }
    })().finally(() => (reading = undefined))
  }

  function open(path: string): void {
    isHeld.value = isFileClosed = false
    repoPath.value = path
    void readDiff()
  }

  function closeFile(): void {
    isFileClosed = true
    repoPath.value = undefined
    isHeld.value = false
    void readDiff()
  }

  watch(folder, () => {
    status.value = diff.value = repoPath.value = problem.value = undefined
    isHeld.value = isFileClosed = false
    void refresh()
  }, { immediate: true })
  watch(isHeld, isHeld => isHeld || void refresh())

  /** Tells when git has failed, and shows what has changed in any case. */
  async function run(failure: string, work: Promise<Result<unknown>>, repoPaths: string[] = []): Promise<void> {
    repoPaths.forEach(path => stagingPaths.add(path))
    const done = await work
    if (done.isErr)
      useAppToast().add({ severity: 'error', summary: t(`agentMode.git.${failure}`), detail: done.error.message, life: 8000 })
    await refresh()
    repoPaths.forEach(path => stagingPaths.delete(path))
  }

  const operate = (operation: Omit<WorkspaceGitOperation, 'workspacePath'>) =>
    run('operationFailed', requestWorkspaceGit('workspaceGit:applyOperation', { workspacePath: folder(), ...operation }), [operation.repoPath])
  const move = (channel: 'workspaceGit:batchStage' | 'workspaceGit:batchUnstage', failure: string, moved: WorkspaceGitFileEntry[]) => {
    const repoPaths = moved.map(file => file.repoPath)
    return run(failure, requestWorkspaceGit(channel, { workspacePath: folder(), repoPaths }), repoPaths)
  }

  let isClosed = false
  onScopeDispose(() => isClosed = true)

  /** Answers nothing when git refuses the step, or it is running already. */
  async function takeStep<T>(step: 'commit' | 'push', work: () => Promise<Result<T>>): Promise<T | undefined> {
    const current = steps.value
    if (current[step])
      return undefined
    Object.assign(current, { [step]: true, refusal: '' })
    const done = await work()
    current[step] = false
    if (done.isErr) {
      current.refusal = translateDesktopError(done.error.message)
      if (isClosed || steps.value !== current)
        tellError(t(`agentMode.git.${step}Failed`))
    }
    await refresh()
    return done.isOk ? done.value : undefined
  }

  /** The files that the user has staged. A commit with others would hold what an agent or a terminal has staged unseen. */
  function stagedFiles(): SeenFiles {
    const staged = new Set(files.value.filter(file => file.hasStagedChanges).map(file => file.repoPath))
    return Object.fromEntries(Object.entries(seen.value).filter(([path]) => staged.has(path) || stagingPaths.has(path)))
  }

  /** Answers whether it is done. */
  async function commit(message: string, stageAll: boolean): Promise<boolean> {
    const done = await takeStep(
      'commit',
      () => requestWorkspaceGit('workspaceGit:commit', {
        workspacePath: folder(),
        message,
        stageAll,
        seen: stageAll ? seen.value : stagedFiles(),
        branch: status.value?.branch,
      }),
    )
    if (done?.success)
      useAppToast().add({ severity: 'success', summary: t('agentMode.git.committed'), detail: t('agentMode.git.committedDetail'), life: 2500 })
    return done?.success === true
  }

  async function pushCommits(): Promise<void> {
    const pushed = await takeStep(
      'push',
      () => requestWorkspaceGit('workspaceGit:push', { workspacePath: folder(), setUpstream: !status.value?.upstream, branch: status.value?.branch }),
    )
    if (pushed?.success)
      useAppToast().add({ severity: 'success', summary: t('agentMode.git.pushed'), detail: `${pushed.branch} → ${pushed.remote}`, life: 2500 })
  }

  return {
    status,
    files,
    plainFiles,
    problem,
    repoPath,
    diff,
    seen,
    steps,
    isHeld,
    refresh,
    open,
    closeFile,
    stageFile: (file: WorkspaceGitFileEntry) => mayStage(file) && operate({ kind: 'stageFile', repoPath: file.repoPath }),
    // Unstaging a conflict would make git forget its other side.
    unstageFile: (file: WorkspaceGitFileEntry) => file.hasStagedChanges && !file.isConflicted && operate({ kind: 'unstageFile', repoPath: file.repoPath }),
    revertFile: (file: WorkspaceGitFileEntry, seen: SeenFiles) => operate({ kind: 'revertFile', repoPath: file.repoPath, seen }),
    /** Changes a part of a file as it was shown. Refused when the file has changed since. */
    changePart: (shown: WorkspaceGitFileDiff, section: DiffSection, action: PartAction, part: ChangedPart) =>
      operate({ kind: `${action}${'hunkIndex' in part ? 'Hunk' : 'Selection'}`, repoPath: shown.repoPath, shownDiff: shown[section].diff, ...part }),
    async toggleAll(): Promise<void> {
      const unstaged = plainFiles.value.filter(mayStage)
      if (unstaged.length > 0)
        await move('workspaceGit:batchStage', 'stageAllFailed', unstaged)
      else if (plainFiles.value.length > 0)
        await move('workspaceGit:batchUnstage', 'unstageAllFailed', plainFiles.value)
    },
    revertAll: (seen: SeenFiles) => run('revertAllFailed', requestWorkspaceGit('workspaceGit:revertAll', { workspacePath: folder(), seen })),
    commit,
    /** Stops a commit or a push, which a hook or a server may hold up without end. */
    stopCommit: async () => void await requestWorkspaceGit('workspaceGit:stopCommit', { workspacePath: folder() }),
    pushCommits,
  }
}

export type FolderChanges = ReturnType<typeof useFolderChanges>
