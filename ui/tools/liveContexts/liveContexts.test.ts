/*
 * Checks how requests of live contexts are built, sent and offered to a model. The cases for
 * building call prepareLiveContextRequest alone and need no network. The last two tests replace
 * the global fetch, to see how an answer is read and which live contexts are fetched without the
 * model.
 */
import type { MiddlewareContext } from '#ui/chat/request/requestContext.ts'
import { afterEach, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { insertLiveContexts } from '#ui/data/tools/liveContexts.ts'
import { collectLiveContexts } from './collectLiveContexts.ts'
import { collectLiveContextPlaceholders } from './placeholders.ts'
import { prepareLiveContextRequest, sendLiveContextRequest } from './requestLiveContext.ts'

// Without this, a replaced fetch would stay in place for the tests that follow.
afterEach(() => vi.unstubAllGlobals())

it('names each placeholder once, required when one of its places requires it', () => {
  // The URL is read before the body, the prompt and the headers, and the first place gives the
  // description: "place" for city, "date" for day. The header makes city required although the URL
  // does not.
  const payload = { url: 'https://a.example/{city?:\'place\'}', body: '{day?:\'date\'}', headers: { X: '{city:\'other words\'}' } }
  expect(collectLiveContextPlaceholders({ payload, prompt: 'Of {day?:\'\'}' })).toEqual([
    { name: 'city', required: true, description: 'place' },
    { name: 'day', required: false, description: 'date' },
  ])
})

const post = { url: 'https://a.example/', method: 'post' as const }
// In the first case the value is split at its slashes: ".." is dropped, "me" stays, and "a b?c=1"
// becomes "a%20b%3Fc%3D1". Within a query the slash is encoded as well, so "1/2" becomes "1%2F2".
it.each([
  ['keeps a value within its place in the path', { url: 'https://a.example/{repo:\'\'}/x' }, { repo: '../me/a b?c=1' }, { url: 'https://a.example/me/a%20b%3Fc%3D1/x' }],
  ['and within its place in the query', { url: 'https://a.example/{p?:\'\'}s?q={q:\'\'}' }, { q: 'a&key=1/2' }, { url: 'https://a.example/s?q=a%26key%3D1%2F2' }],
  ['takes a whole address', { url: '{url:\'\'}' }, { url: 'example.org/x?y=1' }, { url: 'https://example.org/x?y=1' }],
  ['takes a whole server', { url: '{server:\'\'}/x' }, { server: 'http://localhost:8080' }, { url: 'http://localhost:8080/x' }],
  ['takes a name within the server\'s', { url: 'http://{shop:\'\'}.shops.example/x' }, { shop: 'bücher-1' }, { url: 'http://xn--bcher-1-n2a.shops.example/x' }],
  ['leaves out empty headers and keeps quotes in a key', { url: 'https://a.example/', headers: { 'X-From': '{from?:\'ISO\'}', 'Authorization': 'Bearer {VORN_KEY}' } }, {}, { headers: { Authorization: 'Bearer a"b\\c' } }],
  ['keeps a body valid JSON', { ...post, body: '{"q": "{query:\'term\'}", "n": 5}' }, { query: 'say "hi"' }, { body: '{"q":"say \\"hi\\"","n":5}' }],
  ['fills any other body as it is', { ...post, body: 'q={query:\'term\'}' }, { query: 'a b' }, { body: 'q=a b' }],
  ['sends no body with "get"', { url: 'https://a.example/', body: 'x' }, {}, { body: undefined }],
])('%s', (_, payload, values, expected) => {
  // The variable's value holds a quote and a backslash, which must reach the header unchanged.
  const sent = prepareLiveContextRequest({ payload, values, substitute: text => text.replace('{VORN_KEY}', 'a"b\\c') })
  // A body that is not sent is missing from the request as a key, which toMatchObject would not
  // accept for an expected undefined. Such entries are taken out here and checked on their own.
  expect(sent).toMatchObject(Object.fromEntries(Object.entries(expected).filter(([, value]) => value !== undefined)))
  if ('body' in expected && expected.body === undefined)
    expect(sent.body).toBeUndefined()
})

// The second address begins with the placeholder, but a dot follows it, so the value does not
// count as the whole server and is encoded like the first.
it.each(['https://{shop:\'\'}.shops.example/x', '{shop:\'\'}.shops.example/x'])('sends the key of %s to no server that a model names', (url) => {
  // Each value holds a character that would end or split the server's name. The URL parser decodes
  // the encoded name again and refuses it, which makes the call throw; the full-width slash of the
  // last one is turned into a plain slash on the way.
  for (const shop of ['evil.example/x', 'https://evil.example/', 'evil.example?', 'evil.example#', 'evil.example\\', 'a@evil.example:80', 'evil.example／'])
    expect(() => prepareLiveContextRequest({ payload: { url }, values: { shop } })).toThrow()
})

it('sends no name of a variable in the place of its value', () => {
  // No substitute is passed, so the reference is still in the header when the texts are searched
  // for missing variables.
  const payload = { url: 'https://a.example/', headers: { Authorization: 'Bearer {VORN_KEY}' } }
  expect(() => prepareLiveContextRequest({ payload })).toThrow('no variable KEY')
})

it('fills no reference in that a body hides from whoever has read it', () => {
  const body = '{"day":"{VORN_DAY}","language":"\\u007bVORN_KEY}"}'
  const substitute = (text: string) => text.replaceAll('{VORN_DAY}', 'Monday').replaceAll('{VORN_KEY}', 'secret')
  expect(prepareLiveContextRequest({ payload: { ...post, body }, substitute }).body).toBe('{"day":"Monday","language":"{ VORN_KEY}"}')
})

it('gives the model what the server has sent, in its encoding and with all digits', async () => {
  // In this encoding "ü" is a single byte that is not valid UTF-8, so the charset of the header
  // has to be used. The parcel number is beyond the safe integers and becomes a text; 0.5 is no
  // whole number and stays a number.
  const body = Buffer.from('{"city":"M\u00FCnchen","parcel":340434161094000123456,"share":0.5}', 'latin1')
  vi.stubGlobal('fetch', async () => new Response(body, { headers: { 'content-type': 'application/json; charset=ISO-8859-1' } }))
  const payload = { url: 'https://a.example/', method: 'get' as const }
  expect(await sendLiveContextRequest({ url: payload.url, method: 'get' }, { payload })).toEqual({ city: 'München', parcel: '340434161094000123456', share: 0.5 })
})

it('leaves it to the model to ask for what needs its values, whenever it shall run', async () => {
  await openTestWorkspaceDb()
  const fetched = vi.fn(async (_url: string) => new Response('{}'))
  vi.stubGlobal('fetch', fetched)
  // Weather requires a place and is therefore left to the model, although both its own mode and
  // that of the chat are "push". The day of News is optional, so it vanishes from the URL and News
  // is fetched at once.
  const rows = (await insertLiveContexts([
    { id: 'place', name: 'Weather', type: 'httpEndpoint', payload: { url: 'https://a.example/{place:\'City\'}' }, extras: { mode: 'push' } },
    { id: 'news', name: 'News', type: 'httpEndpoint', payload: { url: 'https://b.example/{day?:\'Day\'}' } },
  ])).unwrap()
  const { extraContext } = await collectLiveContexts({
    extraContext: { combinedEnvVars: [], streamingNode: { id: 'reply' }, liveContextsContext: { liveContextsInfo: { liveContextIds: rows.map(({ id }) => id), mode: 'push' } } },
    lineageMessageNodes: [{ id: 'prompt', role: 'user' }],
    signal: new AbortController().signal,
    report: () => {},
  } as unknown as MiddlewareContext)
  expect(fetched.mock.calls.map(([url]) => url)).toEqual(['https://b.example/'])
  expect(Object.keys(extraContext.toolsContext!.tools!)).toEqual(['__VORN_live_context_Weather'])
})
