/*
 * Asks questions in a chat that has knowledge stacks and checks what reaches the model, what is
 * kept with the reply and what the user is warned of. `openKnowingChat` writes stack rows,
 * composes their texts into the store and connects the chat with it; `send` then asks and answers
 * the reply with the kept records. Embeddings are replaced by two simple directions, so a test
 * decides by the word "ferry" which text fits a question. Requests, notifications and records pile
 * up within a test, so later expectations also see what earlier prompts left behind.
 */
import type { KnowledgeStacksInfo } from '#ui/data/schema/selections.ts'
import { eq } from 'drizzle-orm'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { overrideAddresses } from '#shared/addresses.ts'
import { startChatWorld } from '#test/chatWorld.ts'
import { compose, openKnowledge } from '#test/desktop/knowledgeClient.ts'
import { startReranker } from '#test/world/searchServices.ts'
import { streamSplitOneOffMessage } from '#ui/chat/messageActions/streamSplitOneOffMessage.ts'
import { withStickyPrompt } from '#ui/chat/request/stickyPrompt.ts'
import { createReplyWriter } from '#ui/chat/send/replyWriter.ts'
import { projectChoices } from '#ui/chat/session/projectChoices.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { deleteConversationTexts } from '#ui/data/conversations/conversationTexts.ts'
import { fetchChatSplitMessages } from '#ui/data/conversations/messages.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { inheritOptions } from '#ui/data/projects/inheritedOptions.ts'
import { schemaConversationTextMessageKnowledgeStackChunks, schemaKnowledgeStacks, schemaNotifications } from '#ui/data/schema/schema.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { KNOWLEDGE_STACK_TOOL_PREFIX } from '#ui/models/call/internalToolNames.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useModelSquadStore } from '#ui/models/squad/modelSquadStore.ts'
import { useJinaApiKeysStore } from '#ui/webdata/keys/jinaApiKeysStore.ts'
import { knowledge } from '../room.ts'
import { deleteForgottenChunks } from './keptChunks.ts'
import { resolveEffectiveKnowledgeStacksInfo } from './querySettings.ts'
import { createKnowledgeStackTools } from './stackTools.ts'

/** Texts are about the ferry or about anything else. */
const vectorOf = (text: string): [number, number] => /ferry/i.test(text) ? [0, 1] : [1, 0]
/**
 * Hoisted because `vi.mock` is moved above the other statements, and its factory would else reach
 * for a constant that does not exist yet.
 */
const embed = vi.hoisted(() => vi.fn())
vi.mock('../embedding/generateEmbeddings.ts', () => ({ generateEmbeddings: embed }))

/** A model's judgement that the question is about a whole document. */
vi.mock('#ui/webdata/query/synthesizeSearchQuery.ts', () => ({
  // Each question gets this judgement, but only the tests that set `fullContentContextLimit`
  // expect whole documents. The query 'written' should not turn up in the records, which hold the
  // user's own words.
  synthesizeSearchQuery: async () => ({ searchQuery: 'written', structuredQueryResult: { contentContext: 'fullContent', documentReferences: ['Crew.txt', 'Harbour.txt'] } }),
}))

let world: Awaited<ReturnType<typeof startChatWorld>>
let desktop: ReturnType<typeof openKnowledge>
beforeEach(async () => {
  world = await startChatWorld()
  onTestFinished(openRoomForTest(knowledge))
  // A single text is a question and points towards the ferry or away from it. A list gets vectors
  // at right angles, for three texts [1,0,0], [0,1,0] and [0,0,1], so no two of them resemble each
  // other.
  embed.mockReset().mockImplementation(async (texts: string | string[]) => typeof texts === 'string' ? vectorOf(texts) : texts.map((_, index) => texts.map((_, place) => Number(place === index))))
  desktop = openKnowledge()
  vi.stubEnv('VITE_DISABLE_DESKTOP_FETCH', 'true')
})
afterEach(async () => {
  await world.stop()
  vi.unstubAllGlobals()
  vi.unstubAllEnvs()
})

/** A chat that looks things up in these stacks, each with the texts of its one file. */
async function openKnowingChat(stacks: Record<string, string[]>, info: Partial<KnowledgeStacksInfo> = {}, model?: 'm-tool') {
  const chat = await world.openNewChat(model)
  const workspaceSlug = useWorkspacesStore().activeWorkspace!.slug
  for (const [id, texts] of Object.entries(stacks)) {
    // The row claims two chunks whatever is composed below, so a stack with an empty list looks
    // composed though the store has nothing of it. The empty `ks2` marker makes it a stack of the
    // current kind, and `numberOfChunks` 1 lets a single passage through unless a chat sets its
    // own numbers.
    await getWorkspaceDb().insert(schemaKnowledgeStacks).values({
      id,
      title: id,
      status: 'completed',
      composeSettings: { embeddingModel: { id: 'e', providerId: 'p' } },
      vectorInfo: { source: 'sqlite-vec', path: '', totalChunks: 2 },
      querySettings: { numberOfChunks: 1 },
      extras: { ks2: {} },
    })
    // File name and path follow from the stack's id: "Crew" gives `Crew.txt` and `/docs/Crew.txt`.
    // The mocked judgement names its documents that way, so the choice of an id decides whether a
    // stack can be given whole.
    if (texts.length > 0)
      await compose(desktop, `${id}.txt`, texts.map(text => [text, vectorOf(text)]), { stack: id, workspaceSlug, metadata: { fileName: `${id}.txt`, filePath: `/docs/${id}.txt`, fileSize: 26 } })
  }
  // `info` is spread last, so a test can override the list of stacks as well as add settings.
  await useSplitChoices(chat.splitId).choose('knowledgeStacksInfo', { knowledgeStackIds: Object.keys(stacks), ...info })
  vi.stubGlobal('desktopApi', { sendAndReceive: desktop.call, send: () => {} })
  return {
    ...chat,
    // Waits until the chat is idle, since the reply and its chunks are written after the request
    // has gone out. `records` holds the rows of all replies so far, not just those of this one.
    async send(prompt: string) {
      await chat.split.submitAndSync({ prompt })
      await world.untilIdle(chat.split)
      return { reply: (await fetchChatSplitMessages(chat.splitId)).at(-1)!, records: await getWorkspaceDb().select().from(schemaConversationTextMessageKnowledgeStackChunks) }
    },
  }
}

/**
 * The last message of a request may be a tool's result, so the last one of the user is looked for.
 */
const lastPrompt = () => world.chatRequests().at(-1).messages.findLast(({ role }: { role: string }) => role === 'user').content as string
/**
 * Nothing clears the notifications during a test. An expected list of one entry after two prompts
 * therefore proves that the second prompt brought no further warning.
 */
const warnings = async () => (await getWorkspaceDb().select().from(schemaNotifications)).map(({ message }) => message)

/**
 * The model assigned here answers with "You said: " and the text it was given. In the expectations
 * below that prefix marks a text that went through scrubbing, and its absence one that did not.
 */
async function assignPiiModel() {
  const { id } = useLanguageModelsRegistryStore().availableLanguageModelInferenceProviders[0]!
  await useModelSquadStore().saveModelSquadAssignment({ task: 'piiScrubbing', modelInfo: { id: 'm-ok', providerId: id } })
}

it('gives the model what the stacks hold, keeps it with the reply, and brings it again with the next prompt', async () => {
  // "Gone" has a row but nothing in the store, which is what a lost index looks like.
  const { send, session } = await openKnowingChat({ Harbour: ['The ferry leaves at 06:40.', 'The cat is called Brimble.'], Gone: [] })
  const { reply, records } = await send('When does the ferry leave?')
  expect(lastPrompt()).toMatch(/^Following is the knowledge stack content[\s\S]+<CHUNK source="Harbour"[\s\S]+06:40[\s\S]+When does the ferry leave\?$/)
  // The question and the ferry text both lie at [0, 1], the cat's text at [1, 0]. With one passage
  // allowed, the cat stays out.
  expect(lastPrompt()).not.toMatch(/Brimble|fileSize/)
  expect(records).toMatchObject([{ id: reply.knowledgeStackChunksId, searchQuery: 'When does the ferry leave?', totalChunksRetrieved: 1, chunks: [{ knowledgeStackName: 'Harbour' }] }])
  // The chunks of "Gone" are lost, as after restoring a workspace: the user hears of it and can build them again.
  expect(await warnings()).toEqual([expect.stringContaining('"Gone" could not be searched')])
  expect(await getWorkspaceDb().select().from(schemaKnowledgeStacks)).toContainEqual(expect.objectContaining({ id: 'Gone', extras: { ks2: {}, embeddingIndexNeedsRebuild: true } }))

  // Both stacks name the same embedding model, so one embedding of the question serves the two.
  expect(embed.mock.calls.filter(([text]) => typeof text === 'string')).toHaveLength(1)

  await send('And the cat?')
  // The first message of the new request is the earlier question, which carries its kept chunks
  // again, while the new prompt brings its own.
  expect(world.chatRequests().at(-1).messages[0].content).toContain('06:40')
  expect(lastPrompt()).toContain('Brimble')

  // A pinned prompt says how to answer, and not what to look for.
  expect((await send(withStickyPrompt('Write for passengers.', 'Who is Brimble?'))).records.at(-1)!.searchQuery).toBe('Who is Brimble?')

  await deleteConversationTexts([session.activeConversation.id!])
  // Deleting the texts is followed by this sweep for chunks that no reply refers to any more; only
  // after both is the table expected to be empty.
  await deleteForgottenChunks()
  expect(await getWorkspaceDb().select().from(schemaConversationTextMessageKnowledgeStackChunks)).toEqual([])
})

it('brings from a project what other conversations say, not the one in which the user asks', async () => {
  const { send, session } = await openKnowingChat({ Plans: ['The ferry leaves at 06:40.'] })
  const question = 'When does the ferry leave?'
  // The asking conversation is composed into the stack with the question as its text. It fits as
  // well as the real answer, both at [0, 1], and with one passage allowed it could push that
  // answer out.
  await compose(desktop, `project::${session.activeConversation.id}`, [[question, vectorOf(question)]], { stack: 'Plans', workspaceSlug: useWorkspacesStore().activeWorkspace!.slug })
  expect((await send(question)).records).toMatchObject([{ chunks: [{ chunkText: 'The ferry leaves at 06:40.' }] }])
})

it('lets nothing out that is not scrubbed, neither to the model nor to the reranker', async () => {
  const jina = await startReranker()
  overrideAddresses({ jinaApi: jina.address })
  onTestFinished(async () => {
    overrideAddresses({})
    await jina.stop()
  })
  const { send, split } = await openKnowingChat({ Crew: ['Ann steers the ferry.', 'Bob cooks.'] }, { querySettingsMode: 'custom', enablePiiScrubbing: true, rerankModel: 'jina-reranker-v3', similarityThreshold: 0 })
  vi.spyOn(useJinaApiKeysStore(), 'getValidKey').mockReturnValue('key')
  // No scrubbing model is assigned yet. The search then gives nothing rather than raw text: the
  // prompt goes out bare, no record is kept, and the user learns why.
  const unscrubbed = await send('Who steers?')
  expect(unscrubbed.records).toEqual([])
  expect(lastPrompt()).toBe('Who steers?')
  expect(await warnings()).toEqual([expect.stringContaining('PII scrubbing model is not assigned')])

  await assignPiiModel()
  const { records: [record] } = await send('Ferry: can Bo cook?')
  // The prefix in the documents shows the order of steps: scrubbing comes before reranking, so the
  // outside service sees only scrubbed text.
  expect(jina.requests.map(({ body }) => body)).toMatchObject([{ top_n: 2, documents: ['You said: Ann steers the ferry.', 'You said: Bob cooks.'] }])
  // The chunks are not sorted by similarity here: 0.37 stands before 1 once the reranker has had
  // its say.
  expect(record!.chunks).toMatchObject([{ chunkText: 'You said: Bob cooks.', similarity: expect.closeTo(0.37) }, { chunkText: 'You said: Ann steers the ferry.', similarity: 1 }])
  // Chunks that were scrubbed once are not sent to the scrubbing model again.
  const asked = world.chatRequests().length
  await send('And who steers?')
  // The one additional request is the chat's own; any scrubbing would add to it.
  expect(world.chatRequests()).toHaveLength(asked + 1)

  // Sends as a persona does that has a stack and no settings of its own.
  await split.submitAndSync({ prompt: 'Who cooks?', extras: { knowledgeStacksContext: { knowledgeStacksInfo: { knowledgeStackIds: ['Crew'], querySettingsMode: 'inherit' } } } })
  await world.untilIdle(split)
  expect(lastPrompt()).toContain('You said: Bob cooks.')
  // The model learns nothing of the document but its id, and no name of the stack.
  expect(lastPrompt()).toContain('metadata="{&quot;itemId&quot;:&quot;Crew.txt&quot;}"')
  expect(lastPrompt()).toContain('source=""')
})

it('removes personal data from what stands above a passage, too', async () => {
  // The first chunk ends within Ann's turn at 1:09, and the second holds only what she goes on to
  // say. Without a line from above, the passage would not tell who speaks.
  const { send } = await openKnowingChat({ Crew: ['Ann   0:58\nWho steers?\nAnn   1:09\nOn Monday,\n', 'I steer the ferry.'] }, { querySettingsMode: 'custom', enablePiiScrubbing: true, numberOfChunks: 1 })
  await assignPiiModel()
  // The prefix stands before the speaker's line and not between it and the passage, so the two
  // were scrubbed together as one text.
  expect((await send('Who steers the ferry?')).records).toMatchObject([{ chunks: [{ chunkText: 'You said: Ann   1:09 …\nI steer the ferry.' }] }])
})

it('no longer brings what was found before personal data were to be taken out', async () => {
  const { send, split, splitId } = await openKnowingChat({ Crew: ['Ann steers the ferry.'] })
  const { reply } = await send('Who steers?')
  expect(lastPrompt()).toContain('Ann')
  // Scrubbing is switched on only after the first reply has kept its chunk with the name in it.
  await useSplitChoices(splitId).choose('knowledgeStacksInfo', { knowledgeStackIds: ['Crew'], querySettingsMode: 'custom', enablePiiScrubbing: true })
  await send('And who cooks?')
  const prompts = world.chatRequests().at(-1).messages.filter(({ role }: { role: string }) => role === 'user')
  // The old question loses its chunks because they were kept unscrubbed. The new one gets none
  // either, as this test assigns no scrubbing model.
  expect(prompts.map(({ content }: { content: string }) => content)).toEqual(['Who steers?', 'And who cooks?'])

  // The same holds where only the stack wants data taken out, for a question about one message beside the chat.
  await useSplitChoices(splitId).choose('knowledgeStacksInfo', { knowledgeStackIds: ['Crew'], querySettingsMode: 'inherit' })
  // Asks about the first reply beside the chat. The request is built from the kept chunks again,
  // so the same rule has to hold on this second way.
  const ask = () => streamSplitOneOffMessage({ chatSplitId: splitId, conversationId: 'c' }, { refId: reply.id, newMessage: { role: 'user', content: 'Why?' } })
  await ask()
  // The name is back as soon as neither chat nor stack asks for scrubbing: the kept chunks were
  // held back, not deleted.
  expect(world.chatRequests().at(-1).messages[0].content).toContain('Ann')
  // Without a condition this changes all rows, which here means the one stack "Crew".
  await getWorkspaceDb().update(schemaKnowledgeStacks).set({ querySettings: { enablePiiScrubbing: true } })
  await ask()
  expect(world.chatRequests().at(-1).messages[0].content).toBe('Who steers?')

  // Nor does a persona with settings of its own let out what the chat's stack wants taken out.
  await split.submitAndSync({ prompt: 'Who cooks?', extras: { knowledgeStacksContext: { knowledgeStacksInfo: { knowledgeStackIds: ['Crew'], querySettingsMode: 'custom' } } } })
  await world.untilIdle(split)
  expect(world.chatRequests().at(-1).messages[0].content).toBe('Who steers?')

  // Nobody chose an "off" that the chat has from before, and a stack that was taken out of it still counts. One chat may keep the data on purpose.
  const ofChat = { knowledgeStackIds: ['Crew'], querySettingsMode: 'custom' as const, enablePiiScrubbing: false }
  for (const [info, told] of [
    [ofChat, /^Who steers\?$/],
    [null, /^Who steers\?$/],
    [{ ...ofChat, keepsPersonalData: true }, /Ann/],
  ] as const) {
    // Null takes the choice of stacks away altogether, while the stack's own row goes on asking
    // for scrubbing.
    await useSplitChoices(splitId).choose('knowledgeStacksInfo', info)
    await send('And now?')
    // Looks at the first question of the chat, since that is the one whose kept chunk contains the
    // name.
    expect(world.chatRequests().at(-1).messages[0].content).toMatch(told)
  }
})

it('removes personal data in a project with settings of its own, where a stack of the project above it wants that', async () => {
  // Only the rows matter here; nothing is searched, so the stacks need no texts.
  await openKnowingChat({ Crew: [], Harbour: [] })
  await getWorkspaceDb().update(schemaKnowledgeStacks).set({ querySettings: { enablePiiScrubbing: true } }).where(eq(schemaKnowledgeStacks.id, 'Crew'))
  // Listed from the outer project to the inner one. The inner one says false, and only the row of
  // "Crew", a stack that it inherits, asks for scrubbing.
  const projects = [{ knowledgeStackIds: ['Crew'] }, { knowledgeStackIds: ['Harbour'], querySettingsMode: 'custom', enablePiiScrubbing: false }]
  const { knowledgeStacksInfo } = await projectChoices(inheritOptions(projects.map(knowledgeStacksInfo => ({ extras: { knowledgeStacksInfo } }) as never)))
  // The ids of both projects are joined and the inner mode stays, but its "off" gives way to the
  // wish of the inherited stack.
  expect(knowledgeStacksInfo).toEqual({ knowledgeStackIds: ['Crew', 'Harbour'], querySettingsMode: 'custom', enablePiiScrubbing: true })
})

it('gives the model tools that search, of which it cannot switch off the scrubbing', async () => {
  // The text already contains a placeholder. Since the scrubbing model merely repeats its input,
  // this stands in the answer as if the model had put it there.
  const { send } = await openKnowingChat({ Harbour: ['The weather is fine, [PERSON_1].'] }, { querySettingsMode: 'custom', mode: 'mcp_server', enablePiiScrubbing: true }, 'm-tool')
  await assignPiiModel()
  const { reply, records } = await send('Hi')
  const [first] = world.chatRequests()
  expect(first.tools.map(({ function: { name } }: { function: { name: string } }) => name)).toHaveLength(3)
  // The last message of the last request is the tool's result on its way back to the model. The
  // placeholder has been given an ending of its own, from [PERSON_1] to [PERSON_1-xt-0].
  expect(JSON.parse(world.chatRequests().at(-1).messages.at(-1).content)).toMatchObject({ totalResults: 1, query: 'weather', results: [{ content: 'You said: The weather is fine, [PERSON_1-xt-0].' }] })
  // Covers all requests at once, so a file name or path would be noticed in a tool's description
  // or result as well as in a prompt.
  expect(JSON.stringify(world.chatRequests())).not.toMatch(/fileName|\/docs\//)
  // What a tool finds is kept with the reply just like what is looked up before the request.
  expect(records).toMatchObject([{ id: reply.knowledgeStackChunksId }])
})

it('lists documents of folders, and scrubs a whole one where any of the chosen stacks wants that', async () => {
  const { splitId } = await openKnowingChat({ Public: ['The weather is fine.'], Patients: ['[PERSON_1] has a cold.'], Diary: ['I have a cold, too.'] })
  await getWorkspaceDb().update(schemaKnowledgeStacks).set({ querySettings: { enablePiiScrubbing: true } }).where(eq(schemaKnowledgeStacks.id, 'Patients'))
  await assignPiiModel()
  // Builds the tools without sending anything. The settings are resolved from the chosen ids
  // together, so one stack that wants scrubbing decides for the whole set.
  const toolsFor = async (...knowledgeStackIds: string[]) =>
    createKnowledgeStackTools({ settings: await resolveEffectiveKnowledgeStacksInfo({ knowledgeStackIds }), conversationId: 'c', chatSplitId: splitId, lineageMessageNodes: [], report: () => {} })
  const tools = await toolsFor('Public')
  const scrubbing = await toolsFor('Public', 'Patients')
  const call = (name: 'list' | 'contents' | 'document', input: object, from = tools) => from[`${KNOWLEDGE_STACK_TOOL_PREFIX}${name}`]!.execute!(input as never, {} as never)
  const read = (id: string, from = tools) => call('document', { knowledgeStackId: id, filePath: `${id}.txt` }, from)
  // Only the second set includes "Patients", so its document comes back with the prefix while the
  // first set returns plain text.
  expect(await Promise.all([read('Public'), read('Patients', scrubbing)])).toMatchObject([{ content: 'The weather is fine.' }, { content: 'You said: [PERSON_1-.txt] has a cold.' }])
  expect(await call('contents', { knowledgeStackId: 'Public', contentType: 'all' })).toMatchObject({ totalItems: 1, contents: { files: [{ name: 'Public.txt', path: '/docs/Public.txt' }] } })

  // The tools tell nothing of a stack that was not chosen.
  expect(await call('list', {})).toHaveProperty('knowledgeStacks.length', 1)
  // "Diary" does exist in the store with a text of its own. The answers look like those for an
  // empty stack, so they do not even reveal that it is there.
  expect(await Promise.all([read('Diary'), call('contents', { knowledgeStackId: 'Diary', contentType: 'all' })])).toMatchObject([{ content: '' }, { contents: { files: [] } }])

  // Nor of a source that is ignored for retrieval.
  await desktop.store('updateDocumentIgnored', { knowledgeStackId: 'Public', workspaceSlug: useWorkspacesStore().activeWorkspace!.slug, itemId: 'Public.txt', ignored: true })
  // These tools were made before the source was marked as ignored. That they no longer show it
  // means the mark is looked up at each call and must not be remembered from their creation.
  expect(await Promise.all([read('Public'), call('contents', { knowledgeStackId: 'Public', contentType: 'all' })])).toMatchObject([{ content: '' }, { totalItems: 0 }])
})

it('gives whole documents where the question asks for them, as many as allowed and scrubbed as well', async () => {
  // Two documents are named by the judgement, but only one may be given whole, so the other has to
  // come as a passage.
  const { send } = await openKnowingChat({ Harbour: ['The ferry leaves at 06:40.'], Crew: ['Ann steers the ferry.', 'Bob cooks.'] }, { querySettingsMode: 'custom', fullContentContextLimit: 1, numberOfChunks: 1, enablePiiScrubbing: true })
  await assignPiiModel()
  const { records } = await send('Who works on the ferry?')
  // `Crew.txt` is named first and takes the only place for a whole document, its two chunks joined
  // by a line break; `Harbour.txt` adds one passage, which makes two in all. The prefix stands
  // once before the joined text, so a document is scrubbed as a whole and not chunk by chunk.
  expect(records).toMatchObject([{
    searchQuery: 'Who works on the ferry?',
    totalChunksRetrieved: 2,
    chunks: [{ chunkText: 'You said: Ann steers the ferry.\nBob cooks.', knowledgeStackName: 'Crew', isFullContent: true }, { chunkText: 'You said: The ferry leaves at 06:40.', knowledgeStackName: 'Harbour' }],
    extras: { usedFullContentContext: true, fullContentDocumentReferences: ['/docs/Crew.txt'] },
  }])
})

it('gives the passages of what it cannot give whole behind the whole documents', async () => {
  // Two whole documents are allowed, yet of the two names in the judgement only `Crew.txt` exists
  // here, as the other stack's file is called `Ferries.txt`.
  const { send } = await openKnowingChat({ Ferries: ['The ferry leaves at 06:40.'], Crew: ['Ann steers the ferry.', 'Bob cooks.'] }, { querySettingsMode: 'custom', fullContentContextLimit: 2 })
  const { records } = await send('Who is on the ferry at 06:40?')
  // The list has to match in length, too: the sentence about Ann also fits the question, but it
  // must not come a second time as a passage of a document that is already given whole.
  expect(records).toMatchObject([{
    chunks: [{ chunkText: 'Ann steers the ferry.\nBob cooks.', isFullContent: true }, { chunkText: 'The ferry leaves at 06:40.', knowledgeStackName: 'Ferries' }],
    extras: { fullContentDocumentReferences: ['/docs/Crew.txt'] },
  }])
})

it('gives all files of a name whole, after one of each name', async () => {
  // The stack starts empty because the helper gives a stack one file only, and this test needs two
  // files of the same name in different folders.
  const { send } = await openKnowingChat({ Trips: [] }, { querySettingsMode: 'custom', fullContentContextLimit: 3 })
  const workspaceSlug = useWorkspacesStore().activeWorkspace!.slug
  for (const [filePath, text] of [['/may/Crew.txt', 'Ann steers the ferry.'], ['/june/Crew.txt', 'Bob steers the ferry.'], ['/Harbour.txt', 'The ferry lies here.']] as const)
    await compose(desktop, filePath, [[text, vectorOf(text)]], { stack: 'Trips', workspaceSlug, metadata: { fileName: filePath.split('/').at(-1), filePath } })
  const { records: [record] } = await send('Who steers the ferry?')
  // Three places go to one file of each name first, then to the second `Crew.txt`. A name that
  // occurs often thus cannot crowd out another document that was asked for.
  expect(record!.chunks).toMatchObject(['Crew.txt', 'Harbour.txt', 'Crew.txt'].map(fileName => ({ metadata: { documentMetadata: { fileName } } })))
  // Which of the two `Crew.txt` files comes first is left open, so only their presence is checked.
  expect(record!.extras).toMatchObject({ fullContentDocumentReferences: expect.arrayContaining(['/may/Crew.txt', '/june/Crew.txt']) })
})

it('says once when nothing fits closely enough, or a browser alone has no stacks', async () => {
  // Both texts lie at [0, 1] and a question without the word "ferry" at [1, 0]. That is a
  // similarity of 0, below the threshold of 0.5.
  const { send } = await openKnowingChat({ Harbour: ['The ferry leaves at 06:40.'], Crew: ['Ann steers the ferry.'] }, { querySettingsMode: 'custom', similarityThreshold: 0.5 })
  expect((await send('What do cats eat?')).records).toEqual([])
  await send('Thanks!')
  // Without `desktopApi` the page runs as in a plain browser, where the store cannot be reached.
  vi.stubGlobal('desktopApi', undefined)
  await send('When does the ferry leave?')
  await send('And who steers it?')
  // Four prompts lead to two warnings: each reason is told at its first occurrence and not
  // repeated with the next prompt.
  expect(await warnings()).toEqual([expect.stringMatching(/Harbour, Crew.+lower threshold/), expect.stringContaining('desktop app only')])
})

it('looks for the words alone while the embedding service is away, and says so with each reply, but once of a stack that has nothing yet', async () => {
  const { send } = await openKnowingChat({ Harbour: ['The ferry leaves at 06:40.'], New: [] })
  // Without `vectorInfo` the stack counts as never composed. With it, as the helper writes it, an
  // empty store would be reported as a lost index instead.
  await getWorkspaceDb().update(schemaKnowledgeStacks).set({ vectorInfo: null }).where(eq(schemaKnowledgeStacks.id, 'New'))
  // Rejects each call from here on, so both prompts have to get by with a search for words.
  embed.mockRejectedValue(new Error('no route'))
  await send('ferry')
  expect(lastPrompt()).toContain('06:40')
  await send('ferry')
  const onlyWords = expect.stringMatching(/"Harbour".+keywords only.+no route/)
  // The warning about "Harbour" comes with both replies because each of them was found in a lesser
  // way. "New" is mentioned only once, as nothing about it changes from one prompt to the next.
  expect(await warnings()).toEqual([onlyWords, expect.stringMatching(/"New".+Nothing of it is composed yet/), onlyWords])
})

it('says once that a note has changed since the stack was composed', async () => {
  const { send } = await openKnowingChat({ Harbour: ['The ferry leaves at 06:40.'] })
  // The note is written into the row only and not composed, so the store still has the file's
  // 06:40 and knows nothing of 07:10.
  const note = { type: 'note' as const, id: 'n', title: 'Times', content: 'The ferry leaves at 07:10.', processingStatus: 'needsReprocessing' as const }
  await getWorkspaceDb().update(schemaKnowledgeStacks).set({ notes: [note] }).where(eq(schemaKnowledgeStacks.id, 'Harbour'))
  await send('ferry')
  await send('ferry')
  expect(await warnings()).toEqual([expect.stringContaining('"Harbour" are new or have changed since')])
})

it('stops a search at once and keeps nothing of it', async () => {
  const { split, send } = await openKnowingChat({ Harbour: ['The ferry leaves at 06:40.'] })
  // The first embedding never settles, so the search hangs until it is stopped. Later calls use
  // the usual mock again.
  embed.mockReturnValueOnce(new Promise(() => {}))
  const sending = split.submitAndSync({ prompt: 'When?' })
  // Stopping earlier could hit the chat before its search has begun, and the test would prove
  // nothing.
  await vi.waitFor(() => expect(embed).toHaveBeenCalled())
  split.stopStreaming()
  await sending
  await world.untilIdle(split)
  expect(world.chatRequests()).toHaveLength(0)
  // `records` contains the rows of the whole test. A single one means that the stopped search left
  // none behind.
  expect((await send('Is there a ferry?')).records).toHaveLength(1)
})

it('keeps what an endpoint has found in stacks of its own', async () => {
  // The chat has no stacks, so a record found below can only come from the reply's metadata.
  const { send, splitId, session } = await openKnowingChat({})
  const { reply } = await send('Hi')
  const writer = createReplyWriter({ chatSplitId: splitId, conversationId: session.activeConversation.id!, node: useMessageTree(splitId).findNodeInTree(reply.id)!, found: {} })
  // Plays an endpoint that searched by itself and reports its query and passages along with the
  // finished reply.
  writer.record({ refId: '', status: 'finishedStreaming', parts: [], providerMetadata: { vorn: { query: 'Hi', chunks: [{ text: 'Hello there' }] } } })
  // The writer saves in its own time; without this wait the next prompt might be built before the
  // chunks are stored.
  await writer.settled()
  const { reply: next, records } = await send('And now?')
  expect(records).toMatchObject([{ searchQuery: 'Hi', chunks: [{ chunkText: 'Hello there' }] }])
  // The new reply found nothing itself. The single record belongs to the first reply and is
  // brought again with that reply's question.
  expect(next.knowledgeStackChunksId).toBeNull()
  expect(world.chatRequests().at(-1).messages[0].content).toContain('Hello there')
})
