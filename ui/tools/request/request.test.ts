/*
 * Tests run the request helpers on small hand-made inputs, cast to the real types where the
 * fixture leaves fields out. They follow a request's tools along their path: toolsets become
 * servers, servers get a session, functions get names, schemas are wrapped for the model, and
 * answers are turned into what it reads. Most cases are pure; the session case also works on the
 * module-wide set of streaming message ids and has to tidy it up.
 */
import type { ToolsetWithTools } from '#ui/data/tools/toolsets.ts'
import { describe, expect, it } from 'vitest'
import { isCutAnswer } from '#ui/chat/request/cutAnswers.ts'
import { streamingMessageIds } from '#ui/chat/send/streamingSplits.ts'
import { linkedTools } from './linkedTools.ts'
import { endSessionOfRequest, sessionOfRequest } from './splitSessions.ts'
import { toToolAnswer } from './toolAnswer.ts'
import { createToolNamer, nameFunctions } from './toolNames.ts'
import { wrapToolInputSchema } from './wrapToolInputSchema.ts'

const toolset = (id: string, links: object[]) => ({ id, name: id, toolsToToolsets: links }) as unknown as ToolsetWithTools
/**
 * The `{folder}` placeholder is what makes the filled-in argument visible in `serverConfig.args`,
 * so the cases below can tell servers apart by it.
 */
const tool = { id: 't', toolId: 'files', name: 'Files', config: { command: 'node', args: ['{folder}'] } }

describe('the tools of several toolsets', () => {
  it('start one server for the same tool, which may do what one of them allows', () => {
    const config = { args: { folder: '/a' } }
    // Both links resolve to the same tool id and the same config, so the second finds the first's
    // entry and only widens its `allowed`. The two `extras` differ in shape on purpose: an object
    // with `featuresAllowed` and a bare list are both read.
    const found = linkedTools([toolset('one', [{ tool, config, extras: { featuresAllowed: ['read'] } }]), toolset('two', [{ tool, config, extras: ['write'] }])], new Map())
    expect(found).toMatchObject([{ allowed: ['read', 'write'], missingKeys: [], serverConfig: { args: ['/a'] } }])
  })

  it('start two for two accounts, under names of their own, and take the tool\'s own values where a toolset has none', () => {
    const own = new Map([['t', { args: { folder: '/own' } }]]) as never
    // The empty folder of the second link is dropped before merging, so the tool's own `/own`
    // shows through. The configs then differ, which gives two entries, `t:one` and `t:two`.
    const found = linkedTools([toolset('one', [{ tool, config: { args: { folder: '/a' } } }]), toolset('two', [{ tool, config: { args: { folder: '' } } }])], own)
    expect(found.map(({ serverConfig }) => serverConfig.args)).toEqual([['/a'], ['/own']])
    expect(new Set(found.map(({ wireId }) => wireId)).size).toBe(2)
  })
})

it('keeps the servers of a chat while others speak beside it, until it uses no tools any more', () => {
  // All requests name the same split; only the streaming id decides whether one counts as the
  // split's reply.
  const request = (streamingId: string, extras = {}) => ({ extraContext: { streamingNode: { id: streamingId }, ...extras }, modelUsageSourceMetadata: { chatSplitId: 'split', conversationId: 'talk' } }) as never
  // Without this entry even the first request would count as a mere watcher and get no id.
  streamingMessageIds.add('reply')
  const { id } = sessionOfRequest(request('reply'))
  expect(sessionOfRequest(request('watcher')).id).toBeUndefined()
  endSessionOfRequest(request('watcher'))
  // Neither this call nor the one before it ends anything: the watcher is not the reply, and an
  // empty `crewContext` object is still truthy, so the crew's servers stay.
  endSessionOfRequest(request('reply', { crewContext: {} }))
  expect(sessionOfRequest(request('reply', { crewContext: {} }))).toEqual({ id, keepsOthers: true })
  // With no crew the session does end, and the next request opens one under a freshly generated
  // id.
  endSessionOfRequest(request('reply'))
  expect(sessionOfRequest(request('reply')).id).not.toBe(id)
  // The set is shared by the whole module, so the id must not outlast this test.
  streamingMessageIds.delete('reply')
})

it('gives each function a name that vendors take, no name twice and none of the program\'s own', () => {
  const nameOf = createToolNamer(['taken'])
  // The second `search` takes the owner as prefix, and the third finds that taken as well and
  // counts from 2. Leading underscores are stripped, accents and the slash go, and 90 letters are
  // cut to 64.
  const names = ['search', 'search', 'search', 'taken', '__VORN_web_search', 'get user/données', 'x'.repeat(90)].map(name => nameOf(name, 'git'))
  expect(names.slice(0, 5)).toEqual(['search', 'git_search', 'git_search_2', 'git_taken', 'VORN_web_search'])
  expect(new Set(names).size).toBe(7)
  for (const name of names)
    expect(name).toMatch(/^[\w-]{1,64}$/)
})

it('names the functions of a server at once, however many or long its names are', () => {
  // One server alone offers all the names, so repeats within it do not count as shared between
  // servers.
  const offer = (names: string[]) => [{ source: { tool: { toolId: 'x' }, toolset: { name: 'x' } }, functions: names.map(name => ({ name })) }] as never
  const start = performance.now()
  // After `send` and `x_send`, the namer goes on counting from the last number it gave; starting
  // at 2 for each of the 20,000 would take some 200 million lookups.
  expect(new Set(nameFunctions(offer(Array.from<string>({ length: 20_000 }).fill('send')), []).map(({ name }) => name)).size).toBe(20_000)
  // Only the first 1000 characters are read, so the final `y` is never seen and the underscores
  // before it are trimmed as a tail.
  expect(nameFunctions(offer([`x${'_'.repeat(200_000)}y`]), [])[0]!.name).toBe('x')
  expect(performance.now() - start).toBeLessThan(5000)
})

// Each row holds a title, pairs of tool id and toolset name, then the expected names and
// descriptions. Two accounts share a tool id, so the toolset's name tells them apart; `家` leaves
// nothing in a function name, which gives `send_2`, and only the description still shows it.
it.each([
  ['accounts of one tool', [['mail', 'Work'], ['mail', '家']], ['Work_send', 'send_2'], ['Sends (Work)', 'Sends (家)']],
  ['tools that can do the same', [['papers', 'Files'], ['notes', 'Files']], ['papers_send', 'notes_send'], ['Sends (papers)', 'Sends (notes)']],
  ['a single one', [['mail', 'Work']], ['send'], ['Sends']],
])('tells the model which of %s it uses', (_, servers, names, descriptions) => {
  const offers = servers.map(([toolId, toolset]) => ({ source: { tool: { toolId }, toolset: { name: toolset } }, functions: [{ name: 'send', description: 'Sends' }] }))
  const named = nameFunctions(offers as never, [])
  expect(named.map(({ name }) => name)).toEqual(names)
  expect(named.map(({ description }) => description)).toEqual(descriptions)
})

describe('an answer', () => {
  it('is a plain text, or texts with pictures', () => {
    expect(toToolAnswer({ body: [{ type: 'text', text: 'a' }, { type: 'text', text: 'b' }] })).toBe('a\n\nb')
    expect(toToolAnswer({ body: [{ type: 'text', text: 'a' }, { type: 'image', mimeType: 'image/png', data: 'AA' }] })).toEqual({
      type: 'content',
      value: [{ type: 'text', text: 'a' }, { type: 'file', mediaType: 'image/png', data: { type: 'data', data: 'AA' } }],
    })
  })

  it('of a tool that failed reads as a failure', () => {
    expect(toToolAnswer({ body: [{ type: 'text', text: 'No such file' }], isError: true })).toEqual({ type: 'error-text', value: 'No such file' })
  })

  it('of a whole disk is cut to what a model can read', () => {
    // The text is cut to its limit, and 30 million characters of picture data exceed the 20
    // million allowed, so a note replaces the picture and the answer becomes plain text.
    const answer = toToolAnswer({ body: [{ type: 'text', text: 'x'.repeat(5_000_000) }, { type: 'image', mimeType: 'image/png', data: 'A'.repeat(30_000_000) }] })
    expect(JSON.stringify(answer).length).toBeLessThan(500_000)
    expect([answer, toToolAnswer({ body: [{ type: 'text', text: 'all of it' }] })].map(isCutAnswer)).toEqual([true, false])
  })
})

it('wraps names of arguments that only Claude refuses, and what refers to them', () => {
  // `$top` is the name Claude refuses. `not` is harmless here, being an argument's name and not a
  // keyword at the schema's top.
  const schema = (root: string) => ({ type: 'object', properties: { $top: { type: 'integer' }, not: { $ref: `${root}/properties/$top` }, all: { type: 'array', items: { $ref: root } }, page: { $ref: '#/$defs/page' } } })
  const $defs = { page: { type: 'integer' } }
  const inputSchema = { ...schema('#'), $defs }
  expect(wrapToolInputSchema({ inputSchema }, 'gpt-5').wrapped).toBe(false)
  // References to the root or its properties gain `/properties/input`, while `#/$defs/page` stays,
  // because `$defs` is kept at the top.
  expect(wrapToolInputSchema({ inputSchema }, 'anthropic/claude-sonnet-4.5').inputSchema).toMatchObject({ $defs, properties: { input: schema('#/properties/input') } })
})

it('wraps a schema that vendors refuse, and leaves any other as it is', () => {
  const plain = { type: 'object', properties: {} }
  expect(wrapToolInputSchema({ inputSchema: plain })).toEqual({ inputSchema: plain, wrapped: false })
  // `anyOf` moves into `input`, but `$defs` must stay outside, where references look for it.
  expect(wrapToolInputSchema({ inputSchema: { anyOf: [plain], $defs: { a: {} } } })).toEqual({
    wrapped: true,
    inputSchema: { $defs: { a: {} }, type: 'object', properties: { input: { anyOf: [plain] } }, required: ['input'], additionalProperties: false },
  })
})
