/*
 * Drives whole sends through a chat world that is set up anew for each test, and checks what the
 * model was asked and which messages were stored. A test chooses who speaks by putting its own
 * `activePersona` or `activeCrew` into the room. It then submits a prompt, waits until the split
 * is idle, and reads the requests by their index in the order in which they were made. That order
 * is why waiting matters: a comment or a crew member's answer begins only after an earlier reply.
 * Most system texts are of the form "You are Ada.", so that a request shows at once who was
 * speaking.
 */
import type { Answers } from '#ui/core/room.ts'
import type { PersonaRow } from '#ui/data/schema/schema.ts'
import type { Crew, SplitPersona } from './personaAnswers.ts'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { watch } from 'vue'
import { startChatWorld } from '#test/chatWorld.ts'
import { Result } from '#ui/core/result.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { archiveConversationTexts, fetchConversationTextById } from '#ui/data/conversations/conversationTexts.ts'
import { fetchChatSplitMessages } from '#ui/data/conversations/messages.ts'
import { openingOf } from '#ui/models/call/request/ownPrompts.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useChatSplitOptions } from '../../split/chatSplitOptions.ts'
import { useSplitChoices } from '../../split/splitChoices.ts'
import { useStickyPromptStore } from '../../split/stickyPromptStore.ts'
import { useSplitSync } from '../../split/useSplitSync.ts'
import * as contextShieldSummary from '../contextShieldSummary.ts'
import { useEditedBranches } from '../editedBranches.ts'
import { useSplit } from '../split.ts'
import { applyPersonaSendSettings, extrasOfPersona, mergeSystemPrompts } from './personaSettings.ts'

/**
 * Requests are counted from the start of a world, so indexes such as `chatRequests()[1]` hold only
 * because no test shares its world with another.
 */
let world: Awaited<ReturnType<typeof startChatWorld>>
beforeEach(async () => world = await startChatWorld())
afterEach(() => world.stop())

/**
 * `openRoomForTest` returns the function that closes the room again. Handing it to
 * `onTestFinished` takes the answers away even when an expectation fails.
 */
const answer = (answers: Partial<Answers>) => onTestFinished(openRoomForTest({ answers }))

/**
 * The id serves as the name and in the text too. `changes` are spread last and replace whole
 * fields: a changed `systemPrompt` without a `mode` has none. The cast covers the columns of a row
 * that are left out here.
 */
const persona = (id: string, changes: Partial<SplitPersona> = {}) => ({ id, name: id, systemPrompt: { text: `You are ${id}.`, mode: 'append' }, extras: null, ...changes }) as unknown as SplitPersona

/** The last one still lacks its answer, which the persona's editor keeps. */
const fewShotPrompts = [{ type: 'user' as const, text: 'Ping' }, { type: 'assistant' as const, text: 'Pong' }, { type: 'user' as const, text: 'And?' }, { type: 'assistant' as const, text: ' ' }]

/**
 * Joins the world's chat with the persona functions of the same split, so that a test can go
 * through the composer's way or call `sendAsPersona`, `withComment` and the others directly.
 */
async function openChat(modelId?: 'm-slow') {
  const chat = await world.openNewChat(modelId)
  return { ...chat, ...useSplit(chat.splitId).personas }
}

// The last two rows are the edge cases. A text that the split's own prompt already contains is not
// added a second time, and an own prompt of nothing but a space counts as empty, so no blank line
// is put before the persona's text.
it.each([
  ['append', 'Be brief.', 'Be brief.\n\nYou are Ada.'],
  ['prepend', 'Be brief.', 'You are Ada.\n\nBe brief.'],
  ['replace', 'Be brief.', 'You are Ada.'],
  ['append', 'Hm. You are Ada.', 'Hm. You are Ada.'],
  ['prepend', ' ', 'You are Ada.'],
] as const)('a persona that %ss joins "%s"', (mode, own, merged) => {
  expect(mergeSystemPrompts(own, { text: 'You are Ada.', mode })).toBe(merged)
})

it('leaves the chat what it has chosen where nothing is left of the persona\'s own choice', async () => {
  const ofChat = { toolsContext: { toolsetsInfo: { toolsetIds: ['t'] } }, knowledgeStacksContext: { knowledgeStacksInfo: { knowledgeStackIds: ['s'] } } }
  const ada = persona('Ada', { partialRTDInfo: { isEnabled: false } as never, partialToolsetsInfo: { toolsetIds: [] }, partialKnowledgeStacksInfo: { knowledgeStackIds: [] }, partialLiveContextsInfo: { liveContextIds: [] } as never })
  // Empty id lists and a disabled setting are no choice. If they were taken for one, they would
  // replace the chat's toolset `t` and stack `s` with nothing.
  expect(await applyPersonaSendSettings(ada, ofChat)).toEqual(ofChat)
  const files = ['a', 'b'].map(id => ({ id, isSelected: false }))
  const attachments = [{ id: 'a', isSelected: true }]
  // Both files of the persona are deselected, so the chat's own attachment has to survive,
  // although one of the persona's has the same id `a`.
  expect(await extrasOfPersona({ ...ada, partialSelectableAttachments: files }, '', { attachmentsContext: { attachments } })).toMatchObject({ attachmentsContext: { attachments } })
})

it('answers as the active persona, with its own model, examples and text', async () => {
  const { split, splitId } = await openChat()
  const ada = persona('Ada', { fewShotPrompts })
  answer({ activePersona: () => ada })
  await split.submitAndSync({ prompt: 'Hello' })
  await world.untilIdle(split)
  // Four example messages are set, but only Ping and Pong arrive: the question "And?" is dropped
  // together with its blank answer. The examples stand between the system text and the prompt.
  expect(world.chatRequests()[0].messages).toEqual([
    { role: 'system', content: 'You are Ada.' },
    { role: 'user', content: 'Ping' },
    { role: 'assistant', content: 'Pong' },
    { role: 'user', content: 'Hello' },
  ])
  // `sendAsPersona` joins the text to the split's prompt once the request is collected. It does so
  // here because Ada is no automatic responder and neither a crew nor a turnstile is involved.
  expect(useChatSplitOptions(splitId).currentSystemPrompt).toMatchObject({ text: 'You are Ada.' })
  expect((await fetchChatSplitMessages(splitId))[1]!.extras).toMatchObject({ personaContext: { id: 'Ada' } })

  // The persona's text stands in the split's own now, beside what the user has added.
  useChatSplitOptions(splitId).updateCurrentSystemPrompt('Be brief.\n\nYou are Ada.')
  await split.submitAndSync({ prompt: 'Again' })
  await world.untilIdle(split)
  expect(world.chatRequests()[1].messages[0]).toEqual({ role: 'system', content: 'Be brief.\n\nYou are Ada.' })

  // The persona gets as many earlier messages as it is set to, also when it answers once more.
  ada.extras = { contextMessagesCount: 2 }
  // `activePersona` hands out the same object each time, so the changed `extras` apply from this
  // send on.
  await split.submitAndSync({ prompt: 'Third' })
  await world.untilIdle(split)
  // The message before the last one is the prompt "Third", since its reply stands at the end.
  // Resending it makes the fourth request.
  await useEditedBranches(split).resendMessage(split.tree.findNodeInTree((await fetchChatSplitMessages(splitId)).at(-2)!.id)!)
  // Skipping two requests leaves the third send and its repetition. Skipping three messages in
  // each leaves out the system text, Ping and Pong. What remains is two earlier messages and the
  // prompt, so neither the examples nor the prompt count towards the limit of 2.
  expect(world.chatRequests().slice(2).map(({ messages }) => messages.slice(3).map(({ content }: { content: string }) => content))).toEqual(Array.from({ length: 2 }, () => ['Again', 'You said: Again', 'Third']))

  // Another persona does not inherit Ada's text. What the user has written stays.
  await useSplitChoices(splitId).choose('personaInfo', { id: 'Bob' })
  // Ada's text is taken out some time after the choice, hence the waiting. From "Be brief.\n\nYou
  // are Ada." the blank line goes as well.
  await vi.waitFor(() => expect(useChatSplitOptions(splitId).currentSystemPrompt).toMatchObject({ text: 'Be brief.' }))
})

it('asks nobody when the user adds a reply of their own', async () => {
  const { split } = await openChat()
  answer({ activePersona: () => persona('Ada') })
  // With `asAssistant` the text is stored as a reply, and even an active persona must not cause a
  // request.
  await split.submitAndSync({ prompt: 'I am sure', asAssistant: true })
  await world.untilIdle(split)
  expect(split.leafNode).toMatchObject({ role: 'assistant', content: [{ text: 'I am sure' }] })
  expect(world.chatRequests()).toEqual([])
})

it('takes the next prompt as soon as a reply is there, where no persona comments on it', async () => {
  const { split, withComment } = await openChat()
  answer({ activePersona: () => persona('Ada') })
  const changes: boolean[] = []
  // The synchronous flush records each change of `isBusy`. With a deferred one, a short second
  // busy phase could pass unseen.
  onTestFinished(watch(() => split.isBusy, isBusy => changes.push(isBusy), { flush: 'sync' }))
  const request = (await split.collect('Hello')).unwrap()
  await withComment(() => split.askModelOfSplit(request))
  // Ada is no automatic responder, so `withComment` holds nothing and looks for a commentator once
  // more only after the split is free. A hold or a comment would add further changes to the list.
  expect(changes).toEqual([true, false])
})

it('lets an automatic persona answer once after the reply', async () => {
  const { session, split, splitId, handleSendPersona } = await openChat()
  answer({ activePersona: () => persona('Critic', { isAutoResponder: true }) })
  await split.submitAndSync({ prompt: 'Hello' })
  // The four messages are the prompt, the model's reply, the persona's text sent as a prompt, and
  // its comment.
  await vi.waitFor(async () => expect(await fetchChatSplitMessages(splitId)).toHaveLength(4), { timeout: 5000 })
  await world.untilIdle(split)
  expect(world.chatRequests().map(({ messages }) => messages[0].content)).toEqual(['Hello', 'You are Critic.'])
  // The persona's text is for its own answers, not for the chat.
  expect(useChatSplitOptions(splitId).currentSystemPrompt?.text).toBeFalsy()

  // The persona speaks once when it is asked to, and also when the user leaves the conversation during the reply.
  const { id } = session.activeConversation
  await archiveConversationTexts([id], '2026-01-01 00:00:00')
  // Being asked for restores the conversation from the archive. The count then goes from 4 to 6,
  // not to 8, because an automatic persona's own answer is asked for without `withComment` and so
  // draws no further comment.
  expect(await handleSendPersona()).toBe(true)
  expect(await fetchChatSplitMessages(splitId)).toHaveLength(6)
  expect((await fetchConversationTextById(id)).unwrap()?.archivedAt).toBeNull()
  onTestFinished(openRoomForTest({ beforeRead: [() => archiveConversationTexts([id], '2026-01-01 00:00:00')] }))
  await split.submitAndSync({ prompt: 'And?' })
  // Leaving must happen while the reply is streaming. By then `withComment` has taken its hold,
  // which keeps the split for the comment although another conversation is opened.
  await vi.waitFor(() => expect(split.isStreaming).toBe(true))
  session.startTransientConversation({})
  // Six messages were there. The prompt, the reply, the persona's text and its comment make ten,
  // so index 9 is the finished comment.
  await vi.waitFor(async () => expect(await fetchChatSplitMessages(splitId)).toMatchObject({ length: 10, 9: { extras: { isStreaming: false, personaContext: { id: 'Critic' } } } }))
  // Whoever archives the conversation before the persona comments finds it in the archive.
  expect((await fetchConversationTextById(id)).unwrap()?.archivedAt).toBeTruthy()
})

it('sees with a pinned prompt what was asked last and was answered since', async () => {
  const { session, split, splitId } = await openChat()
  // System messages are left out, so that the lists show just the conversation that each request
  // carried.
  const told = () => world.chatRequests().map(({ messages }) => messages.filter(({ role }: { role: string }) => role !== 'system').map(({ content }: { content: string | { text: string }[] }) => content))
  await split.submitAndSync({ prompt: 'Before' })
  await world.untilIdle(split)
  useSplitSync(splitId).isStickyPromptPinned.value = true
  await useStickyPromptStore().setStickyPromptPayload({ payload: { prompt: 'Rhyme.' }, isEnabled: true, originator: splitId })
  const pinned = (prompt: string) => `<StickyPrompt>Rhyme.</StickyPrompt>\n\n${prompt}`

  // This room is closed by hand in the middle of the test. Left open until the end, the automatic
  // persona would still be offered when the crew's turn comes.
  const closeRoom = openRoomForTest({ answers: { activePersona: () => persona('Critic', { isAutoResponder: true }) } })
  await split.submitAndSync({ prompt: 'Hello' })
  await world.untilIdle(split)
  closeRoom()
  // A pinned prompt goes out without the earlier exchange, so "Before" is not in this request.
  expect(told()[1]).toEqual([pinned('Hello')])
  // The comment, in contrast, gets the earlier exchange, the pinned prompt and the reply to it,
  // and then the persona's own text as the last message.
  expect(told()[2]).toEqual(['Before', expect.anything(), pinned('Hello'), expect.anything(), 'You are Critic.'])

  session.activeConversation.isCrewSession = true
  const members = ['Ada', 'Bob'].map(name => ({ personaId: name, shouldRespond: true, persona: persona(name) as PersonaRow }))
  answer({ activeCrew: () => ({ id: 'crew', responseMode: 'auto', contextMode: 'contextual', personas: members }) as unknown as Crew })
  await split.submitAndSync({ prompt: 'All' })
  await world.untilIdle(split)
  // The first member sees the pinned prompt alone. The second also sees what came since: Ada's
  // opening, joined to the prompt in one user message, then her reply, then his own instruction.
  expect(told().slice(3)).toEqual([[pinned('All')], [`${pinned('All')}\n\n${openingOf('Ada')}`, expect.anything(), expect.stringContaining('Respond as "Bob"')]])
})

it('keeps the conversation when a persona gets no summary of it', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { split } = await openChat()
  answer({ activePersona: () => persona('Ada', { contextShieldInfo: { isEnabled: true, position: 'after', summarize: true } }) })
  // The shield is applied after each reply. While the summary fails, no message may be cut off, or
  // the conversation would be lost to the model without anything in its place.
  const summarize = vi.spyOn(contextShieldSummary, 'generateContextShieldSummary').mockResolvedValue(Result.err(new Error('offline')))
  const say = async (prompt: string) => {
    await split.submitAndSync({ prompt })
    await world.untilIdle(split)
  }
  await say('I am Eva')
  await say('Who am I?')
  summarize.mockResolvedValue(Result.ok({ message: 'She is Eva.' }))
  await say('Go on')
  await say('And now?')
  // Each request has one system message. Without a summary the lengths grow by a prompt and a
  // reply: 2, 4, 6. The summary first succeeds after "Go on" is answered, so the fourth request is
  // down to the system message and the new prompt.
  expect(world.chatRequests().map(({ messages }) => messages.length)).toEqual([2, 4, 6, 2])
  expect(world.chatRequests()[3].messages[0].content).toContain('She is Eva.')
})

it('writes the examples of a persona into the conversation once, and sends them along where they are out of reach', async () => {
  const { split, splitId } = await openChat()
  const ada = persona('Ada', { extras: { showFewShotPromptsInConversation: true }, fewShotPrompts })
  answer({ activePersona: () => ada })
  for (const prompt of ['One', 'Two']) {
    await split.submitAndSync({ prompt })
    await world.untilIdle(split)
  }
  ada.extras = { ...ada.extras, contextMessagesCount: 2 }
  await split.submitAndSync({ prompt: 'Three' })
  await world.untilIdle(split)
  // Two examples and three prompts with their replies make eight. Examples written again for each
  // prompt would make twelve.
  expect(await fetchChatSplitMessages(splitId)).toHaveLength(8)
  const texts = world.chatRequests().map(({ messages }) => messages.slice(1).map(({ content }: { content: string }) => content))
  // In the second request the examples come from the conversation itself. In the third the window
  // of 2 reaches back only to "Two", so they are put in front again without being stored anew.
  expect(texts).toEqual([['Ping', 'Pong', 'One'], ['Ping', 'Pong', 'One', 'You said: One', 'Two'], ['Ping', 'Pong', 'Two', 'You said: Two', 'Three']])
})

it('lets the persona answer again that is chosen, with its files', async () => {
  const { split } = await openChat()
  // `activePersona` reads this variable at each call, so assigning another persona later changes
  // who answers next.
  let speaker = persona('Ada', { partialModelInfo: { id: 'm-reason', providerId: useLanguageModelsRegistryStore().availableLanguageModelInferenceProviders[0]!.id } })
  answer({ activePersona: () => speaker })
  await split.submitAndSync({ prompt: 'Helo' })
  await world.untilIdle(split)
  const [prompt] = split.tree.messageTree!.children
  const { saveUserMessageAsBranch, resendMessage } = useSplit(split.chatSplitId).branches
  const edit = { originalMessageId: prompt!.id, editedContent: [{ type: 'text' as const, text: 'Hello' }] }
  expect((await saveUserMessageAsBranch(edit)).isOk).toBe(true)
  // The edited text goes out on a new branch, with the model that Ada brings along.
  expect(world.chatRequests()[1]).toMatchObject({ model: 'm-reason', messages: [{ content: 'You are Ada.' }, { content: 'Hello' }] })
  expect(split.leafNode!.extras).toMatchObject({ personaContext: { id: 'Ada' } })

  speaker = persona('Bob', { partialSelectableAttachments: [{ id: 'of Bob' }] })
  await resendMessage(prompt!)
  // The prompt keeps Ada's reply as its first child and gets Bob's as the second. Bob's file is
  // written onto the prompt itself.
  expect(split.tree.findNodeInTree(prompt!.id)).toMatchObject({ attachments: [{ id: 'of Bob' }], children: [{}, { extras: { personaContext: { id: 'Bob' } } }] })
  // Bob sets no model, so the chat's own answers. The prompt is still "Helo", because the edit
  // went to a branch of its own.
  expect(world.chatRequests()[2]).toMatchObject({ model: 'm-ok', messages: [{ content: 'You are Bob.' }, { content: 'Helo' }] })
  speaker = persona('Bob', { partialSelectableAttachments: [{ id: 'of Bob' }, { id: 'new' }] })
  await saveUserMessageAsBranch(edit)
  // The original prompt already carries `of Bob`, and Bob brings it again with `new`. The branch
  // must hold each file once.
  expect(split.tree.messageTree!.children.at(-1)!.attachments).toEqual([{ id: 'of Bob' }, { id: 'new' }])
})

it('keeps what a persona is told and says to itself, where the persona is set to', async () => {
  const { split, splitId, sendAsPersona } = await openChat()
  const ada = persona('Ada', { extras: { isolateResponse: true, hideAndIsolateSystemPrompt: true } })
  await sendAsPersona({ persona: ada, prompt: 'Hello' })
  // Without a prompt the persona's own text is sent in its place, and it is this message that
  // `hideAndIsolateSystemPrompt` hides.
  await sendAsPersona({ persona: ada, prompt: '' })
  await split.submitAndSync({ prompt: 'And you?' })
  await world.untilIdle(split)
  const [, ofAda, ofOthers] = world.chatRequests().map(({ messages }) => JSON.stringify(messages))
  expect(ofAda).toContain('You said: Hello')
  expect(ofOthers).not.toContain('You said')
  // In pairs: the user's visible prompt with an isolated reply, the hidden text with an isolated
  // reply, and an ordinary exchange. Ada's second request may contain her first reply, the later
  // one to the plain model may not.
  expect((await fetchChatSplitMessages(splitId)).map(({ visibility }) => visibility)).toEqual([null, 'isolatedContext', 'isolatedContextHidden', 'isolatedContext', null, null])
})

it.each([
  ['to a persona with examples', { activePersona: () => persona('Ada', { fewShotPrompts, extras: { showFewShotPromptsInConversation: true } as never }) }],
  ['to a crew', { activeCrew: () => ({ id: 'crew', responseMode: 'manual', personas: [] }) as unknown as Crew }],
  ['as a reply', {}],
] as [string, Partial<Answers>][])('takes what is sent %s out of the composer as soon as it is stored, and not before', async (way, answers) => {
  const { session, split } = await openChat()
  session.activeConversation.isCrewSession = Boolean(answers.activeCrew)
  answer(answers)
  split.prompt = 'Hello'
  const emptied: unknown[] = []
  // Records the last message at the very moment the composer changes. A deferred watcher would see
  // a later state of the conversation.
  onTestFinished(watch(() => split.prompt, text => emptied.push([text, split.leafNode!.content]), { flush: 'sync' }))
  await split.submitAndSync({ prompt: 'Hello', asAssistant: way === 'as a reply' })
  await world.untilIdle(split)
  // One entry means that the composer was emptied once, with "Hello" already stored as the last
  // message. The examples are written first, and storing them must not empty it.
  expect(emptied).toEqual([['', [{ type: 'text', text: 'Hello' }]]])
})

it('lets the mentioned members of a crew answer one after the other, each from its own role', async () => {
  const { session, split, splitId } = await openChat()
  session.activeConversation.isCrewSession = true
  const files = [{ id: 'of Bob' }]
  const members = ['Ada', 'Bob', 'Eve'].map(name => ({ personaId: name, shouldRespond: true, persona: persona(name, { partialSelectableAttachments: name === 'Bob' ? files : null }) as PersonaRow }))
  const crew = { id: 'crew', responseMode: 'auto', executionMode: 'parallel', contextMode: 'contextual', personas: members } as unknown as Crew
  answer({ activeCrew: () => crew, parseCrewMentions: () => ['Bob', 'Ada'] })
  await split.submitAndSync({ prompt: '@Bob @Ada Hello' })
  await world.untilIdle(split)
  // Idleness alone does not show that both members have been asked, so the second request is
  // waited for, and after it the end of its reply.
  await vi.waitFor(() => expect(world.chatRequests()).toHaveLength(2), { timeout: 5000 })
  await world.untilIdle(split)

  const [forBob, forAda] = world.chatRequests().map(({ messages }) => messages)
  expect(forBob).toMatchObject([{ content: expect.stringMatching(/^You are Bob\.\n\nYou are Bob, one member/) }, { role: 'user', content: '@Bob @Ada Hello' }])
  // Ada is told to continue from Bob's reply, although the crew's `executionMode` is `parallel`.
  // The order is that of the mentions, not of the member list, and Eve is not asked.
  expect(forAda.at(-1).content).toMatch(/^Respond as "Ada"\. Continue from the prior assistant reply/)
  const stored = await fetchChatSplitMessages(splitId)
  expect(stored.map(({ role, visibility }) => `${role} ${visibility}`)).toEqual(['user null', 'user hidden', 'assistant null', 'user hidden', 'assistant null'])
  expect(stored[0]!.extras).toMatchObject({ crewTargetPersonaIds: ['Bob', 'Ada'] })
  // Each member's files hang on the hidden message that precedes its reply, so Bob's file does not
  // pass to Ada.
  expect([stored[1]!.attachments, stored[3]!.attachments]).toEqual([files, []])
  expect(JSON.stringify(world.titleRequests())).toContain('INPUT:\\n\\n@Bob @Ada Hello')

  // The persona that has written a reply writes it once more.
  expect(await useEditedBranches(split).resendMessage(split.tree.findNodeInTree(stored[3]!.id)!)).toBe(true)
  // The fourth stored message is Ada's hidden instruction. Resending it must rebuild her request
  // exactly, although Bob was mentioned first.
  expect(world.chatRequests()[2].messages).toEqual(forAda)
  expect(split.leafNode!.extras).toMatchObject({ personaContext: { id: 'Ada' } })
})

it('asks a crew the question as its user has corrected it', async () => {
  const { session, split, triggerResponses } = await openChat()
  session.activeConversation.isCrewSession = true
  answer({ activeCrew: () => ({ id: 'crew', responseMode: 'auto', personas: [{ personaId: 'Ada', shouldRespond: true, persona: persona('Ada') }] }) as unknown as Crew })
  await split.submitAndSync({ prompt: 'Worth 9000?' })
  await world.untilIdle(split)
  // The correction is made in the stored message without sending anything, so the crew has to read
  // the question from the tree when it is triggered.
  await split.tree.updateMessageNode(split.tree.messageTree!.children[0]!.id, { content: [{ type: 'text', text: 'Worth 4000?' }] })
  const { id } = session.activeConversation
  await archiveConversationTexts([id], '2026-01-01 00:00:00')
  await triggerResponses()
  expect(world.chatRequests()[1].messages.at(-1)).toEqual({ role: 'user', content: 'Worth 4000?' })
  expect((await fetchConversationTextById(id)).unwrap()?.archivedAt).toBeNull()
})

it('silences a crew when one of its answers is stopped, and goes on with that one when asked', async () => {
  const { session, split, splitId } = await openChat('m-slow')
  session.activeConversation.isCrewSession = true
  const toolsets: unknown[] = []
  // This step only notes the toolsets of each request and must return the context, which the
  // request goes on with.
  onTestFinished(openRoomForTest({ requestSteps: [{ id: 'tools', order: 1, async collect(context) {
    toolsets.push(context.extraContext.toolsContext?.toolsetsInfo?.toolsetIds)
    return context
  } }] }))
  await useSplitChoices(splitId).choose('toolsetsInfo', { toolsetIds: ['of chat'] })
  const members = ['Ada', 'Bob'].map(name => ({ personaId: name, shouldRespond: true, persona: persona(name, { partialToolsetsInfo: { toolsetIds: [`of ${name}`] } }) as PersonaRow }))
  answer({ activeCrew: () => ({ id: 'crew', responseMode: 'auto', personas: members }) as unknown as Crew })
  await split.submitAndSync({ prompt: 'Hello' })
  // Stopping waits for the first text, so that there is a partial reply to go on with later.
  await vi.waitFor(() => expect(split.leafNode!.content).toMatchObject([{ type: 'text' }]), { timeout: 5000 })
  split.stopStreaming()
  await world.untilIdle(split)
  // The prompt, Ada's hidden instruction and her broken-off reply. Bob would have added two more.
  expect(await fetchChatSplitMessages(splitId)).toHaveLength(3)

  // Not awaited here, because the slow reply has to be stopped while it is running.
  const continued = useEditedBranches(split).continueGeneration()
  await vi.waitFor(() => expect(world.chatRequests()).toHaveLength(2), { timeout: 5000 })
  split.stopStreaming()
  expect(await continued).toBe(true)
  // The partial reply goes along as the last message, under Ada's system text, so the model
  // continues it in her role.
  expect(world.chatRequests()[1].messages).toMatchObject([{ content: expect.stringMatching(/^You are Ada\./) }, { role: 'user', content: 'Hello' }, { role: 'assistant' }])
  // The member's toolsets come before the chat's. The same list on continuing shows that the
  // settings of the member apply there too.
  expect(toolsets).toEqual([['of Ada', 'of chat'], ['of Ada', 'of chat']])
})

it('lets a persona without a text of its own answer, but begin nothing', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { sendAsPersona, splitId } = await openChat()
  const mute = persona('Mute', { systemPrompt: { text: '' } })
  // With neither a prompt nor a persona's text there is nothing to send. `sendAsPersona` gives up
  // before collecting a request, so no message is stored.
  expect(await sendAsPersona({ persona: mute, prompt: '' })).toBe(false)
  expect(await fetchChatSplitMessages(splitId)).toEqual([])
  expect(await sendAsPersona({ persona: mute, prompt: 'Hello' })).toBe(true)
})
