/*
 * Counts the title requests that naming a conversation causes, for two agents while no model is
 * chosen for titles, then for the local one once a model is. The order matters: the assignment
 * stays in the store, so the expected zero has to come before it.
 */
import { expect, it, onTestFinished } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useModelSquadStore } from '#ui/models/squad/modelSquadStore.ts'
import { nameAgentConversation } from './nameAgentConversation.ts'

it('tells no other provider what an agent does with a model of the user\'s own machine, unless one is chosen for titles', async () => {
  const world = await startChatWorld()
  onTestFinished(() => world.stop())
  async function countTitles(agentId: string): Promise<number> {
    const { session, splitId } = await world.openNewChat()
    await session.saveActiveConversation({ titleHint: 'Tidy up' })
    // Taken before the transient conversation becomes the active one; read later, the id would
    // belong to another chat.
    const { id: conversationId } = session.activeConversation
    // The user may open another chat meanwhile.
    session.startTransientConversation({})
    // The world's list of requests grows over all calls, so only the difference counts.
    const before = world.titleRequests().length
    await nameAgentConversation({ agentId, chatSplitId: splitId, conversationId, prompts: ['Tidy up'], messages: [{ role: 'user', text: 'Tidy up' }] })
    return world.titleRequests().length - before
  }
  expect([await countTitles('claude'), await countTitles('local:mine')]).toEqual([1, 0])
  const { id: providerId } = useLanguageModelsRegistryStore().savedLanguageModelsProviders[0]!
  await useModelSquadStore().saveModelSquadAssignment({ task: 'autoTitleGeneration', modelInfo: { id: 'm-ok', providerId } })
  expect(await countTitles('local:mine')).toBe(1)
})
