/*
 * Runs shadow personas in a whole test chat, from the reply that is counted to the analysis that
 * is stored. Each test starts its own world, and openWatchedChat gives it a conversation with one
 * exchange and an attached shadow persona; replies that begin after that reach the store through
 * the room. The checks on content rely on the test model answering with what it was sent.
 */
import type { PromptStep } from '#ui/chat/send/turnstileSteps.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { useEditedBranches } from '#ui/chat/send/editedBranches.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useChatSplitOptions } from '#ui/chat/split/chatSplitOptions.ts'
import { useLanguageModelInfoStore } from '#ui/chat/split/languageModelInfoStore.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { useStreamingFlag } from '#ui/core/conversations/streamingFlag.ts'
import { Result } from '#ui/core/result.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { findLiveContextResultsByIds } from '#ui/data/conversations/messageSideRows.ts'
import { saveLiveContextResults } from '#ui/data/tools/liveContexts.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useSplitTurnstileQueue } from '#ui/prompts/turnstiles/queue/splitQueues.ts'
import { usePersonasStore } from '../library/personasStore.ts'
import { streamUnstoredReply } from '../unstoredReply.ts'
import { useShadowPersonasStore } from './shadowPersonasStore.ts'

// The spy calls the real function, so runs work as usual while their calls can be counted. A test
// can replace a single call with mockImplementationOnce.
vi.mock(import('../unstoredReply.ts'), async original => ({ streamUnstoredReply: vi.fn((await original()).streamUnstoredReply) }))

let world: Awaited<ReturnType<typeof startChatWorld>>
beforeEach(async () => world = await startChatWorld())
afterEach(() => world.stop())

/** A conversation in which something was said, with a shadow persona. */
async function openWatchedChat(updateTrigger: 'everyMessage' | 'manual', partialModelInfo?: ModelInfo) {
  const { session, split, splitId } = await world.openNewChat()
  const say = async (prompt: string) => {
    await split.submitAndSync({ prompt })
    await world.untilIdle(split)
  }
  // Said before the room is opened with onReplyBegun, so this exchange is there to read but does
  // not count as a new reply.
  await say('Hello')
  const persona = (await usePersonasStore().savePersona({ name: 'Ada', systemPrompt: { text: 'You take notes.' }, partialModelInfo })).unwrap()
  const store = useShadowPersonasStore()
  const shadowPersona = (await store.saveShadowPersona({ name: 'Log', personaId: persona.id, config: { updateTrigger } })).unwrap()
  await Result.orThrow(store.attachShadowPersona(shadowPersona.id))
  onTestFinished(openRoomForTest({ onReplyBegun: [store.onReplyBegun] }))
  return { store, shadowPersona, say, split, splitId, conversationId: session.activeConversation.id, outputs: () => store.outputs.get(shadowPersona.id) ?? [] }
}

it('reads steps that run as one when they have come to their end', async () => {
  const { store, say, splitId, outputs } = await openWatchedChat('everyMessage')
  const steps = useSplitTurnstileQueue(splitId)
  steps.defaultModel.value = useLanguageModelInfoStore(splitId).languageModelInfo.modelInfo
  // The pause of 2 seconds before the second step is longer than the quiet second after which a
  // run starts, so a run would slip in between if the running steps did not hold it back.
  steps.applyTurnstileSyncState({ entries: [{ prompt: 'one' }, { prompt: 'two', delayInSeconds: 2 }, { prompt: 'three' }] })
  await steps.startRunning(async step => void await say((step as PromptStep).snapshotArgs!.prompt))
  expect(outputs()).toEqual([])
  await vi.waitFor(() => expect(outputs()).toHaveLength(1), { timeout: 5000 })
  expect(outputs()[0]!.content).toContain('User: three')
  // Three replies came, but those of a running queue count once, with the id of the first. The run
  // read that 1, which brings the count back to 0.
  expect(outputs()[0]!.triggerMessageIds).toHaveLength(1)
  expect(store.settings?.messageCountSinceProcess).toBe(0)
})

it('runs what was asked for one after the other, but not what was taken back', async () => {
  const { store, outputs } = await openWatchedChat('manual')
  // None of the three is awaited: an item joins the queue before the first await, so all are there
  // when the last is read. A second triggerProcessing would add nothing while one waits, hence
  // queueProcessing.
  void store.triggerProcessing()
  void store.queueProcessing()
  void store.queueProcessing()
  const last = store.queue.at(-1)!
  expect(await store.cancelQueueItem(last.id)).toBe(1)
  await vi.waitFor(() => expect(store.queue).toEqual([]), { timeout: 5000 })
  expect(outputs().map(({ version }) => version)).toEqual([2, 1])
})

it('gives the conversation to no other model while its own does not answer', async () => {
  const { store, outputs } = await openWatchedChat('manual', { id: 'local', providerId: 'off' })
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const before = world.chatRequests().length
  await store.triggerProcessing()
  await vi.waitFor(() => expect(store.queue).toEqual([]), { timeout: 5000 })
  expect([outputs(), world.chatRequests().length]).toEqual([[], before])
})

it('has what several models were told read by one on the own machine', async () => {
  const { store, split, outputs } = await openWatchedChat('manual')
  const close = await world.openSplit((await useActiveTextConversationSession().addNewSplit()).id)
  await close.submitAndSync({ prompt: 'For your ears only' })
  await world.untilIdle(close)
  await world.untilIdle(split)
  const far = (await useLanguageModelsRegistryStore().addNewLanguageModelsProvider({ name: 'Far', providerId: 'openaiCompatible', credentials: { apiKey: 'key' }, models: [{ id: 'far', label: 'far', purpose: { text: true, streaming: true } }], extras: { inferenceEndpoint: 'http://far.invalid/v1' } }, {})).unwrap()[0]!
  const reply = (await split.collect('From afar', undefined, { id: 'far', providerId: far.id })).unwrap()
  await Result.orThrow(split.replies.addMessageWithoutStreaming(reply, 'assistant'))
  // The first attachment named only the splits visible at that time, and these would stay the
  // default. Both are named so that the run reads what each was told.
  await Result.orThrow(store.attachShadowPersona(store.attached!.id, [split.chatSplitId, close.chatSplitId]))
  await store.triggerProcessing()
  expect(outputs()[0]?.modelInfo).toMatchObject({ id: 'm-ok' })
})

it('gives what a deleted provider was told to none that another split has', async () => {
  const { store, split, outputs } = await openWatchedChat('manual')
  const registry = useLanguageModelsRegistryStore()
  // Without id and createdAt the record can be added again as a second provider with the same
  // settings, so that both offer 'm-ok' and only the provider differs.
  const { id, createdAt, ...record } = registry.savedLanguageModelsProviders[0]!
  const gone = (await registry.addNewLanguageModelsProvider({ ...record, name: 'Gone' }, {})).unwrap()[0]!
  const other = await world.openSplit((await useActiveTextConversationSession().addNewSplit()).id)
  await registry.ensureInferenceProvidersReady()
  await useChatSplitOptions(other.chatSplitId).updateLanguageModel(registry.findModelAndProvider({ modelId: 'm-ok', providerId: gone.id }).model!)
  await other.submitAndSync({ prompt: 'For your ears only' })
  await world.untilIdle(other)
  await world.untilIdle(split)
  await Result.orThrow(registry.removeModelsProvider(gone.id))
  // The provider that is left is no server close by.
  await Result.orThrow(registry.updateLanguageModelProvider(id, { extras: { inferenceEndpoint: 'http://far.invalid/v1' } }))
  await Result.orThrow(store.attachShadowPersona(store.attached!.id, [split.chatSplitId, other.chatSplitId]))
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Earlier calls are forgotten here, while the wrapped function stays in place. Provider ids are
  // compared below rather than a count, so a failure shows which one was asked.
  vi.mocked(streamUnstoredReply).mockClear()
  await store.triggerProcessing()
  expect([outputs(), vi.mocked(streamUnstoredReply).mock.calls.map(([{ modelInfo }]) => modelInfo.providerId)]).toEqual([[], []])
})

it('keeps nothing that was fetched for an analysis that was stopped', async () => {
  const registry = useLanguageModelsRegistryStore()
  await registry.ensureInferenceProvidersReady()
  const providerId = registry.availableLanguageModelInferenceProviders[0]!.id
  const { store } = await openWatchedChat('manual', { id: 'm-slow', providerId })
  let fetched: string[] = []
  // This step saves a live context result while the request is being built and reports its id, so
  // there is something to remove when the run is stopped.
  onTestFinished(openRoomForTest({ requestSteps: [{ id: 'fetched', order: 1, async collect(context) {
    fetched = (await saveLiveContextResults([{ messageId: 'question', liveContextId: 'weather', data: { content: 'Rain' }, isSelected: true }])).unwrap().map(({ id }) => id)
    context.report({ liveContexts: { liveContextResultsIds: fetched } })
    return context
  } }] }))
  // Not awaited, because the run has to be stopped while it is under way. The request for 'm-slow'
  // shows that the step before it has saved its result.
  void store.triggerProcessing()
  await vi.waitFor(() => expect(world.chatRequests().at(-1)).toMatchObject({ model: 'm-slow' }), { timeout: 5000 })
  await store.cancelQueueItem(store.queue[0]!.id)
  await vi.waitFor(async () => expect((await findLiveContextResultsByIds(fetched)).unwrap()).toEqual([]), { timeout: 5000 })
  // Without this the test would also pass if the step had never run, since no ids find no rows.
  expect(fetched).toHaveLength(1)
})

it('reads the branch on which the chat goes on, and not a newer reply that was rejected', async () => {
  const { store, say, split, splitId, outputs } = await openWatchedChat('manual')
  // The leaf is the reply, so its branch parent is the prompt 'Hello'. Sending that again gives it
  // a second reply, and index 0 then leads back to the first, under which 'Onwards' is said.
  const prompt = split.tree.findNodeInTree(split.leafNode!.branchParentId!)!
  await useEditedBranches(split).resendMessage(prompt)
  await world.untilIdle(split)
  useMessageTree(splitId).setActiveLineagePathIndexForNode(prompt.id, 0)
  await say('Onwards')
  await store.triggerProcessing()
  expect(outputs()[0]!.content).toContain('User: Onwards')
})

it('hears all members of a crew that do not hear each other, and nothing that was looked up for them', async () => {
  const { store, split, outputs } = await openWatchedChat('manual')
  // Writes the ids of what was looked up for a reply into the text, so that any that reached the
  // shadow persona would show up as 'Live for' in the match below.
  onTestFinished(openRoomForTest({ userMessageTexts: [async (_, signal, reply) => reply?.liveContextResultsIds?.join()] }))
  await Result.orThrow(split.tree.appendAndSaveMessageNode({ role: 'user', content: [{ type: 'text', text: 'Go' }] }, split.leafNode!))
  for (const name of ['Ada', 'Bob']) {
    const hidden = (await split.tree.appendAndSaveMessageNode({ role: 'user', content: [], visibility: 'hidden', extras: { hiddenFromCrewContext: true } }, split.leafNode!)).unwrap()
    await Result.orThrow(split.tree.appendAndSaveMessageNode({
      role: 'assistant',
      content: [{ type: 'text', text: `Heard from ${name}` }],
      visibility: 'isolatedContext',
      liveContextResultsIds: [`Live for ${name}`],
      extras: { personaContext: { id: name, name } },
    }, hidden))
  }
  await store.triggerProcessing()
  expect(String(outputs()[0]!.content).match(/Heard from \w+|Live for \w+/g)).toEqual(['Heard from Ada', 'Heard from Bob'])
})

it('fills no variable into what a model has written', async () => {
  const { store, split, outputs } = await openWatchedChat('manual')
  const reply = (await split.collect('Write {VORN_LOCAL_TIMEZONE}')).unwrap()
  await Result.orThrow(split.replies.addMessageWithoutStreaming(reply, 'assistant'))
  await store.triggerProcessing()
  // The space after the brace is expected: it keeps the name from being read as a variable, and no
  // time zone takes its place.
  expect(outputs()[0]!.content).toContain('Write { VORN_LOCAL_TIMEZONE}')
})

it('reads a reply again that was still being written', async () => {
  const { store, splitId, conversationId, outputs } = await openWatchedChat('everyMessage')
  const isStreaming = useStreamingFlag(splitId)
  isStreaming.value = true
  // The reply counts 1, but its split is still streaming, so the run notes 1 - 1 = 0 replies as
  // read. The count stays at 1, which makes another run due once the split has fallen silent.
  await store.onReplyBegun({ conversationId, chatSplitId: splitId, messageId: 'reply' })
  await store.triggerProcessing()
  expect(outputs()).toHaveLength(1)
  isStreaming.value = false
  await vi.waitFor(() => expect(outputs()).toHaveLength(2), { timeout: 5000 })
})

it('gives a slow model of the user\'s own its time, before its first word and after', async () => {
  const { store, outputs } = await openWatchedChat('manual')
  // Five minutes pass before the first text and five after it, beyond the base limits of 60 and 90
  // seconds. Advancing the clock fires due timers at once, so a limit that was not extended would
  // abort the run and nothing would be stored.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
  onTestFinished(() => void vi.useRealTimers())
  vi.mocked(streamUnstoredReply).mockImplementationOnce(async ({ onGenerate }) => {
    const reply = { refId: 'run', status: 'finishedStreaming' as const, parts: [{ type: 'text' as const, text: 'Noted' }] }
    vi.advanceTimersByTime(5 * 60_000)
    onGenerate(reply)
    vi.advanceTimersByTime(5 * 60_000)
    return reply
  })
  await store.triggerProcessing()
  expect(outputs()).toMatchObject([{ content: 'Noted' }])
})

it.each([
  ['asks once more when a call fails soon', 1, 2],
  ['asks no second time when a call fails late, which may have to be paid for', 60, 1],
])('%s', async (_, seconds, calls) => {
  const { store } = await openWatchedChat('manual')
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.useFakeTimers({ toFake: ['performance'] })
  onTestFinished(() => void vi.useRealTimers())
  // Only the first call fails; a second one would reach the real function. The count includes the
  // failed call: after 1 second it is 2, after 60 seconds 1.
  vi.mocked(streamUnstoredReply).mockClear().mockImplementationOnce(async () => {
    vi.advanceTimersByTime(seconds * 1000)
    return { refId: 'run', status: 'error', parts: [], error: new Error('The provider is not available at the moment (status 502).') }
  })
  await store.triggerProcessing()
  expect(streamUnstoredReply).toHaveBeenCalledTimes(calls)
})
