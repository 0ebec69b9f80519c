/*
 * Runs the split options against one chat world that all tests share, so saved projects, providers
 * and the session carry over from test to test. The first three tests change a project or move a
 * conversation and wait until the split has followed, except where its user has chosen. The last
 * one deletes the provider and empties the list that the third reads from, so it has to stay
 * behind it. The reactions arrive through bus events and watchers, which is why results are polled
 * with vi.waitFor.
 */
import type { SplitAttributes } from '../session/chatSplit.ts'
import { useEventBus } from '@vueuse/core'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { startChatWorld } from '#test/chatWorld.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { Result } from '#ui/core/result.ts'
import { fetchConversationTextChatSplitById } from '#ui/data/conversations/chatSplits.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { useChatSplitOptions } from './chatSplitOptions.ts'
import { useGivenOptions } from './givenOptions.ts'

let world: Awaited<ReturnType<typeof startChatWorld>>
// The void keeps the hook from returning the world, because Vitest treats a function returned from
// beforeAll as a teardown.
beforeAll(async () => void (world = await startChatWorld()))
afterAll(() => world.stop())

it('takes neither files nor instructions along into a new conversation from a project out of which its own was moved', async () => {
  const projects = useConversationTextProjectsStore()
  const parent = (await projects.saveConversationTextProject({ name: 'Parent', attachments: [{ id: 'a' }], systemPrompt: { text: 'Parent' } })).unwrap()
  const { id: projectId } = (await projects.saveConversationTextProject({ name: 'Child', projectParentId: parent.id })).unwrap()
  const session = useActiveTextConversationSession()
  session.startTransientConversation({ projectId })
  const options = useChatSplitOptions(session.availableSplits[0]!.id)
  await options.loadChatSplit({ projectId })
  // The child has neither attachments nor a prompt of its own, so both values can only have come
  // from its parent.
  expect([options.currentProjectAttachments, options.currentSystemPrompt?.text]).toEqual([[{ id: 'a' }], 'Parent'])
  // Without a parent nothing is inherited any more. The prompt goes as well, because it still
  // equals the inherited one and so does not count as the user's choice.
  await projects.promoteProjectToRoot(projectId)
  await vi.waitFor(() => expect([options.currentProjectAttachments, options.currentSystemPrompt]).toEqual([[], null]))
})

it('follows its conversation into another project, but for what its user has chosen', async () => {
  const projects = useConversationTextProjectsStore()
  // The prompt text is the project's name, so an expected value tells at once from which project
  // it came.
  const idOf = async (text: string, choices: object) => (await projects.saveConversationTextProject({ name: text, systemPrompt: { text }, ...choices })).unwrap().id
  const from = await idOf('Old', { toolsetsInfo: { toolsetIds: ['old'] } })
  // The rtdInfo of the new project is there to be left behind: a moved conversation must not have
  // it switched on, so null is expected for all three splits.
  const to = await idOf('New', { toolsetsInfo: { toolsetIds: ['new'] }, rtdInfo: { isEnabled: true, provider: 'paid' } })
  const session = useActiveTextConversationSession()
  session.startTransientConversation({ projectId: from })
  await session.untilInherited()
  // Three splits for three cases: the first stays untouched, the second gets choices of its own,
  // the third has a persona's text joined to the inherited prompt.
  const ids = [session.availableSplits[0]!.id, (await session.addNewSplit()).id, (await session.addNewSplit()).id]
  const [, other, spoken] = ids.map(useChatSplitOptions)
  for (const id of ids)
    await useChatSplitOptions(id).loadChatSplit({ projectId: from })
  other!.updateCurrentSystemPrompt('Mine')
  await session.setChatSplitAttributesByKey(ids[1]!, 'toolsetsInfo', { toolsetIds: ['mine'] })
  // A persona has answered here.
  spoken!.updateCurrentSystemPrompt('Old\n\nI am Ada.')
  // The prompt now differs from the project's, but the text recorded from before the persona is
  // still 'Old'. By that record the split still follows its project and must end with 'New'.
  await session.setChatSplitAttributesByKey(ids[2]!, 'extras', { promptBeforePersona: { text: 'Old', joined: 'I am Ada.' } })
  await session.saveActiveConversation()
  await Result.orThrow(projects.moveConversationToProject(session.activeConversation.id, to))

  const choicesOf = ({ systemPrompt, toolsetsInfo, rtdInfo, extras }: SplitAttributes) =>
    [systemPrompt?.text, toolsetsInfo?.toolsetIds[0], rtdInfo, extras?.promptBeforePersona]
  const expected = [['New', 'new', null, undefined], ['Mine', 'mine', null, undefined], ['New', 'new', null, undefined]]
  await vi.waitFor(() => expect(session.availableSplits.map(choicesOf)).toEqual(expected))
  // The same outcome is checked in three places: the session's splits, the options stores and the
  // stored rows. A move that reached only one of them would come undone on the next load.
  expect(ids.map(id => useChatSplitOptions(id).currentSystemPrompt?.text)).toEqual(['New', 'Mine', 'New'])
  expect(await Promise.all(ids.map(async id => choicesOf((await fetchConversationTextChatSplitById(id)).unwrap()!)))).toEqual(expected)
})

it('takes over in an unsaved chat what its project now chooses, unless its user has chosen', async () => {
  const projects = useConversationTextProjectsStore()
  const providerId = useLanguageModelsRegistryStore().savedLanguageModelsProviders[0]!.id
  const choicesOf = (model: string, toolset: string) => ({ modelInfo: { id: model, providerId }, toolsetsInfo: { toolsetIds: [toolset] } })
  const { id: projectId } = (await projects.saveConversationTextProject({ name: 'Choosy', ...choicesOf('m-ok', 'old') })).unwrap()
  const session = useActiveTextConversationSession()
  session.startTransientConversation({ projectId })
  await session.untilInherited()
  const [split] = session.availableSplits
  const options = useChatSplitOptions(split!.id)
  await options.loadChatSplit({ projectId })
  // The event carries no conversationId, so the handler takes it for a changed project and not for
  // a moved conversation.
  const change = async (values: object) => {
    await Result.orThrow(projects.updateConversationTextProject(projectId, values))
    useEventBus(BUS_MESSAGES.CONVERSATION_PROJECT_UPDATED).emit({})
  }
  await change({ ...choicesOf('m-slow', 'new'), systemPrompt: { text: 'New' } })
  await vi.waitFor(() => expect(split).toMatchObject(choicesOf('m-slow', 'new')))
  // The given options must move along with the split, or the new values would later look like
  // choices of the user.
  expect(useGivenOptions(split!.id)).toMatchObject({ systemPrompt: { text: 'New' }, toolsetsInfo: { toolsetIds: ['new'] } })

  await session.setChatSplitAttributesByKey(split!.id, 'toolsetsInfo', { toolsetIds: ['mine'] })
  // Each choice is judged alone: the toolset stays 'mine', while the model, which nobody picked,
  // still goes from 'm-slow' back to 'm-ok'.
  await change(choicesOf('m-ok', 'newest'))
  await vi.waitFor(() => expect(split).toMatchObject(choicesOf('m-ok', 'mine')))
})

it('looks for a model only when there are others: looking asks silent servers again, without end', async () => {
  const registry = useLanguageModelsRegistryStore()
  await registry.removeModelsProvider(registry.savedLanguageModelsProviders[0]!.id)
  registry.activeModel = undefined
  const look = vi.spyOn(registry, 'loadActiveModel').mockResolvedValue()
  const session = useActiveTextConversationSession()
  session.startTransientConversation({})
  await useChatSplitOptions(session.availableSplits[0]!.id).loadChatSplit({})
  // Loading a split without any model looks for a default one itself. Those calls are expected and
  // must not count below.
  look.mockClear()
  const before = registry.visibleLanguageModelInferenceProviders
  registry.savedLanguageModelsProviders = []
  // Waits for a new list object. Its providers and their numbers of models are the same, so the
  // watched text does not change and no search may start.
  await vi.waitFor(() => expect(registry.visibleLanguageModelInferenceProviders).not.toBe(before))
  // Watchers run after the change that triggers them, so without this tick the check could pass
  // before a wrong call was made.
  await nextTick()
  expect(look).not.toHaveBeenCalled()
})
