/*
 * Runs web searches from a sent prompt to the stored record, with a search service and a chat
 * model that the tests control. Most tests open a chat, send a prompt and then compare three
 * places: the queries that the service received, the requests that the model received, and the
 * messages and search rows in the workspace database. Requests add up within a test, so an index
 * such as the third chat request counts from that test's start. Two tests also go below the chat,
 * calling the search or the model's tool directly.
 */
import type { SearchInfo } from '../searchInfo.ts'
import type { RTDRun } from './runRTD.ts'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { overrideAddresses } from '#shared/addresses.ts'
import { startChatWorld } from '#test/chatWorld.ts'
import { startSearchService } from '#test/world/searchServices.ts'
import { useEditedBranches } from '#ui/chat/send/editedBranches.ts'
import { useSplit } from '#ui/chat/send/split.ts'
import { storedSearches } from '#ui/chat/split/storedSearches.ts'
import { Result } from '#ui/core/result.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { deleteConversationTexts } from '#ui/data/conversations/conversationTexts.ts'
import { fetchChatSplitMessages } from '#ui/data/conversations/messages.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaConversationTextMessageRTD } from '#ui/data/schema/schema.ts'
import { webdata } from '../room.ts'
import { useRTDStore } from '../rtdStore.ts'
import { saveCredentials } from '../services/credentials.ts'
import { runRTD } from './runRTD.ts'
import { createRTDSearchTool } from './searchTool.ts'

let world: Awaited<ReturnType<typeof startChatWorld>>
beforeEach(async () => {
  world = await startChatWorld()
  // What opening the room returns is run when the test is over, which vitest does after the
  // afterEach hooks: the world stops first, then this is undone.
  onTestFinished(openRoomForTest(webdata))
})
afterEach(() => world.stop())

/** A chat that searches with Tavily. */
async function openSearchingChat(info: Partial<SearchInfo> = {}, { apiKey = 'right', model }: { apiKey?: string, model?: 'm-tool' } = {}) {
  const service = await startSearchService('tavily')
  overrideAddresses({ tavilyApi: service.address })
  // Registered before the key is saved and the chat opened, so that the service is stopped even if
  // one of those steps throws.
  onTestFinished(async () => {
    overrideAddresses({})
    await service.stop()
  })
  await saveCredentials('tavily', { apiKey })
  const chat = await world.openNewChat(model)
  // Two results for each search is what the source counts and numbers below rest on. The given
  // info comes last and so can replace any of these defaults. Without a customSearchQuery, a model
  // is asked to write the query, which adds a chat request before the reply.
  await useRTDStore(chat.splitId).saveRTDInfo({ provider: 'tavily', searchProviderId: 'tavily', tavilyParams: { maxResults: 2 }, isEnabled: true, ...info })
  const send = async (prompt: string) => {
    await chat.split.submitAndSync({ prompt })
    await world.untilIdle(chat.split)
    // Both are read from the database after the reply is done, not from the tree in memory. The
    // runs are all rows of the table, not just those of this prompt.
    return { messages: await fetchChatSplitMessages(chat.splitId), runs: await getWorkspaceDb().select().from(schemaConversationTextMessageRTD) }
  }
  return { ...chat, service, send }
}

it('searches before the reply, hands the sources to the model and names them in both messages', async () => {
  const { send, service, session, split, splitId } = await openSearchingChat({ customSearchQuery: ' quokka diet ' })
  const { messages: [prompt, reply], runs } = await send('Hi')
  // The spaces around the user's query are gone by the time it reaches the service.
  expect(service.requests.map(({ body }) => body.query)).toEqual(['quokka diet'])
  expect(runs).toMatchObject([{ synthesizedQuery: 'quokka diet', provider: 'tavily', sources: [{ title: 'Page 1 on quokka diet' }, {}] }])
  // The two ids are set on separate paths: storing the search writes its id to the prompt, while
  // the reply gets it from the reported result.
  expect([prompt!.rtdId, reply!.rtdId]).toEqual([runs[0]!.id, runs[0]!.id])
  expect(reply!.extras?.sources).toMatchObject([{ url: runs[0]!.sources![0]!.url, siteName: 'site1.invalid' }, {}])
  const requests = world.chatRequests()
  // A query that the user has given is not rewritten by a model, so the reply is the sole request.
  expect(requests).toHaveLength(1)
  expect(requests[0].messages.at(-1).content).toContain('## SOURCE 1:\nWhat page 1 says of quokka diet.')

  // Another reply rests on the same sources when it does not search.
  await useRTDStore(splitId).toggleEnabled()
  // With the search switched off, the sources come from the record that the prompt still names.
  await useEditedBranches(split).resendMessage(split.tree.findNodeInTree(prompt!.id)!)
  await world.untilIdle(split)
  expect(split.leafNode).toMatchObject({ rtdId: runs[0]!.id, extras: { sources: [{}, {}] } })
  // Without this check the line above would also pass if the first reply were still the leaf.
  expect(split.leafNode!.id).not.toBe(reply!.id)

  await deleteConversationTexts([session.activeConversation.id!])
  expect(await getWorkspaceDb().select().from(schemaConversationTextMessageRTD)).toEqual([])
})

it('searches for all that the user has written, and for as much of a model\'s query as services take', async () => {
  // 12 + 600 + 4 = 616 characters, well over the limit of 400. It is sent whole because it equals
  // the customSearchQuery of the search info, and its last exclusion would be lost by a cut.
  const customSearchQuery = `quokka diet ${'-shop '.repeat(100)}-zoo`
  const { send, service, splitId } = await openSearchingChat({ customSearchQuery })
  await send('Hi')
  // 700 characters that differ from the customSearchQuery count as a model's query and are cut to
  // 400. With persist false and no messages, nothing is stored or linked.
  await runRTD({ query: 'quokka '.repeat(100), rtdInfo: useRTDStore(splitId).rtdInfo as SearchInfo, persist: false, lineageMessageNodes: [], signal: new AbortController().signal } as unknown as RTDRun)
  expect(service.requests.map(({ body }) => body.query.length)).toEqual([customSearchQuery.length, 400])
})

it('does not search again for a reply that goes on, nor bring back for another reply what was taken out', async () => {
  const { send, service, split } = await openSearchingChat({ customSearchQuery: 'quokka diet' })
  const { messages: [prompt], runs: [run] } = await send('Hi')
  expect(await useEditedBranches(split).continueGeneration()).toBe(true)
  await world.untilIdle(split)
  // The continued reply already has an rtdId, so the collector returns before it searches: the
  // model is asked a second time, the service is not.
  expect(service.requests).toHaveLength(1)
  expect(world.chatRequests()).toHaveLength(2)
  expect(JSON.stringify(world.chatRequests()[1].messages)).toContain('What page 1 says of quokka diet.')

  await storedSearches.removeRTDSource(run!.id, run!.sources![0]!.id)
  await useEditedBranches(split).resendMessage(split.tree.findNodeInTree(prompt!.id)!)
  await world.untilIdle(split)
  // The service is asked anew and finds both pages again. Page 1 is then dropped by its address,
  // because a reply to the same prompt has it marked as taken out, and page 2 moves up to number
  // 1.
  expect(service.requests).toHaveLength(2)
  expect(world.chatRequests()[2].messages.at(-1).content).toContain('## SOURCE 1:\nWhat page 2 says')

  // Where nothing else is found, the model is not told that the web has nothing.
  const answerAgain = async () => {
    // The first call unticks page 2, so that both addresses are taken out and the model gets the
    // bare prompt. That search is stored with blank addresses; were the real ones kept there, page
    // 2 would stay blocked after the second call ticks it again.
    await storedSearches.toggleSourceSelection(run!.id, run!.sources![1]!.id)
    await useEditedBranches(split).resendMessage(split.tree.findNodeInTree(prompt!.id)!)
    await world.untilIdle(split)
    return world.chatRequests().at(-1).messages.at(-1).content
  }
  expect(await answerAgain()).toBe('Hi')
  // The page is ticked again.
  expect(await answerAgain()).toContain('What page 2 says')
})

it('numbers what is left of a search as the reply cites it, also where another reply to its prompt has searched anew', async () => {
  const { send, split } = await openSearchingChat({ customSearchQuery: 'quokka diet' })
  const { runs: [run] } = await send('Hi')
  const reply = split.leafNode!
  // This second reply searches anew, and the prompt then names the new record. The first reply
  // still names the old one.
  await useEditedBranches(split).resendMessage(split.tree.findNodeInTree(reply.branchParentId!)!)
  await world.untilIdle(split)
  await storedSearches.toggleSourceSelection(run!.id, run!.sources![0]!.id)
  // The older reply has to be named, since the newer one is the leaf now.
  await useEditedBranches(split).continueGeneration({ messageInAction: split.tree.findNodeInTree(reply.id)! })
  await world.untilIdle(split)
  const [asked] = world.chatRequests().at(-1).messages
  // Page 2 keeps its number although it is the only source left: counting anew would make it 1,
  // and a [2] already written in the reply would point nowhere.
  expect(asked.content).toContain('## SOURCE 2:\nWhat page 2 says')
  expect(asked.content).not.toContain('What page 1 says')
})

it('goes on counting with the next search, so that a number has one source in a whole branch', async () => {
  const { send, splitId } = await openSearchingChat({ customSearchQuery: 'quokka diet' })
  // The typed [3] makes that number taken. The first search gets 1 and 2, so the next one skips 3
  // and gets 4 and 5.
  await send('They live on an island [3].')
  await useRTDStore(splitId).saveRTDInfo({ customSearchQuery: 'wombats' })
  const { messages } = await send('And these?')
  const [first, , second] = world.chatRequests().at(-1).messages.map(({ content }: { content: string }) => content)
  expect(first).toContain('## SOURCE 1:\nWhat page 1 says of quokka diet.')
  // The prompt's own words come last, after the sources and the time of the search.
  expect(second).toMatch(/such as \[4\][\s\S]*## SOURCE 4:\nWhat page 1 says of wombats\.\n\(from: Page 1 on wombats, https:\/\/www\.site1\.invalid\/wombats\)\n\n## SOURCE 5:[\s\S]*\n\nThe web was searched on \w{3} \w{3} \d\d \d{4} \d\d:\d\d\.\n\nAnd these\?$/)
  expect(messages.at(-1)!.extras?.sources).toMatchObject([{ number: 4, url: 'https://www.site1.invalid/wombats' }, { number: 5 }])
})

it('lets a model write the query from the conversation', async () => {
  const { send, service } = await openSearchingChat()
  await send('Where do quokkas live?')
  await send(`${'Tell me. '.repeat(50)}What do they eat?`)
  // Each prompt makes two requests, one for the query and one for the reply, so the third is the
  // query for the second prompt.
  const [, , written] = world.chatRequests()
  // The 450 characters of filler show that the question reaches the query writer uncut: its end is
  // still there.
  expect(written.messages.map(({ content }: { content: string }) => content)).toEqual(['Where do quokkas live?', expect.stringMatching(/^You said: /), expect.stringMatching(/User request: .*What do they eat\?\n/)])
  expect(service.requests).toHaveLength(2)
  expect(service.requests[1]!.body.query).toMatch(/^You said: Write the one web search query/)
  expect(service.requests[1]!.body.query).not.toContain('\n')
  // The model echoes its long instructions as the query, which is therefore cut to the limit.
  expect(service.requests[1]!.body.query).toHaveLength(400)
})

it('searches for the user\'s question also where a persona comments on the reply', async () => {
  const commentator = (name: string, text: string) => ({ id: name, name, systemPrompt: { text }, extras: null, isAutoResponder: true }) as never
  let speaker = commentator('Critic', 'Name one weak point.')
  // The answer reads the variable at each call, so assigning another speaker below is enough to
  // switch personas.
  onTestFinished(openRoomForTest({ answers: { activePersona: () => speaker } }))
  const { send, service, split, splitId } = await openSearchingChat()
  await send('What do quokkas eat?')
  expect(service.requests).toHaveLength(2)
  const asked = () => world.chatRequests().map(({ messages }) => /^User request: .*/m.exec(messages.at(-1).content)?.[0])
  // One prompt leads to four requests: query, reply, query for the comment, comment. Only those
  // that write a query have a line with the user's request, hence the undefined entries. The
  // second query is for the user's question, not for the Critic's instructions.
  expect(asked()).toEqual(['User request: What do quokkas eat?', undefined, 'User request: What do quokkas eat?', undefined])

  speaker = commentator('Checker', 'Is it true?')
  await useSplit(splitId).personas.handleSendPersona()
  expect(asked()[4]).toBe('User request: What do quokkas eat?')
  expect(split.tree.findLastAnswer()!.branchParentId).toBe(split.tree.messageTree!.children[0]!.id)

  // The shield puts the user's question out of scope. With no question left, the search falls back
  // on the persona's own instructions.
  await useSplit(splitId).shield.shieldMessage(split.leafNode!, false)
  await useSplit(splitId).personas.handleSendPersona()
  expect(asked()[6]).toBe('User request: Is it true?')
})

it('replies without the web when the search fails, and keeps the reason', async () => {
  const { send, splitId, split } = await openSearchingChat({ customSearchQuery: 'a' }, { apiKey: 'spent' })
  const { messages: [, reply], runs } = await send('Hi')
  // A failed search is stored as well, with its reason in place of sources, so that the reply has
  // a record to name.
  expect(runs).toMatchObject([{ sources: null, extras: { status: 'error', responseError: expect.stringContaining('exceeds your plan') } }])
  expect(reply).toMatchObject({ rtdId: runs[0]!.id, extras: { status: null } })
  expect(world.chatRequests()[0].messages.at(-1).content).toContain('exceeds your plan')

  // The next prompt hears of its own search alone.
  await useRTDStore(splitId).saveRTDInfo({ customSearchQuery: 'nothing' })
  await saveCredentials('tavily', { apiKey: 'right' })
  await send('And now?')
  const prompts = world.chatRequests()[1].messages.filter(({ role }: { role: string }) => role === 'user')
  // The first prompt is bare again: the reason for its failed search was told for its own reply
  // and is not repeated.
  expect(prompts).toMatchObject([{ content: 'Hi' }, { content: expect.stringContaining('found nothing') }])

  // Another reply to the same prompt hears of no search when there was none for it.
  await useRTDStore(splitId).toggleEnabled()
  await useEditedBranches(split).resendMessage(split.tree.findNodeInTree(split.leafNode!.branchParentId!)!)
  await world.untilIdle(split)
  // The stored search has no sources to recall, so the prompt is passed on without its rtdId.
  expect(world.chatRequests()[2].messages.at(-1).content).toBe('And now?')
})

it('says in the reply that a search needs the desktop, and keeps what that has found', async () => {
  const { send, splitId, split } = await openSearchingChat({ customSearchQuery: 'quokka diet' })
  const { messages: [prompt] } = await send('Hi')
  const { saveRTDInfo } = useRTDStore(splitId)
  // The tool is not offered despite the pull mode, as this service cannot be used here. Since the
  // prompt has an earlier search, no new one is tried and its sources stay.
  await saveRTDInfo({ provider: 'pellore', searchProviderId: 'google', mode: 'pull' })
  await useEditedBranches(split).resendMessage(split.tree.findNodeInTree(prompt!.id)!)
  await world.untilIdle(split)
  expect(split.leafNode).toMatchObject({ rtdId: prompt!.rtdId, extras: { sources: [{}, {}] } })

  for (const [provider, reason] of [['pellore', 'Remote Service'], ['brave', 'Brave works in the desktop app only']]) {
    await saveRTDInfo({ provider })
    const { runs } = await send('And now?')
    // These prompts have no earlier search, so one is tried and fails. The prompt itself is
    // recorded as the query, not the customSearchQuery.
    expect(runs.at(-1)).toMatchObject({ synthesizedQuery: 'And now?', extras: { responseError: expect.stringContaining(reason!) } })
    expect(split.leafNode!.rtdId).toBe(runs.at(-1)!.id)
  }
  // One request for each reply: no model has written a query.
  expect(world.chatRequests()).toHaveLength(4)
})

it('says in the reply that the user\'s team does not allow the search', async () => {
  onTestFinished(openRoomForTest({ answers: {
    teamProviders: () => ({ fetchActiveTeam: async () => ({ id: 'team', isAdmin: false }) }) as never,
    teamSearchProviders: () => ({ fetchTeamRTDProviders: async () => Result.ok([]), fetchCatalogRTDProviders: async () => Result.ok([]) }),
  } }))
  const { send, service } = await openSearchingChat()
  const { runs } = await send('Hi')
  // No query was given, yet there is one chat request: where a search is not possible, the prompt
  // stands in for a query and no model is asked to write it.
  expect([runs, service.requests, world.chatRequests().length]).toMatchObject([[{ extras: { responseError: 'Your team does not allow searches with Tavily.' } }], [], 1])
})

it('gives the model a tool that searches', async () => {
  const { send, service } = await openSearchingChat({ mode: 'pull' }, { model: 'm-tool' })
  const { messages: [prompt, reply], runs } = await send('Hi')
  expect(service.requests.map(({ body }) => body.query)).toEqual(['weather'])
  const [first, second] = world.chatRequests()
  expect(first.tools).toHaveLength(1)
  // The comparison is exact, so it also shows that no citations hint is sent: the numbers 1 and 2
  // already match the order of the results.
  expect(JSON.parse(second.messages.at(-1).content)).toEqual({
    status: 'success',
    rtdId: runs[0]!.id,
    synthesizedQuery: 'weather',
    totalResults: 2,
    results: [1, 2].map(number => ({ title: `Page ${number} on weather`, url: `https://www.site${number}.invalid/weather`, domain: `site${number}.invalid`, snippet: `What page ${number} says of weather.` })),
  })
  expect([prompt!.rtdId, reply!.rtdId]).toEqual([runs[0]!.id, runs[0]!.id])
  expect(reply!.extras?.sources).toHaveLength(2)
})

it('knows all that a reply has looked up, also at the same time or before a search that failed', async () => {
  const { splitId } = await openSearchingChat()
  const named: (string | undefined)[] = []
  const options: Partial<Parameters<typeof createRTDSearchTool>[0]> = {
    rtdInfo: useRTDStore(splitId).rtdInfo as SearchInfo,
    chatSplitId: splitId,
    lineageMessageNodes: [],
    onStart() {},
    onEnd() {},
    onResult({ rtdId }, sources) {
      named.push(rtdId)
      return sources.map((_, index) => index + 1)
    },
  }
  const { execute } = createRTDSearchTool(options as Parameters<typeof createRTDSearchTool>[0])
  const search = async (query: string) => await execute!({ query }, {} as never) as { citations?: string }
  const [first, second] = await Promise.all([search('quokkas'), search('wombats')])
  // Whichever search ends first gets 1 and 2 and needs no hint; the other gets 3 and 4. As either
  // may win, the answers are sorted, which puts undefined last.
  expect([first.citations, second.citations].sort()).toEqual(['Cite these results as [3], [4], in their order.', undefined])
  await saveCredentials('tavily', { apiKey: 'spent' })
  expect(await search('koalas')).toMatchObject({ status: 'error', totalResults: 0 })
  // The failed search found nothing itself, but its record takes over the four sources found
  // before and loses its error, because the reply names this last record alone.
  expect((await storedSearches.getRTDById(named.at(-1)!)).unwrap()).toMatchObject({ synthesizedQuery: 'koalas', sources: { length: 4 }, extras: null })
})

it('goes on counting when a reply goes on, so that its numbers keep their sources', async () => {
  const { send, split } = await openSearchingChat({ mode: 'pull' }, { model: 'm-tool' })
  await send('Hi')
  const before = split.leafNode!.extras!.sources as unknown[]
  expect(await useEditedBranches(split).continueGeneration()).toBe(true)
  await world.untilIdle(split)
  // The tool is offered again to a reply that goes on. Its first two sources hold 1 and 2, so the
  // new ones are 3 and 4, and the model is told so.
  expect(world.chatRequests().at(-1).messages.at(-1).content).toContain('[3], [4]')
  const after = split.leafNode!.extras!.sources as unknown[]
  expect(after).toHaveLength(4)
  expect(after.slice(0, 2)).toEqual(before)
})

it('stops a search at once, and the split takes the next prompt', async () => {
  const { split, service, send, splitId } = await openSearchingChat({ customSearchQuery: 'silence' })
  const sending = split.submitAndSync({ prompt: 'Hi' })
  // Stopping must wait until the service has the request; otherwise no search would be under way
  // to cut off.
  await vi.waitFor(() => expect(service.requests).toHaveLength(1))
  split.stopStreaming()
  await sending
  await world.untilIdle(split)
  await vi.waitFor(() => expect(service.requests[0]!.wasCutOff).toBe(true))
  expect(world.chatRequests()).toHaveLength(0)
  await useRTDStore(splitId).toggleEnabled()
  // The stopped search threw before anything was stored, and this prompt does not search, so the
  // table stays empty.
  expect((await send('Again')).runs).toEqual([])
  expect(service.requests).toHaveLength(1)
})
