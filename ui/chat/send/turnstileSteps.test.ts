/*
 * Runs turnstile steps in a simulated chat and checks who answers, with which model and choices,
 * and what happens when a step is repeated after a failure, a Stop or a cut. A fresh world starts
 * before each test and stops after it. Personas and crews come from `openRoomForTest`, whose
 * cleanup goes to `onTestFinished`. Results are read from two sides: `world.chatRequests()` holds
 * what models were asked, `shown()` what the conversation displays.
 */
import type { PersonaRow } from '#ui/data/schema/schema.ts'
import type { Crew, SplitPersona } from './personas/personaAnswers.ts'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { useChatSplitOptions } from '../split/chatSplitOptions.ts'
import { useSplit } from './split.ts'

let world: Awaited<ReturnType<typeof startChatWorld>>
beforeEach(async () => world = await startChatWorld())
afterEach(() => world.stop())

/**
 * The id is also the name and part of the system prompt, so a request reveals who spoke: 'Bob'
 * gives "You are Bob." The cast covers the columns that are left out.
 */
const persona = (id: string, changes: Partial<SplitPersona> = {}) => ({ id, name: id, systemPrompt: { text: `You are ${id}.`, mode: 'append' }, extras: null, ...changes }) as unknown as PersonaRow & SplitPersona

/**
 * Does not check that the provider has such a model, which lets a test name one that is gone. The
 * registry is read at the call, so the world must have started.
 */
const modelOf = (id: string) => ({ id, providerId: useLanguageModelsRegistryStore().availableLanguageModelInferenceProviders[0]!.id })

/**
 * Without a `modelId` the chat gets the default of the world, 'm-ok', which answers "You said: "
 * and the prompt.
 */
async function openChat(modelId?: 'm-error' | 'm-slow' | 'm-empty') {
  const { split, splitId } = await world.openNewChat(modelId)
  const run = useSplit(splitId).steps.backfillAndSendMessageToAssistant
  // Follows only the branch that ends in the current leaf, so replies on sibling branches do not
  // show. Hidden messages are included, system messages are not.
  const shown = () => split.tree.collectLineageMessageNodesInTree(split.leafNode!.id).filter(({ role }) => role !== 'system').map(({ content }) => getMessageContentText(content))
  return { split, splitId, run, shown }
}

it('lets whoever speaks in the split answer, and others only for their own step', async () => {
  let speaker: SplitPersona | null = null
  // The closure reads `speaker` at each question, so that a later assignment changes who is
  // active.
  onTestFinished(openRoomForTest({ answers: { activePersona: () => speaker } }))
  const { run, splitId } = await openChat()
  await run({ persona: persona('Bob'), prompt: 'one' })
  await run({ snapshotArgs: { prompt: 'two' } })
  // Bob came with his step alone, so his system prompt must not stay behind in the options of the
  // split.
  expect(useChatSplitOptions(splitId).currentSystemPrompt?.text ?? '').toBe('')
  speaker = persona('Ada')
  await run({ snapshotArgs: { prompt: 'three' } })
  const told = world.chatRequests().map(({ messages }) => messages.filter(({ role }: { role: string }) => role === 'system').map(({ content }: { content: string }) => content).join())
  // The empty string in the middle belongs to the second step, which had no persona and must not
  // inherit Bob.
  expect(told).toEqual(['You are Bob.', '', 'You are Ada.'])
})

// Each row names who answers, the ids that must reach the request, and how the room presents Ada.
// Her own choices come first and those of the step are added, so only the row without her expects
// a single id.
it.each([
  ['the model', ['of step'], {}],
  ['a persona', ['of Ada', 'of step'], { activePersona: (ada: PersonaRow) => ada }],
  ['a crew', ['of Ada', 'of step'], { activeCrew: (ada: PersonaRow) => ({ id: 'crew', responseMode: 'auto', personas: [{ personaId: 'Ada', shouldRespond: true, persona: ada }] }) }],
])('asks with the choices of a step, also for a second answer, whether %s answers', async (_, expected, answers) => {
  // One name serves as the id for all three kinds of choices, so a single expected list can check
  // each of them.
  const choicesOf = (name: string) => ({
    partialToolsetsInfo: { toolsetIds: [name] },
    partialKnowledgeStacksInfo: { knowledgeStackIds: [name] },
    partialLiveContextsInfo: { liveContextIds: [name] },
  })
  const arrived: unknown[] = []
  const ada = persona('Ada', choicesOf('of Ada'))
  onTestFinished(openRoomForTest({
    answers: Object.fromEntries(Object.entries(answers).map(([name, make]) => [name, () => make(ada)])),
    requestSteps: [{ id: 'choices', order: 1, collect(context) {
      const { toolsContext, knowledgeStacksContext, liveContextsContext } = context.extraContext
      // Adds three entries for a request: indexes 0 to 2 belong to the first answer and 3 to 5 to
      // the second.
      arrived.push(toolsContext?.toolsetsInfo?.toolsetIds, knowledgeStacksContext.knowledgeStacksInfo?.knowledgeStackIds, liveContextsContext?.liveContextsInfo?.liveContextIds)
      return context
    } }],
  }))
  const { run, split } = await openChat()
  useActiveTextConversationSession().activeConversation.isCrewSession = 'activeCrew' in answers
  await run({ snapshotArgs: { prompt: 'one', partialModelInfo: modelOf('m-reason'), ...choicesOf('of step') } })
  expect(arrived).toEqual([expected, expected, expected])
  // Asks for another answer without repeating the arguments. The choices and 'm-reason' have to be
  // found again from the first one.
  await run({ isMeta: true, type: 'r' })
  expect(arrived.slice(3)).toEqual(arrived.slice(0, 3))
  const [first, second] = world.chatRequests()
  expect(first).toMatchObject({ model: 'm-reason' })
  expect(second).toEqual(first)
  // Both answers must hang below the same prompt, as siblings, and carry the same persona.
  // `expected` has one entry only in the row without Ada, where the persona id is undefined.
  const { children } = split.tree.findNodeInTree(split.leafNode!.branchParentId!)!
  expect(children.map(({ extras }) => extras?.personaContext?.id)).toEqual(Array.from({ length: 2 }).fill(expected.length > 1 ? 'Ada' : undefined))
})

it('goes on with the answer and not with a persona\'s comment on it', async () => {
  const fewShotPrompts = [{ type: 'user', text: 'Ping' }, { type: 'assistant', text: 'Pong' }]
  const critic = persona('Critic', { isAutoResponder: true, fewShotPrompts, extras: { showFewShotPromptsInConversation: true } } as never)
  onTestFinished(openRoomForTest({ answers: { activePersona: () => critic } }))
  const { run, shown } = await openChat()
  // The step hands back the model's answer, although Critic's comment comes after it and ends the
  // branch.
  expect(await run({ snapshotArgs: { prompt: 'one' } })).toBe('You said: one')
  expect(shown()).toEqual(['one', 'You said: one', 'Ping', 'Pong', 'You are Critic.', 'You said: You are Critic.'])
  // The leaf is now the comment, yet regenerating must go back to the answer. Otherwise this would
  // give "You said: You are Critic."
  expect(await run({ isMeta: true, type: 'r' })).toBe('You said: one')
})

it('takes and runs a step while the split is still loading', async () => {
  const { session, splitId } = await world.openNewChat()
  // Saves, resets and reopens the conversation, so that its split has to be loaded again.
  await session.saveActiveConversation()
  const { id } = session.activeConversation
  await session.reset()
  await session.loadConversation({ conversationTextId: id })
  const { sending, steps } = useSplit(splitId)
  // Deliberately not awaited: the snapshot and the step below have to cope with a load that is
  // still under way.
  void sending.initializeChatSplit('test')
  expect(steps.takeSnapshotOfAssistantMessageArgs().unwrap()).toMatchObject({ partialModelInfo: { id: 'm-ok' } })
  expect(await steps.backfillAndSendMessageToAssistant({ snapshotArgs: { prompt: 'one' } })).toBe('You said: one')
})

it('says why a reply failed, and does not write its prompt again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { run, shown } = await openChat('m-error')
  // The second attempt repeats the same step. The prompt must still stand there once, followed by
  // the text of the failed reply.
  for (let attempt = 0; attempt < 2; attempt++)
    await expect(run({ snapshotArgs: { prompt: 'one' } })).rejects.toMatchObject({ cause: expect.stringContaining('run out of memory') })
  expect(shown()).toEqual(['one', expect.any(String)])
})

it.each([[null], [{ isAutoResponder: true }]])('takes an empty reply for a failure, so that nothing is made of it, with the persona %o', async (commenting) => {
  // With null the expression stays null, so the first row has no persona at all.
  onTestFinished(openRoomForTest({ answers: { activePersona: () => commenting && persona('Critic', commenting) } }))
  const { run, shown } = await openChat('m-empty')
  for (let attempt = 0; attempt < 2; attempt++)
    await expect(run({ snapshotArgs: { prompt: 'one' } })).rejects.toThrow('The model answered nothing')
  // Regenerating meets the same empty reply and must fail like the two attempts before it.
  await expect(run({ isMeta: true, type: 'r' })).rejects.toThrow('The model answered nothing')
  expect(await run({ snapshotArgs: { prompt: 'one', partialModelInfo: modelOf('m-ok') }, usesFallbackModel: true, hasFailed: true })).toBe('You said: one')
  // Neither the empty replies nor a second copy of the prompt remain in the branch. The row with
  // Critic expects no comment either.
  expect(shown()).toEqual(['one', 'You said: one'])
})

it('takes a failed step for done once its user has regenerated the reply', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { run, shown, split, splitId } = await openChat('m-error')
  const step = { snapshotArgs: { prompt: 'one' } }
  await expect(run(step)).rejects.toThrow()
  const { models } = useLanguageModelsRegistryStore().availableLanguageModelInferenceProviders[0]!
  await useChatSplitOptions(splitId).updateLanguageModel(models.find(({ id }) => id === 'm-ok')!)
  // The leaf is the failed reply and its branch parent is the prompt, which is sent again with the
  // model chosen above.
  await useSplit(splitId).branches.resendMessage(split.tree.findNodeInTree(split.leafNode!.branchParentId!)!)
  // The regenerated reply is handed back and no new one is written, or the list below would be
  // longer.
  expect(await run({ ...step, hasFailed: true })).toBe('You said: one')
  // The next step may ask the same.
  await run(step)
  // The second pair comes from the last run. Without `hasFailed` an equal prompt is a step of its
  // own.
  expect(shown()).toEqual(['one', 'You said: one', 'one', 'You said: one'])
})

it('keeps the split from the user while a step is prepared, and lets them stop it', async () => {
  const { run, split, shown } = await openChat('m-slow')
  const onStopped = vi.fn()
  // Not awaited, because the split must be busy as soon as the call returns, before the
  // preparation gets anywhere.
  const running = run({ snapshotArgs: { prompt: 'one' } }, { onStopped })
  expect(split.isBusy).toBe(true)
  split.stopStreaming()
  // A stopped step resolves with undefined and does not reject. The caller learns of the Stop
  // through `onStopped`, called once, and no prompt has been written.
  expect(await running).toBeUndefined()
  expect([onStopped.mock.calls.length, split.isBusy, shown()]).toEqual([1, false, []])
})

it('lets who has failed try it again, with the model that is to help out', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { run, shown } = await openChat()
  const ada = persona('Ada', { partialModelInfo: modelOf('m-error') })
  onTestFinished(openRoomForTest({ answers: { activePersona: () => ada } }))
  // Ada has a model of her own, so the 'm-ok' of the step is used only once `usesFallbackModel` is
  // set.
  const snapshotArgs = { prompt: 'one', partialModelInfo: modelOf('m-ok') }
  await expect(run({ snapshotArgs })).rejects.toThrow()
  await expect(run({ snapshotArgs })).rejects.toThrow()
  await run({ snapshotArgs, usesFallbackModel: true })
  const bob = persona('Bob', { partialModelInfo: modelOf('m-error') })
  await expect(run({ persona: bob, prompt: 'two' })).rejects.toThrow()
  // For a persona that the step itself brings, the helping model arrives as `modelInfoOverride`
  // and not in the snapshot.
  await run({ persona: { ...bob, modelInfoOverride: modelOf('m-ok') }, prompt: 'two', usesFallbackModel: true })
  // The first message holds the system prompt, so each entry pairs a model with its speaker. Both
  // personas keep speaking when the other model takes over.
  expect(world.chatRequests().map(({ model, messages }) => `${model}: ${messages[0].content}`)).toEqual(['m-error: You are Ada.', 'm-error: You are Ada.', 'm-ok: You are Ada.', 'm-error: You are Bob.', 'm-ok: You are Bob.'])
  expect(shown()).toEqual(['one', 'You said: one', 'two', 'You said: two'])
})

it('has the persona that is chosen for a failed step answer it with its files', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { run, split } = await openChat()
  let speaker = persona('Ada', { partialModelInfo: modelOf('m-error') })
  onTestFinished(openRoomForTest({ answers: { activePersona: () => speaker } }))
  // The attachment that is not selected must not reach the stored message.
  const step = { snapshotArgs: { prompt: 'one', partialSelectableAttachments: [{ id: 'of step', isSelected: true }, { id: 'taken out', isSelected: false }] } }
  await expect(run(step)).rejects.toThrow()
  speaker = persona('Bob', { partialSelectableAttachments: [{ id: 'of Bob', isSelected: true }] })
  expect(await run({ ...step, hasFailed: true })).toBe('You said: one')
  // A single child shows that the prompt was not written twice. Its files are those of the step,
  // followed by those of Bob, who replaced Ada.
  expect(split.tree.messageTree!.children).toMatchObject([{ attachments: [{ id: 'of step' }, { id: 'of Bob' }] }])
  expect(world.chatRequests()[1].messages[0].content).toBe('You are Bob.')
})

// Each member is named after its model. In the first row one member can answer at once and the
// other needs help, in the second the only member needs it. Each answer follows its own copy of
// the prompt, which explains the repeated 'one'.
it.each([
  ['one member', ['m-ok', 'm-gone'], ['one', 'one', 'You said: one', 'one', 'You said: one']],
  ['all', ['m-gone'], ['one', 'one', 'You said: one']],
])('lets another model help out where that of %s of a crew is gone', async (_, models, expected) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { run, shown, splitId } = await openChat()
  // Leaves the split without a model, so that help can come only from the step.
  await useChatSplitOptions(splitId).updateLanguageModel(null)
  useActiveTextConversationSession().activeConversation.isCrewSession = true
  const personas = models.map(model => ({ personaId: model, shouldRespond: true, persona: persona(model, { partialModelInfo: modelOf(model) }) }))
  onTestFinished(openRoomForTest({ answers: { activeCrew: () => ({ id: 'crew', responseMode: 'auto', contextMode: 'independent', personas }) as unknown as Crew } }))
  const snapshotArgs = { prompt: 'one', partialModelInfo: modelOf('m-ok') }
  await expect(run({ snapshotArgs })).rejects.toThrow()
  await run({ snapshotArgs, usesFallbackModel: true })
  expect(shown()).toEqual(expected)
})

it('goes on where the page was closed in the middle of a crew\'s answers', async () => {
  const { run, split } = await openChat('m-slow')
  useActiveTextConversationSession().activeConversation.isCrewSession = true
  const members = ['Ada', 'Bob'].map(name => ({ personaId: name, shouldRespond: true, persona: persona(name) }))
  onTestFinished(openRoomForTest({ answers: { activeCrew: () => ({ id: 'crew', responseMode: 'auto', contextMode: 'independent', personas: members }) as unknown as Crew } }))
  const step = { snapshotArgs: { prompt: 'one', partialModelInfo: modelOf('m-slow') } }
  const running = run(step)
  // Waits until text has arrived, so that the cut falls in the middle of an answer and not before
  // it.
  await vi.waitFor(() => expect(split.leafNode!.content).toMatchObject([{ type: 'text' }]), { timeout: 5000 })
  split.stopStreaming()
  await running

  // Changes the same objects that the room hands out, so the resumed run uses the quick model for
  // both members.
  members.forEach(({ persona }) => persona.partialModelInfo = modelOf('m-ok'))
  await run({ ...step, wasCutOff: true })
  const lineage = split.tree.collectLineageMessageNodesInTree(split.leafNode!.id)
  // Copies of the prompt written for members are hidden. Exactly one visible prompt means that
  // resuming did not write it again.
  expect(lineage.filter(({ role, visibility }) => role === 'user' && visibility !== 'hidden')).toHaveLength(1)
  // Messages without a persona drop out through the empty array. Each member must appear once, in
  // the order of the crew.
  expect(lineage.flatMap(({ extras }) => extras?.personaContext?.id ?? [])).toEqual(['Ada', 'Bob'])
})
