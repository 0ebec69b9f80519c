/*
 * Checks which session a prompt goes to and how much of the earlier conversation is sent along
 * with it. The tests talk to an agent on a split, then read the requests that reached `desktop`,
 * whose `answers` they replace per channel to make a step fail or wait. Sessions are numbered in
 * the order they begin, and a restored checkpoint takes the next number just as a created session
 * does. A turn begun with `sendPrompt` or `resendMessage` runs until the test ends or cancels it,
 * so `untilIdle` has to come before the next prompt.
 */
import type { Agent } from '#test/agentWorld.ts'
import { expect, it, onTestFinished, vi } from 'vitest'
import { ask, desktop, openAgent, text, untilIdle } from '#test/agentWorld.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { stopAllJobs } from '#ui/core/background/jobs.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { fetchConversationTextChatSplitById } from '#ui/data/conversations/chatSplits.ts'
import { updateConversationTextMessage } from '#ui/data/conversations/messages.ts'

it('goes on tomorrow in the same session and mode, and says when the agent has forgotten it', async () => {
  const { agent, splitId, reopen } = await openAgent()
  await agent.choose({ modeId: 'plan' })
  await ask(agent, 'One')
  // Reopening gives another agent object, so session and mode have to come back from what was kept
  // for the split.
  const tomorrow = await reopen()
  expect(tomorrow).not.toBe(agent)
  await ask(tomorrow, 'Two')
  expect(desktop.asked('loadSession')).toMatchObject([{ sessionId: 's1', agentId: 'claude', workspacePath: '/project', modeId: 'plan' }])

  const later = await reopen()
  desktop.answers['agents:loadSession'] = desktop.fail(404)
  expect(await later.sendPrompt({ prompt: 'Three' })).toBe(false)
  expect(later.isSessionLost).toBe(true)
  // The one request is that of 'One': a lost session makes the prompt fail instead of quietly
  // starting a new one. That takes `forgetSession` first.
  expect(desktop.asked('createSession')).toHaveLength(1)
  await later.forgetSession()
  await ask(later, 'Three')
  expect(desktop.asked('createSession')).toHaveLength(2)
  // The new session knows nothing, so the earlier exchange is put before the prompt. 'Four' then
  // goes out bare, because this session has heard the rest by now.
  expect(desktop.asked('sendPrompt').at(-1).prompt).toMatch(/User: One\n\nAgent: Answer to One\n\nUser: Two[\s\S]*Three$/)
  await ask(later, 'Four')
  expect(desktop.asked('sendPrompt').at(-1).prompt).toBe('Four')
  expect((await fetchConversationTextChatSplitById(splitId)).unwrap()).toMatchObject({ agentSessionId: 's2' })
})

it('lets the agent know only what stands above a prompt', async () => {
  const { agent, splitId } = await openAgent()
  const tree = useMessageTree(splitId)
  await ask(agent, 'One')
  const one = tree.recursivelyFindLeafNode()!
  // The checkpoint can arrive after the turn has ended. Without this wait, the resend below might
  // find none to restore.
  await vi.waitFor(() => expect(one.extras?.agentModeData).toHaveProperty('checkpoint'))
  await ask(agent, 'Two')
  const two = tree.recursivelyFindLeafNode()!
  const question = tree.findNodeInTree(two.branchParentId!)!

  // Takes the id of a reply here and that of a prompt further down. For a reply, the prompt above
  // it is sent again, so the state after 'One' is restored and 'Two' gets a second answer beside
  // the first.
  expect(await agent.resendMessage(two.id)).toBe(true)
  await vi.waitFor(() => expect(desktop.asked('sendPrompt')).toHaveLength(3))
  expect(desktop.asked('restoreCheckpoint')).toMatchObject([{ checkpointId: 'checkpoint of s1', sessionId: 's1' }])
  desktop.end('s2')
  await untilIdle(agent)
  expect(question.children).toHaveLength(2)

  // Back on the first branch, its session goes on.
  tree.followMessage(two.id)
  await ask(agent, 'Three')
  // The split had moved on to s2, so s1 must be loaded again before it can take 'Three'.
  expect(desktop.asked('loadSession')).toMatchObject([{ sessionId: 's1' }])
  expect(desktop.asked('sendPrompt').at(-1).sessionId).toBe('s1')

  // Nothing stands above the first prompt, so it gets a new session.
  await agent.resendMessage(one.branchParentId!)
  // One request came from 'One' and one from this resend. The restored session in between was not
  // created this way and does not count.
  expect(desktop.asked('createSession')).toHaveLength(2)
})

it('goes on from an earlier reply and leaves the later ones on their branch', async () => {
  const { agent, splitId } = await openAgent()
  const tree = useMessageTree(splitId)
  await ask(agent, 'One')
  const one = tree.recursivelyFindLeafNode()!
  await vi.waitFor(() => expect(one.extras?.agentModeData).toHaveProperty('checkpoint'))
  await ask(agent, 'Two')
  const two = tree.recursivelyFindLeafNode()!
  // A function, since the answer is read anew after the rollback and after the change of branch.
  const leftBehind = () => [one, two].map(({ id }) => agent.isLeftBehind(id))

  agent.rollBackTo(one.id)
  // The reply rolled back to still counts as part of the conversation; what is left behind starts
  // below it.
  expect(leftBehind()).toEqual([false, true])
  expect(await agent.sendPrompt({ prompt: 'Three' })).toBe(true)
  expect(desktop.asked('restoreCheckpoint')).toMatchObject([{ checkpointId: 'checkpoint of s1' }])
  // The prompts 'Two' and 'Three' now stand side by side below the first reply.
  expect(one.children).toHaveLength(2)
  expect(agent.isRolledBack).toBe(false)
  // Back on the branch that was left, no message counts as left behind.
  tree.followMessage(two.id)
  expect(leftBehind()).toEqual([false, false])
})

it('tells the agent what a stopped turn has left out of its memory', async () => {
  const { agent, splitId } = await openAgent()
  const tree = useMessageTree(splitId)
  await ask(agent, 'One')
  // Sent without `ask`, so that the turn is still running when half an answer arrives and it is
  // cancelled.
  await agent.sendPrompt({ prompt: 'Two' })
  desktop.tell('s1', text('Half an ans'))
  await agent.cancelGeneration()
  await untilIdle(agent)
  await ask(agent, 'Three')

  // The newest checkpoint is gone, too, so the one before it is restored.
  await vi.waitFor(() => expect(tree.recursivelyFindLeafNode()!.extras?.agentModeData).toHaveProperty('checkpoint'))
  await ask(agent, 'Four')
  desktop.answers['agents:createCheckpoint'] = desktop.fail(400)
  const restore = desktop.answers['agents:restoreCheckpoint']!
  // Requests are recorded before they are answered, so the length is 1 during the first restore,
  // which fails, and 2 during the next, which goes through. `fail` returns an answering function,
  // hence the second call.
  desktop.answers['agents:restoreCheckpoint'] = request => desktop.asked('restoreCheckpoint').length === 1 ? desktop.fail(404)() : restore(request)
  await agent.resendMessage(tree.recursivelyFindLeafNode()!.id)
  const { prompt } = desktop.asked('sendPrompt').at(-1)
  expect(prompt).toMatch(/User: Two\n\nAgent: Half an ans\n\nUser: Three\n\nAgent: Answer to Three\n<\/earlier_conversation>\n\nFour$/)
  // The restored checkpoint dates from after 'One', so s2 remembers that exchange. It is told just
  // what came later: the stopped turn and 'Three'.
  expect(prompt).not.toContain('User: One')
  desktop.end('s2')
  await untilIdle(agent)
  await ask(agent, 'Five')
  expect(desktop.asked('sendPrompt').at(-1).prompt).toBe('Five')
})

it('tells the agent all that it has not heard, also when a start was stopped and another conversation opened', async () => {
  const { agent, splitId, reopen } = await openAgent()
  // Holds back the answer on a channel, cancels while the request is under way and then lets the
  // answer through. The held answer stays installed, but its promise is settled by then, so later
  // requests pass straight on.
  async function stopWhileBegins(channel: string, { cancelGeneration }: Agent, send: () => Promise<boolean>): Promise<void> {
    const begun = Promise.withResolvers<void>()
    const begin = desktop.answers[channel]!
    desktop.answers[channel] = request => begun.promise.then(() => begin(request))
    // Not awaited yet: the promise cannot settle before `begun` is resolved further down.
    const isTaken = send()
    await vi.waitFor(() => expect(desktop.requests.at(-1)!.channel).toBe(channel))
    await cancelGeneration()
    begun.resolve()
    expect(await isTaken).toBe(false)
  }
  const findEnd = () => useMessageTree(splitId).recursivelyFindLeafNode()!
  await ask(agent, 'One')
  await vi.waitFor(() => expect(findEnd().extras?.agentModeData).toHaveProperty('checkpoint'))
  await ask(agent, 'Two')
  await stopWhileBegins('agents:restoreCheckpoint', agent, () => agent.resendMessage(findEnd().id))
  await vi.waitFor(() => expect(agent.sessionId).toBe('s2'))
  const second = await reopen()
  await ask(second, 'Three')
  // The stopped resend had already begun s2, yet the shown branch still ends with the reply to
  // 'Two', which s1 knows. So the prompt goes there, with nothing added.
  expect(desktop.asked('sendPrompt').at(-1)).toMatchObject({ sessionId: 's1', prompt: 'Three' })

  await second.choose({ agentId: 'opencode' })
  await stopWhileBegins('agents:createSession', second, () => second.sendPrompt({ prompt: 'Four' }))
  await vi.waitFor(() => expect(second.sessionId).toBe('s3'))
  // Some agents keep no session in which nothing was said.
  desktop.answers['agents:loadSession'] = desktop.fail(404)
  await ask(await reopen(), 'Five')
  // The pattern ends the earlier conversation with the answer to 'Three', so 'Four', which was
  // stopped before it went out, is not told.
  expect(desktop.asked('sendPrompt').at(-1).prompt).toMatch(/User: One[\s\S]+Answer to Three\n<\/earlier_conversation>\n\nFive$/)
})

it('shows all that the next agent is told', async () => {
  const { agent, splitId } = await openAgent()
  await ask(agent, 'One')
  const { id, extras } = useMessageTree(splitId).recursivelyFindLeafNode()!
  const content = [{ type: 'text' as const, text: 'Beside it' }]
  const shown = async () => {
    // Forced, since the messages were read before and a plain `open` would not see the changed
    // row.
    await agent.open(true)
    return agent.turnEventsOf(id).map(event => event.content)
  }
  await stopAllJobs()
  await updateConversationTextMessage(id, { content })
  // The stored events already hold an answer, so the message's own text is not shown beside it.
  // Once the events are gone, that text takes their place.
  expect(await shown()).toEqual(['Answer to One'])
  await updateConversationTextMessage(id, { content, extras: { ...extras, agentModeData: null } })
  expect(await shown()).toEqual(['Beside it'])
  await agent.forgetSession()
  await agent.sendPrompt({ prompt: 'Two' })
  expect(desktop.asked('sendPrompt').at(-1).prompt).toContain('Agent: Beside it')
})

it('sends a prompt again with the files that are still ticked, also to an agent that has not heard of it', async () => {
  // Joins the ids into one text, so that the requests show which files went along: a and b ticked
  // give 'a b'.
  const closeRoom = openRoomForTest({ answers: { buildAttachmentPromptParts: async attachments => ({ filePart: attachments.map(({ id }) => id).join(' ') }) } })
  onTestFinished(closeRoom)
  const { agent, splitId } = await openAgent()
  const files = (isSelected: boolean) => [{ id: 'a', isSelected: true }, { id: 'b', isSelected }]
  const sent = () => desktop.asked('sendPrompt').at(-1).attachments.map(({ text }: { text: string }) => text)
  await agent.sendPrompt({ prompt: 'One', selectableAttachments: files(true) })
  expect(sent()).toEqual(['a b'])
  desktop.end('s1')
  await untilIdle(agent)
  const tree = useMessageTree(splitId)
  const messageId = tree.recursivelyFindLeafNode()!.branchParentId!
  await tree.updateMessageAttachments({ messageId, attachments: files(false) })
  await agent.resendMessage(messageId)
  expect(sent()).toEqual(['a'])
  desktop.end(agent.sessionId!)
  await untilIdle(agent)
  await agent.forgetSession()
  await agent.sendPrompt({ prompt: 'And now?', selectableAttachments: [{ id: 'c', isSelected: true }] })
  // The new session has not heard of the first prompt, so its file goes along again, without the
  // unticked b. Each prompt gives a text of its own, the earlier one first.
  expect(sent()).toEqual(['a', 'c'])
})
