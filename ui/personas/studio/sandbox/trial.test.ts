/*
 * Tests the sandbox's trial chats within a simulated chat world: what they send, how replies end
 * and what is cleaned up. openTrial creates a trial for a persona and returns say, which begins a
 * turn and lets it answer straight away. endings reduces the replies to one value each, which the
 * tests compare.
 */
import type { PersonaDraft } from '../assistants/personaDraft.ts'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { useSplit } from '#ui/chat/send/split.ts'
import { cleanupSplitState } from '#ui/chat/session/splitState.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaLiveContextResults } from '#ui/data/schema/schema.ts'
import { saveLiveContextResults } from '#ui/data/tools/liveContexts.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { usePersonasStore } from '../../library/personasStore.ts'
import { findUserPersona, restoreUserPersona } from '../../users/chat/splitUserPersona.ts'
import { useUserPersonasStore } from '../../users/userPersonasStore.ts'
import { emptyPersona } from '../assistants/personaDraft.ts'
import { useTrial } from './trial.ts'

let world: Awaited<ReturnType<typeof startChatWorld>>
beforeEach(async () => world = await startChatWorld())
afterEach(() => world.stop())

async function openTrial(changes: Partial<PersonaDraft>, modelId = 'm-ok') {
  const registry = useLanguageModelsRegistryStore()
  await registry.ensureInferenceProvidersReady()
  // Searches the first available provider only. An unknown modelId makes the destructuring throw.
  const { id, providerId } = registry.availableLanguageModelInferenceProviders[0]!.models.find(({ id }) => id === modelId)!
  const trialId = crypto.randomUUID()
  const trial = useTrial(trialId)
  // The changes are spread last, so a test can replace the name or the system prompt too.
  trial.take({ ...emptyPersona(), name: 'Ada', systemPrompt: { text: 'You are Ada.', mode: 'append' }, ...changes }, 'draft')
  // The prompt and an empty reply are in messages as soon as say returns; its promise settles when
  // the turn is over.
  return { trial, id: trialId, say: (prompt: string) => trial.begin(prompt, { id, providerId })() }
}
/**
 * An error message goes before a status. A finished reply gives null, and one still running
 * undefined.
 */
const endings = ({ messages }: ReturnType<typeof useTrial>) => messages.filter(({ role }) => role === 'assistant').map(({ extras }) => extras?.errorMessage ?? extras?.status)

it.each(['before', 'after'] as const)('sends what a chat with the persona sends, with a context shield %s each reply', async (position) => {
  onTestFinished(openRoomForTest({ answers: { findUserPersona } }))
  const users = useUserPersonasStore()
  const user = (await users.addUserPersona({ name: 'Kim', description: 'Likes birds', avatarImageDataUrl: null, avatarIconName: null, memories: [] })).unwrap()
  // Must come before openTrial, as a trial takes the default user persona when it is created.
  await users.setDefaultUserPersona(user.id)
  const content = { contextShieldInfo: { isEnabled: true, position }, extras: { contextMessagesCount: 3 }, fewShotPrompts: [{ type: 'user' as const, text: 'Ping' }, { type: 'assistant' as const, text: 'Pong' }] }
  // Several prompts are needed, since the shield and the message count act on earlier messages.
  const prompts = ['One', 'Two', 'Three']

  const { trial, say } = await openTrial(content)
  for (const prompt of prompts)
    await say(prompt)
  const tried = world.chatRequests()
  expect(endings(trial)).toEqual([null, null, null])
  expect(JSON.stringify(tried[0])).toContain('Likes birds')

  const { split, splitId } = await world.openNewChat()
  await restoreUserPersona(splitId)
  const persona = (await usePersonasStore().savePersona({ ...trial.persona, ...content })).unwrap()
  const { sendAsPersona } = useSplit(splitId).personas
  for (const prompt of prompts) {
    await sendAsPersona({ persona, prompt })
    // Sending the next prompt while a reply is still coming would change what the chat sends.
    await world.untilIdle(split)
  }
  // The trial made the first three requests, one for each prompt. slice(3) leaves those of the
  // chat, which must match in content and order.
  expect(world.chatRequests().slice(prompts.length)).toEqual(tried)
})

it('tries a persona that has a model or examples, but no system prompt', async () => {
  const { trial, say } = await openTrial({ systemPrompt: { text: '' }, fewShotPrompts: [{ type: 'user', text: 'Ping' }, { type: 'assistant', text: 'Pong' }] })
  await say('One')
  expect(endings(trial)).toEqual([null])
  // Two examples and the prompt make three messages, so the empty system prompt adds none.
  expect(world.chatRequests()[0].messages.map(({ content }: { content: string }) => content)).toEqual(['Ping', 'Pong', 'One'])
})

it('leaves nothing behind that live contexts have fetched', async () => {
  const { trial, id, say } = await openTrial({})
  await say('One')
  const [result] = (await saveLiveContextResults([{ data: { content: 'Rain' } }])).unwrap()
  // Index 0 is the question and 1 the reply. The result is linked by hand, as if the turn had
  // fetched it.
  trial.messages[1]!.liveContextResultsIds = [result!.id]
  // Ends the trial's scope, whose clean-up deletes the results its messages point to. That goes on
  // asynchronously, so the count is polled.
  cleanupSplitState({ chatSplitId: id })
  await vi.waitFor(async () => expect(await getWorkspaceDb().$count(schemaLiveContextResults)).toBe(0))
})

it('answers only the latest prompt, and says when nothing comes any more', async () => {
  const { trial, say } = await openTrial({}, 'm-slow')
  const first = say('One')
  // Waits for the first content, so that the second prompt interrupts a reply already under way.
  await vi.waitFor(() => expect(trial.messages[1]!.content).not.toEqual([]), 5000)
  // Keeps the real timer, as the mock would otherwise call itself.
  const { setTimeout: later } = globalThis
  // Cuts only delays above 90,000 ms to 400. One of exactly 90,000 and all shorter ones keep their
  // length.
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(((run: () => void, ms = 0) => later(run, ms > 90_000 ? 400 : ms)) as never)
  const second = say('Two')
  await first
  // The first turn has ended, yet isRunning stays true: a turn clears the running controller only
  // if it is still its own.
  expect([trial.isRunning, endings(trial)]).toEqual([true, ['aborted', undefined]])
  await second
  // With the shortened limit, the silent second reply ends in the timeout text, and nothing runs
  // any more.
  expect([trial.isRunning, endings(trial)]).toEqual([false, ['aborted', 'Generation timed out.']])
})
