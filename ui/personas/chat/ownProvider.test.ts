import type { SplitPersona } from '#ui/chat/send/personas/personaAnswers.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { streamSplitOneOffMessage } from '#ui/chat/messageActions/streamSplitOneOffMessage.ts'
import { useSplit } from '#ui/chat/send/split.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { usePersonasStore } from '../library/personasStore.ts'
import { useShadowPersonasStore } from '../shadow/shadowPersonasStore.ts'
import { extractMemory } from '../users/memories/extractMemory.ts'

let world: Awaited<ReturnType<typeof startChatWorld>>
beforeEach(async () => world = await startChatWorld())
afterEach(() => world.stop())

/** A chat that is set to a provider outside, in which a persona answers with a model at home. */
async function openPrivateChat() {
  const home = await startOpenAICompatible()
  onTestFinished(home.stop)
  const registry = useLanguageModelsRegistryStore()
  const models = [{ id: 'm-ok', label: 'At home', purpose: { text: true, streaming: true } }]
  const [record] = (await registry.addNewLanguageModelsProvider({ name: 'Home', providerId: 'openaiCompatible', credentials: { apiKey: 'key' }, models, extras: { inferenceEndpoint: `${home.address}/v1` } }, {})).unwrap()
  const modelAtHome: ModelInfo = { id: 'm-ok', providerId: record!.id }
  const persona = { id: 'Ada', name: 'Ada', systemPrompt: { text: 'You are Ada.' }, partialModelInfo: modelAtHome } as unknown as SplitPersona
  const sendPersonaAway = openRoomForTest({ answers: { activePersona: () => persona } })
  const chat = await world.openNewChat()
  const asked = { home: () => home.requests.filter(({ path }) => path.includes('/chat/completions')).length, outside: () => [...world.chatRequests(), ...world.titleRequests()] }
  return { ...chat, registry, persona, modelAtHome, asked, sendPersonaAway }
}

it('lets all that is said to a persona stay with its provider, whoever asks', async () => {
  const { split, splitId, asked, sendPersonaAway, session } = await openPrivateChat()
  await split.submitAndSync({ prompt: 'A secret' })
  await world.untilIdle(split)
  // The reply and the title.
  await vi.waitFor(() => expect(asked.home()).toBe(2))

  const ids = { chatSplitId: splitId, conversationId: session.activeConversation.id }
  const { shield, branches } = useSplit(splitId)
  const watcher = (await usePersonasStore().savePersona({ name: 'Eve', systemPrompt: { text: 'You take notes.' } })).unwrap()
  const watching = useShadowPersonasStore()
  const { id } = (await watching.saveShadowPersona({ name: 'Log', personaId: watcher.id, config: { updateTrigger: 'manual' } })).unwrap();
  (await watching.attachShadowPersona(id)).unwrap()
  const ways = {
    watching: () => watching.triggerProcessing(),
    summary: () => shield.generateMessageContextShieldSummary(split.leafNode!),
    memory: () => extractMemory({ node: split.leafNode!, splitId, conversationId: ids.conversationId, signal: new AbortController().signal }),
    rewriting: () => streamSplitOneOffMessage(ids, { refId: split.leafNode!.id, newMessage: { role: 'user', content: 'Shorter' } }),
    continuing: () => branches.continueGeneration(),
  }
  for (const isPersonaThere of [true, false]) {
    if (!isPersonaThere)
      sendPersonaAway()
    for (const [way, ask] of Object.entries(ways)) {
      const before = asked.home()
      await ask()
      expect([way, isPersonaThere, asked.home(), asked.outside()]).toEqual([way, isPersonaThere, before + 1, []])
    }
  }
})

it.each([
  ['was deleted', true],
  ['refuses the key', false],
])('asks no other provider when that of the persona %s', async (reason, keepsPrompt) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { split, splitId, registry, modelAtHome: { providerId }, asked } = await openPrivateChat()
  await split.submitAndSync({ prompt: 'A secret' })
  await vi.waitFor(() => expect(asked.home()).toBe(2));
  (await (reason === 'was deleted' ? registry.removeModelsProvider(providerId) : registry.updateLanguageModelProvider(providerId, { credentials: { apiKey: 'wrong' } }))).unwrap()
  split.prompt = 'Another one'
  await split.submitAndSync({ prompt: split.prompt })
  await world.untilIdle(split)
  await useSplit(splitId).branches.continueGeneration()
  await useSplit(splitId).branches.resendMessage(split.tree.messageTree!.children[0]!)
  expect(await useSplit(splitId).shield.generateMessageContextShieldSummary(split.leafNode!)).toBe(false)
  expect([split.prompt, asked.outside()]).toEqual([keepsPrompt ? 'Another one' : '', []])
})
