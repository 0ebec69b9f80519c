import type { ExtraContext } from '#ui/chat/request/requestContext.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { startChatWorld } from '#test/chatWorld.ts'
import { refusalOfForm } from '#test/world/lmStudio.ts'
import { sendJson, startStandIn } from '#test/world/standIn.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { synthesizeSearchQuery } from './synthesizeSearchQuery.ts'

let world: Awaited<ReturnType<typeof startChatWorld>>
beforeEach(async () => world = await startChatWorld())
afterEach(() => world.stop())

/**
 * The spaces around the query are deliberate: searchQuery comes back trimmed, while
 * structuredQueryResult keeps them.
 */
const judged = { synthesizedQuery: ' quokka diet ', userQueryKeywords: ['eat'], synthesizedQueryKeywords: ['quokka'], contentContext: 'chunks', documentReferences: [] }
const node = (id: string, role: string, text: string) => ({ id, role, content: [{ type: 'text', text }], children: [] }) as unknown as MessageNode
/**
 * The last node is the prompt itself. synthesisHistory empties it and puts its own question at the
 * end, so the earlier two nodes plus that question make three messages.
 */
const lineageMessageNodes = [node('1', 'user', 'Where do quokkas live?'), node('2', 'assistant', 'On an island.'), node('3', 'user', 'What do they eat?')]

/** What a server says to a form of answer that it does not take. */
type Refusal = (form?: string) => string | undefined

/** A model that gives a judgement, on a server that may refuse to be asked for some forms. */
async function addModel(providerId: 'openaiCompatible' | 'openRouter' | 'lmStudio', answer: string, refusalOf: Refusal = () => undefined) {
  const server = await startStandIn(({ body }, response) => {
    // Streamed requests are never refused, so the plain query gets through even where each form is
    // turned down.
    const message = body && !body.stream && refusalOf(body.response_format?.type)
    if (message)
      return sendJson(response, { error: { message } }, 400)
    if (!body?.stream) {
      const choices = [{ index: 0, finish_reason: 'stop', message: { role: 'assistant', content: answer } }]
      const usage = { prompt_tokens: 9, completion_tokens: 9, total_tokens: 18 }
      return sendJson(response, { id: '1', object: 'chat.completion', created: 1, model: 'm', choices, usage })
    }
    response.writeHead(200, { 'Content-Type': 'text/event-stream' })
    // The line break between the two pieces must become a space: the tests expect "food of
    // quokkas" on one line, though the answer has no tags.
    for (const content of ['food of\n', 'quokkas'])
      response.write(`data: ${JSON.stringify({ id: '1', object: 'chat.completion.chunk', created: 1, model: 'm', choices: [{ index: 0, delta: { role: 'assistant', content }, finish_reason: null }] })}\n\n`)
    response.end(`data: ${JSON.stringify({ id: '1', object: 'chat.completion.chunk', created: 1, model: 'm', choices: [{ index: 0, delta: {}, finish_reason: 'stop' }] })}\n\ndata: [DONE]\n\n`)
  })
  // Bound to the running test, so the server stops even when an expectation fails.
  onTestFinished(() => server.stop())
  const registry = useLanguageModelsRegistryStore()
  const added = await registry.addNewLanguageModelsProvider({ name: 'Judge', providerId, credentials: { apiKey: 'key' }, models: [{ id: 'm', label: 'm', purpose: { text: true, streaming: true } }], extras: { inferenceEndpoint: `${server.address}/v1` } }, {})
  added.unwrap()
  await registry.ensureInferenceProvidersReady()
  // The registry sets the id under which the model is asked, so the provider is looked up by its
  // name.
  const provider = registry.availableLanguageModelInferenceProviders.find(({ name }) => name === 'Judge')!
  const ask = (synthesizeType: 'explicit' | 'implicit', nodes = lineageMessageNodes, context: Pick<ExtraContext, 'personaContext'> = {}) => synthesizeSearchQuery({ ...context, originalQuery: 'What do they eat?', synthesizeType, conversationId: 'c', chatSplitId: 's', lineageMessageNodes: nodes, modelInfo: { id: 'm', providerId: provider.id } as never })
  // A function, because the tests read the list again after further requests. Calls to other paths
  // are left out, so that the counts hold.
  const requests = () => server.requests.filter(({ path }) => path.includes('/chat/completions')).map(({ body }) => body)
  return { ask, requests }
}

it('takes the query from the judgement, which needs the conversation only for a query of its own', async () => {
  const { ask, requests } = await addModel('openaiCompatible', JSON.stringify(judged))
  expect(await ask('explicit')).toEqual({ searchQuery: 'quokka diet', structuredQueryResult: judged })
  await ask('implicit')
  // The explicit request carries two messages of history and the question, the implicit one the
  // question alone.
  expect(requests().map(({ messages }) => messages.length)).toEqual([3, 1])
})

it('lets user and model take turns, also after a tool and a prompt without a reply', async () => {
  // An empty query makes the judgement unusable, so a single ask sends both kinds of request and
  // the order of roles is checked in each.
  const { ask, requests } = await addModel('openaiCompatible', JSON.stringify({ ...judged, synthesizedQuery: '' }))
  const [question, reply, prompt] = lineageMessageNodes as [MessageNode, MessageNode, MessageNode]
  const lookup = { type: 'tool-call', toolCallId: '1', toolName: 'atlas', input: { animal: 'quokka' }, output: 'Rottnest' } as const
  // Four nodes, of which the last two are both from the user, must come out as three messages with
  // alternating roles.
  await ask('explicit', [question, { ...reply, content: [lookup, ...reply.content as []] }, node('4', 'user', 'How big are they?'), prompt])
  const asked = requests().map(({ messages }) => messages as { role: string, content: string }[])
  expect(asked.map(messages => messages.map(({ role }) => role))).toEqual([['user', 'assistant', 'user'], ['user', 'assistant', 'user']])
  // The `s` flag lets the dots cross line breaks. The tool's input, its output and the reply must
  // stand in this order in one message.
  expect(asked[0]![1]!.content).toMatch(/quokka.*Rottnest.*On an island\.$/s)
})

it('tells the writer of the query no more of the conversation than the model that answers', async () => {
  const { ask, requests } = await addModel('openaiCompatible', JSON.stringify(judged))
  const [question, reply, prompt] = lineageMessageNodes as [MessageNode, MessageNode, MessageNode]
  const ada = { id: 'Ada', name: 'Ada', isolateResponse: true }
  // Marks the reply as belonging to one persona, so it may be told only when the request is made
  // for that persona.
  const isolated = { ...reply, visibility: 'isolatedContext' as const, extras: { personaContext: ada } }
  await ask('explicit', [question, { ...reply, contextShieldInfo: { isEnabled: true } }, prompt])
  await ask('explicit', [question, isolated, prompt])
  await ask('explicit', [question, isolated, prompt], { personaContext: ada })
  // In order: a reply hidden by a context shield, an isolated reply asked about without a persona,
  // and the same reply asked about for Ada.
  expect(requests().map(({ messages }) => JSON.stringify(messages).includes('On an island.'))).toEqual([false, false, true])
})

it('falls back to a plain query without a usable judgement', async () => {
  // The judgement is valid JSON, but its query is empty once trimmed, which counts as none.
  const { ask } = await addModel('openaiCompatible', JSON.stringify({ ...judged, synthesizedQuery: ' ' }))
  expect(await ask('explicit')).toEqual({ searchQuery: 'food of quokkas' })
})

it('takes the user\'s own words where the model is too slow', async () => {
  const { ask, requests } = await addModel('openaiCompatible', JSON.stringify(judged))
  // The signal has already expired, so no waiting is needed. Its error must be named TimeoutError,
  // since synthesizeSearchQuery compares that name before it gives up on the plain query too.
  const limit = vi.spyOn(AbortSignal, 'timeout').mockReturnValue(AbortSignal.abort(new DOMException('Too late', 'TimeoutError')))
  onTestFinished(() => limit.mockRestore())
  expect(await ask('explicit')).toEqual({ searchQuery: 'What do they eat?' })
  // Neither the judgement nor the fallback may reach the server.
  expect(requests()).toEqual([])
})

it('asks a model of OpenRouter no second time for a form that it refuses', async () => {
  const { ask, requests } = await addModel('openRouter', '', () => 'No such format')
  await ask('explicit')
  const first = requests().length
  expect(await ask('explicit')).toEqual({ searchQuery: 'food of quokkas' })
  // The first ask sends the refused judgement and the plain query, two requests. The second sends
  // the plain query alone, which makes three.
  expect([first, requests().length]).toEqual([2, 3])
})

/**
 * The list is taken out of the model's answer but expected in the result, where the parser fills
 * in an empty one.
 */
const { documentReferences, ...withoutList } = judged
/**
 * Returns undefined for a request that names no form, so that one is answered.
 */
const refusingAll: Refusal = form => form && 'No such format'

// The last column lists the forms over both asks. The server that knows none refuses `json_object`
// once, gets the same question without a form, and is asked without one straight away the second
// time: three requests in all.
it.each([
  ['LM Studio', 'lmStudio', refusalOfForm, ['json_schema', 'json_schema']],
  ['a server that knows no forms', 'openaiCompatible', refusingAll, ['json_object', undefined, undefined]],
] as const)('gets a judgement from %s, also in a fence and without a list', async (_, providerId, refusalOf, forms) => {
  const { ask, requests } = await addModel(providerId, `Here it is:\n\`\`\`json\n${JSON.stringify(withoutList)}\n\`\`\``, refusalOf)
  // Its result is not checked; it is there so that the second ask can build on what the first one
  // learned about the model.
  await ask('implicit')
  expect(await ask('implicit')).toEqual({ searchQuery: 'quokka diet', structuredQueryResult: { ...withoutList, documentReferences } })
  expect(requests().map(({ response_format }) => response_format?.type)).toEqual(forms)
})
