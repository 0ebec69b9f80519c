/*
 * Runs prompts through a whole agent against a simulated desktop and checks what happens between
 * sending and the first reply: preparing the folder, starting the session and writing the
 * messages. Answers that a test holds back with a deferred promise let it stop the prompt, send
 * another or leave the conversation at a known stage. The checks then look at the requests made,
 * the stored rows and the state on screen.
 */
import { expect, it, vi } from 'vitest'
import { ask, desktop, openAgent } from '#test/agentWorld.ts'
import { cleanupSplitState } from '#ui/chat/session/splitState.ts'
import { provideToasts } from '#ui/core/notices/toast.ts'
import { archiveConversationTexts, fetchConversationTextById } from '#ui/data/conversations/conversationTexts.ts'
import { fetchChatSplitMessages } from '#ui/data/conversations/messages.ts'
import { lastFolder, recentFolders, trustedFolders } from '../agents/lastChoices.ts'
import { useBranchDraft } from '../git/useBranchDraft.ts'

it('works in the worktree that was made for it, also when that was stopped or nobody looks', async () => {
  const { agent, splitId, session } = await openAgent()
  const tree = '/project/.vorn/worktrees/calm-fox'
  // Stands for git's running work and is replaced for each round. The answer below reads the
  // variable at the time of the request, so every request waits for the promise of its own round.
  let made = Promise.withResolvers<void>()
  Object.assign(desktop.answers, {
    'workspaceGit:getAgentModeState': ({ workspacePath }: any) => ({ isGitRepository: true, workspacePath, gitRoot: '/project', treeRoot: workspacePath, currentBranch: 'main', branches: ['main'], forgottenStashes: [] }),
    'workspaceGit:listWorktrees': () => ({ worktrees: [{ path: tree, isMissing: false }] }),
    'workspaceGit:applyAgentModeSetup': () => made.promise.then(() => ({ success: true, effectiveWorkspacePath: tree, gitRoot: '/project', worktreePath: tree })),
  })
  const draft = useBranchDraft(splitId)
  // Resolves only when the prompt has been taken or given up, because returning the promise from
  // an async function waits for it. Whatever is to happen while git works must therefore be
  // scheduled before the call.
  const begin = async (prompt: string) => {
    await draft.refresh('/project')
    draft.setUseWorktree(true)
    const isTaken = agent.sendPrompt({ prompt })
    // The stop must come while git is at work, so the helper makes sure that its request has gone
    // out.
    await vi.waitFor(() => expect(desktop.requests.at(-1)!.channel).toBe('workspaceGit:applyAgentModeSetup'))
    return isTaken
  }
  setTimeout(() => void agent.cancelGeneration(), 500)
  expect(await begin('One')).toBe(false)
  // A prompt stopped this early must leave the conversation unsaved.
  expect(session.activeConversation.isTransient).toBe(true)
  // Git still makes the worktree. The next prompt must not begin in the repository itself, and can be stopped as well.
  setTimeout(() => void agent.cancelGeneration(), 500)
  expect(await agent.sendPrompt({ prompt: 'One' })).toBe(false)
  // Neither stopped prompt may have got as far as a session.
  expect(desktop.asked('createSession')).toEqual([])
  made.resolve()
  // The first prompt is long given up, yet its worktree still becomes the folder of the split once
  // git is done.
  await vi.waitFor(() => expect(agent.setup.workspacePath).toBe(tree))
  // The next chat begins in the repository, not in the worktree.
  await agent.choose({ modeId: 'plan' })
  expect([lastFolder(), recentFolders.value[0], trustedFolders.value.filter(path => path.startsWith(tree))]).toEqual(['/project', '/project', []])

  // A user who goes on to another folder while git makes the worktree stays there.
  made = Promise.withResolvers()
  setTimeout(() => void agent.cancelGeneration(), 500)
  expect(await begin('One')).toBe(false)
  await agent.choose({ workspacePath: '/other' })
  made.resolve()
  // The draft dropping its worktree choice shows that the late answer has arrived. The extra 100
  // ms give a wrong change of folder time to show itself.
  await vi.waitFor(() => expect(draft.useWorktree).toBe(false))
  await new Promise(resolve => setTimeout(resolve, 100))
  expect(agent.setup.workspacePath).toBe('/other')
  await agent.choose({ workspacePath: '/project' })

  made = Promise.withResolvers()
  // Read now, because another conversation is on screen by the time the checks run.
  const { id } = session.activeConversation
  setTimeout(() => {
    session.startTransientConversation({})
    made.resolve()
  }, 500)
  // The user leaves while git works, and the prompt still goes out: the conversation was saved
  // before the folder was prepared.
  expect(await begin('Two')).toBe(true)
  expect(desktop.asked('createSession')).toMatchObject([{ workspacePath: tree }])
  expect((await fetchConversationTextById(id)).unwrap()).toMatchObject({ title: 'Two' })
  // The prompt and its reply; the two stopped attempts with 'One' have left no messages.
  expect(await fetchChatSplitMessages(splitId)).toHaveLength(2)
})

it('keeps the branch that a prompt is to work on until it is sent', async () => {
  const { splitId, session } = await openAgent()
  // The answer below hands out this same array, so removing an entry later changes what git
  // reports from then on.
  const branches = ['main', 'dev']
  desktop.answers['workspaceGit:getAgentModeState'] = ({ workspacePath }) => ({ isGitRepository: true, workspacePath, gitRoot: '/project', treeRoot: workspacePath, currentBranch: 'main', branches, forgottenStashes: [] })
  const setup = desktop.answers['workspaceGit:applyAgentModeSetup'] = vi.fn(() => ({ success: true, effectiveWorkspacePath: '/project', gitRoot: '/project', branch: 'dev', worktreePath: null }))
  const draft = useBranchDraft(splitId)
  await draft.refresh('/project')
  draft.setUseWorktree(true)
  // Remembered to prove that the name itself is carried over and not made anew.
  const { newBranch } = draft

  // As after a reload, the next new conversation has no folder at first.
  session.startTransientConversation({ isAgentMode: true })
  const next = useBranchDraft(session.availableSplits[0]!.id)
  // The refresh without a folder must not discard the kept draft before the one with the folder
  // can use it.
  await next.refresh(null)
  await next.refresh('/project')
  expect(next).toMatchObject({ useWorktree: true, newBranch })
  session.startTransientConversation({})
  // Clears the first split's state, so that the agent opened next has to find the draft without
  // it.
  cleanupSplitState({ chatSplitId: splitId })

  const second = await openAgent()
  await useBranchDraft(second.splitId).refresh('/project')
  await ask(second.agent, 'One')
  // The kept choice must reach git with the first prompt, and only once.
  expect(setup).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ useWorktree: true, createBranchName: newBranch }))
  const saved = useBranchDraft(second.splitId)
  // Sending uses the choice up: the next prompt is not to make another worktree.
  expect(saved.useWorktree).toBe(false)
  saved.chosenBranch = 'dev'
  await second.reopen()
  const reopened = useBranchDraft(second.splitId)
  // A chosen branch that is gone stays chosen: git says so, and the agent must not begin on another one.
  branches.pop()
  // By now 'dev' is missing from the reported branches.
  await reopened.refresh('/project')
  expect(reopened.chosenBranch).toBe('dev')
})

it('lets one stop an agent that does not start', async () => {
  const { agent, splitId } = await openAgent()
  const start = Promise.withResolvers<void>()
  const create = desktop.answers['agents:createSession']!
  // Holds back the session's start but passes the request on to the usual answer afterwards, so
  // the start can still succeed.
  desktop.answers['agents:createSession'] = request => start.promise.then(() => create(request))
  const isTaken = agent.sendPrompt({ prompt: 'One' })
  await vi.waitFor(() => expect(agent.startStage).toBe('starting_session'))
  // The start is still pending here, so the stop must end the prompt without waiting for the
  // desktop's answer.
  await agent.cancelGeneration()
  expect(await isTaken).toBe(false)
  // Sent before the start resolves: this prompt has to take over the session that is already
  // starting, which the single createSession request below confirms.
  const isNextTaken = agent.sendPrompt({ prompt: 'Two' })
  start.resolve()
  expect(await isNextTaken).toBe(true)
  expect(desktop.asked('createSession')).toHaveLength(1)
  // Only 'Two' and its reply; the stopped prompt wrote nothing.
  expect(await fetchChatSplitMessages(splitId)).toHaveLength(2)
})

it('begins no conversation with an agent that cannot start', async () => {
  const { agent, session } = await openAgent()
  // Kept so that the same agent can start properly in the second half.
  const { 'agents:createSession': createSession } = desktop.answers
  desktop.answers['agents:createSession'] = desktop.fail(400, 'No login')
  expect(await agent.sendPrompt({ prompt: 'One' })).toBe(false)
  expect([session.activeConversation.isTransient, agent.lastError?.message]).toEqual([true, 'No login'])
  const { id } = session.activeConversation
  // The failed start must leave no row behind, not just an unsaved look on screen.
  expect((await fetchConversationTextById(id)).unwrap()).toBeUndefined()
  desktop.answers['agents:createSession'] = createSession!
  await ask(agent, 'One')
  // The same conversation, under the same id, is saved by the next prompt that succeeds.
  expect((await fetchConversationTextById(id)).unwrap()).toMatchObject({ title: 'One' })
})

it('tells who looks at another conversation why an agent did not start', async () => {
  const toasts = { value: [] as { description: string }[] }
  provideToasts({ toasts } as never)
  const { agent, session } = await openAgent()
  const start = Promise.withResolvers<void>()
  // The failure waits until the user has left, since the toast is meant for someone who no longer
  // sees the agent's own error.
  desktop.answers['agents:createSession'] = () => start.promise.then(desktop.fail(400, 'No login'))
  const isTaken = agent.sendPrompt({ prompt: 'Tidy up' })
  await vi.waitFor(() => expect(agent.startStage).toBe('starting_session'))
  session.startTransientConversation({})
  start.resolve()
  expect(await isTaken).toBe(false)
  // The prompt's text comes first, so the user can tell which conversation the error belongs to.
  await vi.waitFor(() => expect(toasts.value).toMatchObject([{ description: 'Tidy up: No login' }]))
})

it('brings a conversation back from the archive for a prompt and for a question, also when another one is open', async () => {
  const { agent, session } = await openAgent()
  await ask(agent, 'One')
  const { id } = session.activeConversation
  // Reads the row afresh on each call, as the restoring happens in the database and not in an
  // object held here.
  const archivedAt = async () => (await fetchConversationTextById(id)).unwrap()?.archivedAt
  await archiveConversationTexts([id], '2026-01-01 00:00:00')
  const isTaken = agent.sendPrompt({ prompt: 'Two' })
  // Switches before the prompt has been awaited, so the restoring must go by the split's own
  // conversation and not by the one on screen.
  session.startTransientConversation({})
  expect(await isTaken).toBe(true)
  expect(await archivedAt()).toBeNull()

  await archiveConversationTexts([id], '2026-01-01 00:00:00')
  // No prompt is sent this time: the agent's question alone must bring the conversation back,
  // while the other one stays open.
  desktop.emit('permissionRequest', { sessionId: 's1', requestId: 'r', options: [] })
  await vi.waitFor(async () => expect(await archivedAt()).toBeNull())
})
