import type { WorkspaceGitAgentModeSetupRequest, WorkspaceGitAgentModeState } from '#shared/git/workspaceGit.ts'
import type { ChatSplitExtras } from '#ui/data/schema/chatSplitExtras.ts'
import { computed, ref, shallowRef, watch } from 'vue'
import { z } from 'zod'
import { withoutOwnWorktree } from '#shared/git/ownWorktree.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { defineScopedStore } from '#ui/chat/split/scopedStore.ts'
import { draftOwner } from '#ui/chat/split/useStoredPrompt.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'
import { drawBranchName } from './branchNames.ts'
import { requestWorkspaceGit } from './requestWorkspaceGit.ts'

export type AgentModeGitState = NonNullable<ChatSplitExtras['agentModeGitState']>

/** What the desktop process is to change before a prompt. */
export type BranchChanges = Pick<WorkspaceGitAgentModeSetupRequest, 'targetBranch' | 'createBranchName' | 'useWorktree' | 'conversationWorktreePath'>

const storedWish = z.object({ gitRoot: z.string(), chosenBranch: z.string().nullable(), newBranch: z.string(), useWorktree: z.boolean() })

/** On which branch a split's agent works, and what the user wants changed with the next prompt. Nothing is switched before. */
export const useBranchDraft = defineScopedStore((splitId: string) => {
  const split = useActiveTextConversationSession().availableSplits.find(({ id }) => id === splitId)
  /** The split's branch and folder as the last prompt left them. */
  const saved = shallowRef<AgentModeGitState | null>(split?.extras?.agentModeGitState ?? null)
  const repository = shallowRef<WorkspaceGitAgentModeState | null>(null)
  const problem = ref<string | null>(null)
  const chosenBranch = ref<string | null>(null)
  /** The name of a branch to create. A new worktree always needs one. */
  const newBranch = ref('')
  const useWorktree = ref(false)
  let lastRequest = 0
  let lastRoot: string | null | undefined

  function clear(): void {
    chosenBranch.value = null
    newBranch.value = ''
    useWorktree.value = false
  }

  const wish = computed(() => chosenBranch.value || newBranch.value || useWorktree.value
    ? JSON.stringify({ gitRoot: lastRoot, chosenBranch: chosenBranch.value, newBranch: newBranch.value, useWorktree: useWorktree.value })
    : undefined)
  /** A saved split goes on owning its draft while another conversation shows: its prompt may just be on its way. */
  const owner = computed<string | undefined>(before => draftOwner(splitId) ?? (before === splitId ? splitId : undefined))
  // The chosen branch is kept with the draft of the prompt for which it was chosen.
  watch([owner, wish], ([now, text], [before]) => {
    if (now === undefined)
      return
    const draft = useDraft(() => `branch:${now}`)
    if (before && before !== now)
      useDraft(() => `branch:${before}`).value = undefined
    if (before || text) {
      draft.value = text
      return
    }
    const kept = storedWish.safeParse(tryParseJson(draft.value)).data
    if (kept) {
      lastRoot = kept.gitRoot;
      [chosenBranch.value, newBranch.value, useWorktree.value] = [kept.chosenBranch, kept.newBranch, kept.useWorktree]
    }
  }, { immediate: true, flush: 'sync' })

  const ownWorktree = computed(() => saved.value?.gitRoot === repository.value?.gitRoot ? saved.value?.worktreePath ?? undefined : undefined)

  /** The branch in whose worktree the original of a copied split works. The copy's own worktree begins there. */
  const copiedBranch = computed(() => {
    const { workspacePath, worktreePath, branch } = saved.value ?? {}
    return worktreePath || !workspacePath || withoutOwnWorktree(workspacePath) === workspacePath ? undefined : branch
  })

  function setUseWorktree(isOn: boolean): void {
    useWorktree.value = isOn
    newBranch.value = isOn && !ownWorktree.value ? drawBranchName(repository.value?.branches ?? []) : ''
    // Else the user's own folder would be switched to that branch.
    if (!isOn && chosenBranch.value === copiedBranch.value)
      chosenBranch.value = null
  }

  /** The copy of a split that worked in a worktree goes on in another one: the user's folder is to stay as it is. */
  function separateCopy({ gitRoot, branches }: WorkspaceGitAgentModeState): void {
    if (copiedBranch.value === undefined || saved.value?.gitRoot !== gitRoot)
      return
    setUseWorktree(true)
    chosenBranch.value = branches.find(name => name === copiedBranch.value) ?? null
  }

  /** Reads the folder's repository. Answers nothing when that fails; `problem` says why. The user's choice stays as long as the repository does. */
  async function refresh(workspacePath: string | null): Promise<WorkspaceGitAgentModeState | null> {
    const request = ++lastRequest
    const answer = workspacePath ? await requestWorkspaceGit('workspaceGit:getAgentModeState', { workspacePath }) : undefined
    const read = answer?.isOk ? answer.value : null
    if (request !== lastRequest)
      return read
    repository.value = read
    problem.value = answer?.isErr ? answer.error.message : null
    // When a draft is restored, a new conversation has no folder yet: the choice stays.
    if (read && lastRoot !== read.gitRoot) {
      lastRoot = read.gitRoot
      clear()
      separateCopy(read)
    }
    return read
  }

  const changes = computed<BranchChanges | undefined>(() => {
    const targetBranch = chosenBranch.value && chosenBranch.value !== repository.value?.currentBranch ? chosenBranch.value : undefined
    const createBranchName = newBranch.value || undefined
    if (useWorktree.value)
      return { useWorktree: true, targetBranch, createBranchName, conversationWorktreePath: ownWorktree.value }
    return targetBranch || createBranchName ? { targetBranch, createBranchName } : undefined
  })

  return {
    saved,
    repository,
    problem,
    chosenBranch,
    newBranch,
    useWorktree: computed(() => useWorktree.value),
    setUseWorktree,
    isInWorktree: computed(() => Boolean(repository.value?.treeRoot) && repository.value!.treeRoot !== repository.value!.gitRoot),
    /** What the next prompt changes; nothing when the agent goes on where it is. */
    changes,
    clear,
    refresh,
  }
})

export type BranchDraft = ReturnType<typeof useBranchDraft>
