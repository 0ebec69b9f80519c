/*
 * Checks what passes between two agents whose splits are in sync: prompts that are sent, text that
 * is typed and files that are selected. Each test opens both agents unlinked and calls `link` when
 * it wants them joined, so that what comes before stays in one split. What reached an agent is
 * read from the requests that `desktop` has recorded.
 */
import { useEventBus } from '@vueuse/core'
import { expect, it, vi } from 'vitest'
import { ask, desktop, openAgent, user } from '#test/agentWorld.ts'
import { useSplitPrompt } from '#ui/chat/session/splitState.ts'
import { selectedAttachments, useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { useSplitSync } from '#ui/chat/split/useSplitSync.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { provideToasts } from '#ui/core/notices/toast.ts'
import { useAgentModeStore } from './useAgentModeStore.ts'

async function openTwoAgents() {
  const { agent, splitId, session } = await openAgent()
  await session.addNewSplit()
  const other = session.availableSplits.find(({ id }) => id !== splitId)!.id
  const second = useAgentModeStore(other)
  await second.open()
  await vi.waitFor(() => expect(second.setup.workspacePath).toBe('/project'))
  function link() {
    // `sendPrompt` reads the flag of its own split, and without it would submit there alone.
    for (const id of [splitId, other])
      useSplitSync(id).isCurrentlySyncing.value = true
  }
  return { agent, splitId, other, second, link }
}

it('asks each of two agents in sync the same, once', async () => {
  const { agent, other, second, link } = await openTwoAgents()
  link()
  useSplitPrompt(other).value = 'One'
  // The second agent still opens its session when the first one is done.
  const begun = Promise.withResolvers<void>()
  const create = desktop.answers['agents:createSession']!
  desktop.answers['agents:createSession'] = async (request) => {
    if (desktop.asked('createSession').length === 2)
      await begun.promise
    return create(request)
  }
  await ask(agent, 'One')
  expect(await agent.sendPrompt({ prompt: 'Two' })).toBe(true)
  // The second agent is still starting, when `submit` turns away a second Enter; a prompt from a
  // neighbour is queued instead.
  await vi.waitFor(() => expect(second.queuedPrompts).toMatchObject([{ prompt: 'Two' }]))
  expect(useSplitPrompt(other).value).toBe('')
  begun.resolve()
  // Both prompts to the first agent and 'One' to the second, whose 'Two' waits until the turn in
  // 's2' ends.
  await vi.waitFor(() => expect(desktop.asked('sendPrompt')).toHaveLength(3))
  desktop.end('s2')
  await vi.waitFor(() => expect(desktop.asked('sendPrompt').filter(({ sessionId }) => sessionId === 's2').map(({ prompt }) => prompt)).toEqual(['One', 'Two']))
})

it('shows in sync what is typed, and spares an agent that works', async () => {
  const toasts = { value: [] }
  provideToasts({ toasts } as never)
  const { agent, splitId, other, second, link } = await openTwoAgents()
  await second.sendPrompt({ prompt: 'Tidy up' })
  await vi.waitFor(() => expect(second.isStreaming).toBe(true))
  link()

  const field = useSplitPrompt(other)
  const type = (prompt: string) => {
    useEventBus(BUS_MESSAGES.SYNC_PROMPT).emit({ prompt, originId: splitId, shouldSubmit: false })
    return field.value
  }
  expect([type('O'), type('On')]).toEqual(['O', 'On'])
  field.value = 'My own'
  // 'My own' is neither a beginning of 'One' nor the 'On' last taken over, so `mirror` leaves it
  // alone.
  expect(type('One')).toBe('My own')

  user.isAgreed = false
  expect(await agent.sendPrompt({ prompt: 'One' })).toBe(false)
  user.isAgreed = true
  expect(await agent.sendPrompt({ prompt: 'One' })).toBe(true)
  // 'Tidy up' and the first agent's 'One': the busy second agent is not asked again.
  await vi.waitFor(() => expect(desktop.asked('sendPrompt')).toHaveLength(2))
  expect([second.queuedPrompts, field.value, toasts.value.length]).toEqual([[], 'My own', 1])
})

// The columns after the name are the text in the field before linking, the text heard afterwards,
// the prompt sent and what must be left. In the second row the field holds 'Compare both' as taken
// over, so only the seven characters of 'Compare' go. In the last row 'Find' also begins with the
// prompt 'Fi', but was never taken over and stays whole.
it.each([
  ['was linked while one typed', 'Compare', undefined, 'Compare both', ''],
  ['has heard more meanwhile', '', 'Compare both', 'Compare', ' both'],
  ['has a text of its own', 'Find', undefined, 'Fix', 'Find'],
  ['has a text of its own that begins alike', 'Find', undefined, 'Fi', 'Find'],
])('keeps no piece of a neighbour\'s prompt in the composer of an agent that %s', async (_, typed, heard, prompt, left) => {
  const { agent, splitId, other, link } = await openTwoAgents()
  useSplitPrompt(other).value = typed
  link()
  if (heard)
    useEventBus(BUS_MESSAGES.SYNC_PROMPT).emit({ prompt: heard, originId: splitId, shouldSubmit: false })
  await agent.sendPrompt({ prompt })
  // The field is emptied before the second agent gets its prompt, so after both requests its text
  // is settled.
  await vi.waitFor(() => expect(desktop.asked('sendPrompt')).toHaveLength(2))
  expect(useSplitPrompt(other).value).toBe(left)
})

it('gives a file to two linked agents once', async () => {
  const { agent, splitId, other, link } = await openTwoAgents()
  link()
  const [first] = [splitId, other].map(useSplitChoices)
  await first!.choose('attachments', [{ id: 'a', isSelected: true }])
  expect(selectedAttachments(other)).toHaveLength(1)
  await agent.sendPrompt({ prompt: 'Read this', selectableAttachments: selectedAttachments(splitId) })
  await vi.waitFor(() => expect(desktop.asked('sendPrompt')).toHaveLength(2))
  // The selection is cleared only after `submit` has answered, so this needs a wait of its own.
  await vi.waitFor(() => expect(selectedAttachments(other)).toEqual([]))
})
