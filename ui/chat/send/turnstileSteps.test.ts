import type { PersonaRow } from '#ui/data/schema/schema.ts'
import type { SplitPersona } from './personaAnswers.ts'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { useChatSplitOptions } from '#ui/chat/split/chatSplitOptions.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { getMessageContentText } from '#ui/data/branches/messageContent.ts'
import { useSplit } from './split.ts'

let world: Awaited<ReturnType<typeof startChatWorld>>
beforeEach(async () => world = await startChatWorld())
afterEach(() => world.stop())

const persona = (id: string) => ({ id, name: id, systemPrompt: { text: `You are ${id}.`, mode: 'append' }, extras: null }) as unknown as PersonaRow & SplitPersona

async function openChat(modelId?: 'm-error' | 'm-slow') {
  const { split, splitId } = await world.openNewChat(modelId)
  const run = useSplit(splitId).steps.backfillAndSendMessageToAssistant
  const shown = () => split.tree.collectLineageMessageNodesInTree(split.leafNode!.id).filter(({ role }) => role !== 'system').map(({ content }) => getMessageContentText(content))
  return { split, splitId, run, shown }
}

it('lets whoever speaks in the split answer, and others only for their own step', async () => {
  let speaker: SplitPersona | null = null
  onTestFinished(openRoomForTest({ answers: { activePersona: () => speaker } }))
  const { run, splitId } = await openChat()
  await run({ persona: persona('Bob'), prompt: 'one' })
  await run({ snapshotArgs: { prompt: 'two' } })
  expect(useChatSplitOptions(splitId).currentSystemPrompt?.text ?? '').toBe('')
  speaker = persona('Ada')
  await run({ snapshotArgs: { prompt: 'three' } })
  const told = world.chatRequests().map(({ messages }) => messages.filter(({ role }: { role: string }) => role === 'system').map(({ content }: { content: string }) => content).join())
  expect(told).toEqual(['You are Bob.', '', 'You are Ada.'])
})

it('says why a reply failed, and does not write its prompt again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { run, shown } = await openChat('m-error')
  for (let attempt = 0; attempt < 2; attempt++)
    await expect(run({ snapshotArgs: { prompt: 'one' } })).rejects.toMatchObject({ cause: expect.stringContaining('run out of memory') })
  expect(shown()).toEqual(['one', expect.any(String)])
})

it('keeps the split from the user while a step is prepared, and lets them stop it', async () => {
  const { run, split, shown } = await openChat('m-slow')
  const onStopped = vi.fn()
  const running = run({ snapshotArgs: { prompt: 'one' } }, { onStopped })
  expect(split.isBusy).toBe(true)
  split.stopStreaming()
  expect(await running).toBeUndefined()
  expect([onStopped.mock.calls.length, split.isBusy, shown()]).toEqual([1, false, []])
})
