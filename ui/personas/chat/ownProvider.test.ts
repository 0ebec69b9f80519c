/*
 * Checks that what is said to a persona with a model at its own provider is sent to no other one,
 * whatever asks for it. A local server plays that provider while the chat is set to another, and
 * the tests look at the requests that reach either. They go through summaries, memories, rewriting
 * and the like, then through a provider that is deleted, refuses the key or is still loading.
 */
import type { Crew, SplitPersona } from '#ui/chat/send/personas/personaAnswers.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { streamSplitOneOffMessage } from '#ui/chat/messageActions/streamSplitOneOffMessage.ts'
import { useSplit } from '#ui/chat/send/split.ts'
import { Result } from '#ui/core/result.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { usePersonasStore } from '../library/personasStore.ts'
import { useShadowPersonasStore } from '../shadow/shadowPersonasStore.ts'
import { extractMemory } from '../users/memories/extractMemory.ts'

let world: Awaited<ReturnType<typeof startChatWorld>>
beforeEach(async () => world = await startChatWorld())
afterEach(() => world.stop())

/** A chat that is set to a provider outside, in which a persona answers with a model at home, alone or as a crew. */
async function openPrivateChat(asCrew = false) {
  const home = await startOpenAICompatible()
  onTestFinished(home.stop)
  const registry = useLanguageModelsRegistryStore()
  const models = [{ id: 'm-ok', label: 'At home', purpose: { text: true, streaming: true } }]
  const [record] = (await registry.addNewLanguageModelsProvider({ name: 'Home', providerId: 'openaiCompatible', credentials: { apiKey: 'key' }, models, extras: { inferenceEndpoint: `${home.address}/v1` } }, {})).unwrap()
  const modelAtHome: ModelInfo = { id: 'm-ok', providerId: record!.id }
  const persona = { id: 'Ada', name: 'Ada', systemPrompt: { text: 'You are Ada.' }, partialModelInfo: modelAtHome } as unknown as SplitPersona
  const crew = { id: 'crew', responseMode: 'auto', personas: [{ personaId: 'Ada', shouldRespond: true, persona }] } as unknown as Crew
  // Persona and crew are handed over as answers and saved in no store, so one call of the returned
  // function takes them away again.
  const sendPersonaAway = openRoomForTest({ answers: asCrew ? { activeCrew: () => crew } : { activePersona: () => persona } })
  const chat = await world.openNewChat()
  chat.session.activeConversation.isCrewSession = asCrew
  const asked = { home: () => home.requests.filter(({ path }) => path.includes('/chat/completions')).length, outside: () => [...world.chatRequests(), ...world.titleRequests()] }
  return { ...chat, registry, persona, modelAtHome, asked, sendPersonaAway }
}

it('lets all that is said to a persona stay with its provider, whoever asks', async () => {
  const { split, splitId, asked, sendPersonaAway, session } = await openPrivateChat()
  await split.submitAndSync({ prompt: 'A secret' })
  await world.untilIdle(split)
  // One request for the reply, and one for the title.
  await vi.waitFor(() => expect(asked.home()).toBe(2))

  const ids = { chatSplitId: splitId, conversationId: session.activeConversation.id }
  const { shield, branches } = useSplit(splitId)
  // Eve has no model of her own, so it is not she who leads a request to the home provider.
  const watcher = (await usePersonasStore().savePersona({ name: 'Eve', systemPrompt: { text: 'You take notes.' } })).unwrap()
  const watching = useShadowPersonasStore()
  const { id } = (await watching.saveShadowPersona({ name: 'Log', personaId: watcher.id, config: { updateTrigger: 'manual' } })).unwrap()
  await Result.orThrow(watching.attachShadowPersona(id))
  const ways = {
    watching: () => watching.triggerProcessing(),
    summary: () => shield.shieldMessage(split.leafNode!, true),
    memory: () => extractMemory({ node: split.leafNode!, splitId, conversationId: ids.conversationId, signal: new AbortController().signal }),
    rewriting: () => streamSplitOneOffMessage(ids, { refId: split.leafNode!.id, newMessage: { role: 'user', content: 'Shorter' } }),
    continuing: () => branches.continueGeneration(),
  }
  // The persona goes away after the first round and does not come back, so the round with it must
  // run first.
  for (const isPersonaThere of [true, false]) {
    if (!isPersonaThere)
      sendPersonaAway()
    for (const [way, ask] of Object.entries(ways)) {
      // Taken anew for each way, because the count goes on growing: after the reply and the title
      // it is 2, so the first way must make it 3. The way and the round stand on both sides of the
      // check to name the case that fails.
      const before = asked.home()
      await ask()
      expect([way, isPersonaThere, asked.home(), asked.outside()]).toEqual([way, isPersonaThere, before + 1, []])
    }
  }
})

// The last column is what must be left in the split's prompt at the end: the text itself where the
// lone persona's provider was deleted, nothing in the other two cases.
it.each([
  ['the persona', 'was deleted', false, 'Another one'],
  ['the persona', 'refuses the key', false, ''],
  ['a crew\'s member', 'was deleted', true, ''],
])('asks no other provider when that of %s %s', async (_, reason, asCrew, left) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { split, splitId, registry, modelAtHome: { providerId }, asked } = await openPrivateChat(asCrew)
  await split.submitAndSync({ prompt: 'A secret' })
  // Waits for the title too, or the provider could be gone before it is asked for one.
  await vi.waitFor(() => expect(asked.home()).toBe(2))
  const { shield, branches } = useSplit(splitId)
  await Result.orThrow((reason === 'was deleted' ? registry.removeModelsProvider(providerId) : registry.updateLanguageModelProvider(providerId, { credentials: { apiKey: 'wrong' } })))
  // Set on the split as well as passed on, so that the last check can tell whether sending used it
  // up.
  split.prompt = 'Another one'
  await split.submitAndSync({ prompt: split.prompt })
  await world.untilIdle(split)
  // What this call and the next one answer is not checked; a request of theirs to the outside
  // would show in the list at the end.
  await branches.continueGeneration()
  await branches.resendMessage(split.tree.findNodeInTree(split.leafNode!.branchParentId!)!)
  expect(await shield.shieldMessage(split.leafNode!, true)).toBe(false)
  expect([split.prompt, asked.outside()]).toEqual([left, []])
})

it('waits for the provider of the persona while it is still loading', async () => {
  const { split, registry, modelAtHome: { providerId }, asked } = await openPrivateChat()
  const providers = registry.availableLanguageModelInferenceProviders
  const loading = providers.splice(providers.findIndex(({ id }) => id === providerId), 1)
  // Puts the provider back when the send asks to have it ready. The inner splice empties the list,
  // so a second call adds nothing.
  vi.spyOn(registry, 'ensureInferenceProvidersReady').mockImplementation(async () => void providers.push(...loading.splice(0)))
  await split.submitAndSync({ prompt: 'A secret' })
  await vi.waitFor(() => expect(asked.home()).toBe(2))
  expect(asked.outside()).toEqual([])
})
