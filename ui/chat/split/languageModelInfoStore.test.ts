/*
 * Takes a split's own model settings through saving, a reload and a switch to another model and
 * back. Of the two vendors one fixes the context size on its server and the other leaves it to the
 * chat, so the same steps end with a different numCtx.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { fetchConversationTextChatSplitById } from '#ui/data/conversations/chatSplits.ts'
import { repoInsertLanguageModelConfig } from '#ui/data/modelConfigs/modelConfigRepository.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useLanguageModelInfoStore } from './languageModelInfoStore.ts'

it.each([
  ['llamacpp', 4096],
  ['openaiCompatible', 2048],
])('keeps what a chat has set for its model of %s, as far as the server leaves it to the chat', async (vendor, numCtx) => {
  const world = await startChatWorld()
  onTestFinished(() => world.stop())
  const registry = useLanguageModelsRegistryStore()
  // Taken before the spy is set, or the replacement below would call itself.
  const { findLanguageModelProvider } = registry
  vi.spyOn(registry, 'findLanguageModelProvider').mockImplementation((wanted) => {
    const provider = findLanguageModelProvider(wanted)
    return provider && { ...provider, metadata: { ...provider.metadata, providerId: vendor as never } }
  })
  const { session, splitId } = await world.openNewChat()
  const store = () => useLanguageModelInfoStore(splitId)
  const { id: modelId, providerId } = store().languageModelInfo.modelInfo!
  await repoInsertLanguageModelConfig({ modelId, providerId, value: { modelParams: { numCtx: 4096, temperature: 1, topP: 0.9 } } })
  await session.saveActiveConversation()
  const chosen = { modelParams: { temperature: 0.1 }, thinkingConfig: { thinkingEffort: 'no-thinking' as const } }
  store().updateLanguageModelParams({ ...chosen, modelParams: { ...chosen.modelParams, numCtx: 2048 } })
  // The row is written by a watcher, so the session may be reset only once the settings have
  // arrived there.
  await vi.waitFor(async () => expect((await fetchConversationTextChatSplitById(splitId)).unwrap()).toMatchObject({ modelInfo: chosen }))
  const { id } = session.activeConversation
  await session.reset()
  await session.loadConversation({ conversationTextId: id })
  await world.openSplit(splitId, 'm-reason')
  await world.openSplit(splitId)
  // The temperature stays 0.1 in both cases. The chat's numCtx of 2048 survives only for
  // openaiCompatible; llamacpp returns to the saved 4096.
  expect(store().languageModelInfo.modelInfo).toMatchObject({ ...chosen, modelParams: { ...chosen.modelParams, numCtx } })
})
