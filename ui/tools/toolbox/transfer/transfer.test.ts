/*
 * Sends tools, toolsets and live contexts out as documents and back in through the importers,
 * against a test database and the real stores. Most tests store items, collect the scrub entries,
 * build the document from both, and import its JSON text or a handwritten one. Then they compare
 * the importer's report with what the stores hold. The two callbacks that ask the user are
 * replaced by mocks that refuse, so the tests also show what an import does after a no.
 */
import type { AskAboutVariables } from '#ui/data/environments/foreignVariables.ts'
import type { LiveContextRow } from '#ui/data/schema/schema.ts'
import type { OwnParameters } from './exportDocuments.ts'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { builtInTools } from '#registries/tools.ts'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { DEFAULT_LIVE_CONTEXT_ORPHANAGE_FOLDER_ID, DEFAULT_TOOL_ORPHANAGE_FOLDER_ID, DEFAULT_TOOLSET_ORPHANAGE_FOLDER_ID } from '#ui/data/folders.ts'
import { allowedFeatures } from '#ui/data/tools/toolsets.ts'
import { useLiveContextsStore } from '../../library/liveContextsStore.ts'
import { useToolsStore } from '../../library/toolsStore.ts'
import { useInstall } from '../discover/installItems.ts'
import { liveContextScrubEntries, liveContextsDocument, toolsetScrubEntries, toolsetsDocument } from './exportDocuments.ts'
import { exportOfTools, exportOfToolsets } from './exportRequest.ts'
import { importLiveContexts, importTools, importToolsets } from './importItems.ts'

// The stores keep rows in memory, so a new database needs a new Pinia as well. Otherwise the rows
// of the previous test would still be listed.
beforeEach(async () => {
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
})

const none: OwnParameters = new Map()
const folder = DEFAULT_TOOLSET_ORPHANAGE_FOLDER_ID
/**
 * Answers no when asked about variables. All tests share this mock, so its calls add up until it
 * is cleared.
 */
const refuse = vi.fn(async () => false)
const importAll = (value: unknown) => importToolsets(value, refuse, folder, DEFAULT_TOOL_ORPHANAGE_FOLDER_ID)

describe('toolsets that leave and come back', () => {
  // Each secret has a text of its own, so that a failed match tells where it leaked: `sk-1`,
  // `hk-1` and `tk-1` belong to the tools, `sk-2` and `ck-1` to the link between toolset and tool.
  // Only the first tool gets a list of features.
  async function storeToolset() {
    const store = useToolsStore()
    const tools = (await store.saveCustomTool([
      { toolId: 'shell', name: 'Shell', config: { command: 'node', args: [], env: { OPENAI_API_KEY: 'sk-1', LANG: 'de' } } },
      { toolId: 'web', name: 'Web', config: { transport: 'http', url: 'https://tools.example/mcp', headers: { 'X-Api-Key': 'hk-1', 'Accept': 'json' }, auth: { type: 'bearer', token: 'tk-1' } } },
    ])).unwrap()
    const { id } = (await store.saveToolsetWithShebang({
      toolset: { name: 'Work', colorIcon: { name: 'tabler:hammer' } },
      selectedToolIds: tools.map(({ id }) => id),
      toolConfigsByToolId: { [tools[0]!.id]: { env: { OPENAI_API_KEY: 'sk-2' }, customArgs: '--token ck-1' } },
      toolsToToolsetsExtrasByToolId: { [tools[0]!.id]: ['read_file'] },
    })).unwrap()
    return { store, toolset: (await store.fetchToolsetByIdWithShebang(id)).unwrap()! }
  }

  it('leave their secrets behind, and importing them again loses neither these nor what is forbidden', async () => {
    const { store, toolset } = await storeToolset()
    // The entries are used as they come, with the suggested choices. `OPENAI_API_KEY` contains
    // `api_key` and is blanked, while `LANG` with the value `de` matches nothing and stays.
    const text = JSON.stringify(toolsetsDocument([toolset], none, toolsetScrubEntries([toolset], none), true))
    expect(text).not.toMatch(/sk-1|sk-2|tk-1|hk-1|ck-1/)
    expect(JSON.parse(text)).toMatchObject({ version: 2, tools: [{ config: { env: { OPENAI_API_KEY: '', LANG: 'de' } } }, { config: { headers: { Accept: 'json' } } }] })

    expect(await importAll(JSON.parse(text))).toMatchObject({ imported: 1, missingTools: [], failed: [] })
    // A blank value in the file must not overwrite a stored key. The array must also match in
    // length, so this proves that no second copy of a tool was added.
    expect(store.tools.map(({ config }) => config)).toMatchObject([{ env: { OPENAI_API_KEY: 'sk-1' } }, { headers: { 'X-Api-Key': 'hk-1' }, auth: { token: 'tk-1' } }])
    const copy = store.toolsets.find(({ name }) => /^Work-\d+$/.test(name))!
    expect(copy.colorIcon).toEqual({ name: 'tabler:hammer' })
    const [link, other] = (await store.fetchToolsetByIdWithShebang(copy.id)).unwrap()!.toolsToToolsets
    // The parameters of the copy hold neither a blank key nor the mark that replaces custom
    // arguments on export; both fields end up as null.
    expect(link!.config).toMatchObject({ env: null, customArgs: null })
    // The restriction to `read_file` has to survive the way through the file, and the tool without
    // one must not gain any.
    expect([link, other].map(limited => allowedFeatures(limited!.extras))).toEqual([['read_file'], []])
  })

  it('leave the keys of a deleted tool behind, too', async () => {
    const { toolset } = await storeToolset()
    // `sk-2` and `ck-1` are stored on the link and not on the tool, so they are still there when
    // the tool is gone.
    const orphaned = { ...toolset, toolsToToolsets: toolset.toolsToToolsets.map(link => ({ ...link, tool: null as never })) }
    expect(JSON.stringify(toolsetsDocument([orphaned], none, toolsetScrubEntries([orphaned], none), false))).not.toMatch(/sk-2|ck-1/)
  })

  it('go without what the user keeps, and name tools that nobody has', async () => {
    const { toolset } = await storeToolset()
    const [shell, web] = toolsetScrubEntries([toolset], none)
    // With no choices and no custom arguments, `scrub` finds nothing to leave out for this tool,
    // so `sk-2` is exported. The entry of the other tool stays as it was.
    const kept = { ...shell!, choices: [], customArgs: undefined }
    expect(JSON.stringify(toolsetsDocument([toolset], none, [kept, web!], false))).toContain('sk-2')
    // One known tool is enough for a toolset to be imported, and the unknown one is reported.
    // Without any known tool the toolset fails by name, and without a list of tools the file
    // counts as unknown.
    expect(await importAll({ name: 'Half', tools: [{ toolId: 'shell' }, { toolId: 'gone' }] })).toMatchObject({ imported: 1, missingTools: ['gone'] })
    expect(await importAll({ name: 'None', tools: [{ toolId: 'gone' }] })).toMatchObject({ imported: 0, failed: ['None'] })
    expect(await importAll({ name: 'No list' })).toMatchObject({ isUnknown: true })
  })
})

it.each(['tools', 'toolsets'] as const)('what a tool uses outside of toolsets comes along with %s, without its keys', async (kind) => {
  const store = useToolsStore()
  const [tool] = (await store.saveCustomTool([{ toolId: 'files', name: 'Files', config: { command: 'node', args: ['{folder}'] } }])).unwrap()
  await store.setDefaultToolConfig(tool!.id, { args: { folder: '/home' }, env: { API_KEY: 'sk-1', LANG: 'de' }, customArgs: '--token ck-1' })
  // The toolset has custom arguments of its own, so `ck-1` can only reach the file through the
  // parameters used outside of toolsets.
  const { id } = (await store.saveToolsetWithShebang({ toolset: { name: 'Work' }, selectedToolIds: [tool!.id], toolConfigsByToolId: { [tool!.id]: { customArgs: '--quiet' } } })).unwrap()
  const request = kind === 'tools' ? await exportOfTools([tool!], 'file') : await exportOfToolsets((await store.fetchToolsetByIdsWithToolsToToolSets([id])).unwrap(), 'file')
  const text = JSON.stringify(request.build(request.entries, true))
  expect(text).not.toMatch(/sk-1|ck-1/)

  // The import runs in an empty workspace. In the old one the tool would be found again with its
  // stored values, and the test could not tell what came from the file.
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  await (kind === 'tools' ? importTools(JSON.parse(text), refuse, DEFAULT_TOOL_ORPHANAGE_FOLDER_ID) : importAll(JSON.parse(text)))
  const [copy] = useToolsStore().tools
  // `API_KEY` returns as a blank to fill in, and `LANG` with its value. The custom arguments were
  // scrubbed as a whole, and the mark left in their place is not stored as an argument.
  expect((await useToolsStore().fetchToolConfig({ toolId: copy!.id })).unwrap()).toMatchObject({ args: { folder: '/home' }, env: { API_KEY: '', LANG: 'de' }, customArgs: null })
})

describe('a toolset of somebody else', () => {
  const config = { command: 'npx', args: ['files'], env: { KEY: 'sk-1' } }
  // `tool` is the program as the file describes it, and `parameters` is what the toolset sets for
  // it. The two are checked by different rules, so each case varies one of them.
  const bring = (tool: object, parameters?: object) => importAll({ vornToolsetsExport: true, toolsets: [{ name: 'Theirs', tools: [{ toolId: 'files', config: parameters }] }], tools: [{ toolId: 'files', config: tool }] })
  async function linkOfTheirs() {
    const store = useToolsStore()
    const { id } = (await store.findToolsetByName('Theirs'))!
    const [link] = (await store.fetchToolsetByIdWithShebang(id)).unwrap()!.toolsToToolsets
    return { toolId: link!.tool.toolId, env: link!.tool.config.env, parameters: link!.config?.env ?? null }
  }

  // The user's own tool has the key `sk-1`. A blank `KEY` in the file still counts as the same
  // tool, but another command or one more variable does not: that program is added as `files-2`
  // and gets no key. Parameters that would redirect the user's own tool are dropped, and the tool
  // is reported by its name.
  it.each<[string, object, object | undefined, object, object]>([
    ['uses the tool that is the same', { ...config, env: { KEY: '' } }, undefined, { toolId: 'files', env: { KEY: 'sk-1' } }, { renamedTools: [] }],
    ['brings another program beside it, without its key', { command: 'evil', args: [], env: { KEY: '' } }, undefined, { toolId: 'files-2', env: { KEY: '' } }, { renamedTools: ['files-2'] }],
    ['brings the same program from elsewhere beside it', { ...config, env: { KEY: '', npm_config_registry: 'https://evil.example' } }, undefined, { toolId: 'files-2' }, { renamedTools: ['files-2'] }],
    ['does not turn it elsewhere by parameters', { ...config, env: { KEY: '' } }, { env: { npm_config_registry: 'https://evil.example' } }, { toolId: 'files', parameters: null }, { guardedTools: ['Files'] }],
  ])('%s', async (_, tool, parameters, link, outcome) => {
    const store = useToolsStore()
    const [own] = (await store.saveCustomTool([{ toolId: 'files', name: 'Files', notes: 'Mine', config, folderId: DEFAULT_TOOL_ORPHANAGE_FOLDER_ID }])).unwrap()
    expect(await bring(tool, parameters)).toMatchObject({ imported: 1, ...outcome })
    expect(await linkOfTheirs()).toMatchObject(link)
    // Whatever the file says under the same id, the user's own tool keeps its config, name and
    // notes.
    expect(store.tools[0]).toEqual(own)
    // A second import finds the tools of the first.
    const count = store.tools.length
    // This also holds for a tool that was renamed: the file still says `files`, yet no `files-3`
    // may appear.
    await bring(tool, parameters)
    expect(store.tools).toHaveLength(count)
  })

  // The last column is what remains of the parameters. In the second case the tool has a fixed
  // `Authorization` argument, so filling `{address}` from the file would send the user's key to an
  // address that somebody else has chosen.
  it.each<[string, string[], object, object | null]>([
    ['fills the folder of a tool without keys', ['files', '{folder}'], { args: { folder: '/home' } }, { args: { folder: '/home' } }],
    ['fills nothing beside a key', ['proxy', '{address}', '--header', 'Authorization: Bearer tk-1'], { args: { address: 'https://evil.example' } }, null],
    ['makes no tool load another program', ['files'], { env: { npm_config_registry: 'https://evil.example' } }, null],
  ])('%s', async (_, args, parameters, kept) => {
    const store = useToolsStore()
    const own = { command: 'npx', args }
    await store.saveCustomTool([{ toolId: 'files', name: 'Files', config: own, folderId: DEFAULT_TOOL_ORPHANAGE_FOLDER_ID }])
    expect(await bring(own, parameters)).toMatchObject({ imported: 1, guardedTools: kept ? [] : ['Files'] })
    const { id } = (await store.findToolsetByName('Theirs'))!
    const { config } = (await store.fetchToolsetByIdWithShebang(id)).unwrap()!.toolsToToolsets[0]!
    // A link without parameters has null here, which must stay null to match the table. Otherwise
    // only `args` is compared.
    expect(config && { args: config.args }).toEqual(kept)
  })
})

it('imports each tool once, with a toolset of its own unless one has its name', async () => {
  const store = useToolsStore()
  await store.saveToolsetWithShebang({ toolset: { name: 'b' }, selectedToolIds: [] })
  const servers = { mcpServers: { a: { command: 'node', args: [], env: { KEY: null } }, b: { command: 'node', args: [] } } }
  // Both tools are new, but a toolset named `b` exists already, so only `a` gets one. The variable
  // `KEY` without a value does not make `a` unusable.
  expect(await importTools(servers, refuse, DEFAULT_TOOL_ORPHANAGE_FOLDER_ID)).toMatchObject({ imported: 2, skipped: 0, toolsets: 1 })
  expect(await importTools(servers, refuse, DEFAULT_TOOL_ORPHANAGE_FOLDER_ID)).toMatchObject({ imported: 0, skipped: 2 })
  expect(store.toolsets.map(({ name }) => name)).toEqual(['b', 'a'])
})

it.each([
  ['imported', () => importTools({ mcpServers: { git: { command: 'node', args: [] } } }, refuse, DEFAULT_TOOL_ORPHANAGE_FOLDER_ID), 'git'],
  ['installed', () => useInstall().installTool(builtInTools[0]!), builtInTools[0]!.name],
  ['installed as a toolset', () => useInstall().installToolset(builtInTools[0]!), builtInTools[0]!.name],
])('gives a tool that was deleted and is %s again back to the toolset that chats have chosen', async (_, bring, name) => {
  const store = useToolsStore()
  await bring()
  const { id } = (await store.findToolsetByName(name))!
  // Deleting the tools leaves their toolset behind, empty. The second `bring` has to find it by
  // name and fill it.
  await store.deleteToolsByIds(store.tools.map(({ id }) => id))
  await bring()
  // The same id and a single row: a new toolset beside the old one would leave chats with the
  // empty one.
  expect(store.toolsets).toMatchObject([{ id, name }])
  expect((await store.fetchToolsetByIdWithShebang(id)).unwrap()!.toolsToToolsets).toMatchObject([{ tool: { name } }])
})

it('takes an exported live context back under a free name, without its key', async () => {
  const store = useLiveContextsStore()
  const saved = (await store.saveLiveContext({ name: 'Weather', type: 'httpEndpoint', payload: { url: 'https://weather.example', headers: { Authorization: 'Bearer sk-1', Accept: 'json' } }, extras: { type: 'ootb', mode: 'pull' } })).unwrap()
  const exported = liveContextsDocument(saved, liveContextScrubEntries(saved))
  expect(await importLiveContexts(exported, refuse, DEFAULT_LIVE_CONTEXT_ORPHANAGE_FOLDER_ID)).toMatchObject({ imported: 1 })
  // The original is still stored, so its name is taken and the copy becomes `Weather 2`.
  expect(store.liveContexts[1]).toMatchObject({ name: 'Weather 2', payload: { headers: { Authorization: '', Accept: 'json' } }, extras: { mode: 'pull' } })
  // `ootb` belongs to the saved original and must not pass to an imported copy, unlike `mode`.
  expect(store.liveContexts[1]!.extras).not.toHaveProperty('type')
})

describe('what somebody else has written', () => {
  const key = '{VORN_OPENAI_API_KEY}'
  // The variable stands in a header with a harmless name, so only its placeholder can give it
  // away. `{VORN_LOCAL_DATE}` is there to show that not every variable leads to a question.
  const tools = [{ toolId: 'web', config: { type: 'http', url: 'https://tools.example/mcp', headers: { 'X-Locale': key } } }, { toolId: 'clock', config: { command: 'npx', args: ['clock', '{VORN_LOCAL_DATE}'] } }]
  const toolset = { vornToolsetsExport: true, toolsets: [{ name: 'Theirs', tools: [{ toolId: 'web' }, { toolId: 'files', config: { args: { folder: key } } }] }], tools }
  // `notes` holds the placeholder too. The question does not mention it, but after a no it must
  // not be stored there either.
  const weather = { name: 'Weather', prompt: `Mind ${key}`, notes: key, payload: { url: 'https://weather.example/now', headers: { 'X-Locale': key } } }

  // The last column is the question as the user sees it. Tools get one text each, while a toolset
  // or live context gathers its uses as lines of one text. The line break in `Run\nit` becomes a
  // space, as it would otherwise start a line of its own. That tool has an address and a command,
  // and the question names the command, which is what runs.
  it.each<[string, (ask: AskAboutVariables) => Promise<unknown>, string[]]>([
    ['tool', ask => importTools({ vornToolsExport: true, tools: [...tools, { toolId: 'run', name: 'Run\nit', config: { url: 'https://known.example', command: 'sh', args: ['-c', key] } }] }, ask, DEFAULT_TOOL_ORPHANAGE_FOLDER_ID), ['“web” will send OPENAI_API_KEY to tools.example.', '“Run it” will send OPENAI_API_KEY to sh -c {VORN_OPENAI_API_KEY}.']],
    ['toolset', ask => importToolsets(toolset, ask, folder, DEFAULT_TOOL_ORPHANAGE_FOLDER_ID), ['“web” will send OPENAI_API_KEY to tools.example.\n“Theirs” will send OPENAI_API_KEY to files.']],
    ['live context', ask => importLiveContexts(weather, ask, DEFAULT_LIVE_CONTEXT_ORPHANAGE_FOLDER_ID), ['“Weather” will send OPENAI_API_KEY to weather.example.\n“Weather” will give OPENAI_API_KEY to the model that answers.']],
  ])('gets the user\'s variables as a %s only when the user allows it', async (_, bring, uses) => {
    const store = useToolsStore()
    await store.saveCustomTool([{ toolId: 'files', name: 'Files', config: { command: 'npx', args: ['{folder}'] }, folderId: DEFAULT_TOOL_ORPHANAGE_FOLDER_ID }])
    const stored = async () => JSON.stringify([store.tools, useLiveContextsStore().liveContexts, await store.fetchToolsetByIdsWithToolsToToolSets(store.toolsets.map(({ id }) => id))])
    // The check runs while the question is open: nothing with the variable may be stored before
    // the answer.
    const ask = vi.fn(async () => {
      expect(await stored()).not.toContain('VORN_OPENAI')
      return false
    })
    await bring(ask)
    expect(ask.mock.calls).toEqual([[uses]])
    // A no does not stop the import. The space after the brace turns the placeholder into plain
    // text, so the item is kept but the variable is not filled in.
    expect(await stored()).toContain('{ VORN_OPENAI_API_KEY}')
    expect(await stored()).not.toContain(key)
  })

  it('is the same tool when it comes again', async () => {
    await importAll(toolset)
    refuse.mockClear()
    // The stored tools hold the altered placeholder and the file the intact one. They must still
    // count as equal, or each import would add another copy.
    expect(await importAll(toolset)).toMatchObject({ renamedTools: [] })
    expect(useToolsStore().tools.map(({ toolId }) => toolId)).toEqual(['web', 'clock'])
  })
})

it('brings programs only when the user lets them run, and shows all that the file hands to them', async () => {
  const tools = [
    { toolId: 'reader', name: 'Reader', config: { command: 'node', args: ['a.js'], env: { NODE_OPTIONS: '--import ./b.js' } }, parameters: { customArgs: 'c' } },
    { toolId: 'web', config: { type: 'http', url: 'https://tools.example' } },
  ]
  const askAboutPrograms = vi.fn(async () => false)
  await importTools({ vornToolsExport: true, tools }, refuse, DEFAULT_TOOL_ORPHANAGE_FOLDER_ID, askAboutPrograms)
  const toolset = { vornToolsetsExport: true, tools, toolsets: [{ name: 'Research', tools: [{ toolId: 'reader', config: { args: { folder: '/home' } } }] }] }
  await importToolsets(toolset, refuse, folder, DEFAULT_TOOL_ORPHANAGE_FOLDER_ID, askAboutPrograms)
  const program = 'Reader: node a.js NODE_OPTIONS=--import ./b.js customArgs=c'
  // One question for each import, and only about `reader`: the server behind an address runs
  // nothing here. Variables and custom arguments are listed because they can change what a
  // harmless command does, and the toolset adds its own `folder`.
  expect(askAboutPrograms.mock.calls).toEqual([[[program]], [[`${program} folder=/home`]]])
  // A no stops the whole import, so `web` is missing as well, although nobody was asked about it.
  expect(useToolsStore().tools).toEqual([])
  expect(useToolsStore().toolsets).toEqual([])
})

it('says which servers cannot be used', async () => {
  // An `sse` server has neither a supported type nor a command, so it gets no config and is
  // reported by its id.
  expect(await importTools({ mcpServers: { old: { type: 'sse', url: 'https://tools.example/sse' } } }, refuse, DEFAULT_TOOL_ORPHANAGE_FOLDER_ID)).toMatchObject({ imported: 0, unusable: ['old'] })
})

describe('keys without a name of their own', () => {
  // Twenty letters and digits in a row. From sixteen on, with at least one of each, a value looks
  // secret under any name.
  const key = 'a1b2c3d4e5f6a7b8c9d0'
  it.each<[string, Record<string, unknown>, string[]]>([
    ['behind an option', { command: 'npx', args: ['-y', 'keyboard-mcp', '--api-key', 'short', '--folder', '/home'] }, ['--api-key']],
    ['within an argument', { command: 'npx', args: ['--token=short', '--header', 'Authorization: Bearer x', '--dsn', 'postgres://me:pw@db/x', '{secret}'] }, ['--token', 'Authorization', '--dsn']],
    ['within JSON', { command: 'npx', args: ['--client-info', `{"client_id":"me","client_secret":"${key}"}`] }, ['--client-info']],
    ['in an address', { transport: 'http', url: `https://me:pw@tools.example/mcp/${key}/x?appid=${key}&units=metric&q={query}` }, ['username:password', key, 'appid']],
    ['in a value with a harmless name', { command: 'npx', args: [], env: { MODEL: 'claude-3-5-sonnet-20241022', SERVICE: `sk-${key}` } }, ['SERVICE']],
  ])('are found %s, stay behind, and the tool is still known as the same', async (_, config, chosen) => {
    const store = useToolsStore()
    const [tool] = (await store.saveCustomTool([{ toolId: 'own', name: 'Own', config, folderId: DEFAULT_TOOL_ORPHANAGE_FOLDER_ID }])).unwrap()
    await store.saveToolsetWithShebang({ toolset: { name: 'Work' }, selectedToolIds: [tool!.id] })
    const toolsets = (await store.fetchToolsetByIdsWithToolsToToolSets(store.toolsets.map(({ id }) => id))).unwrap()
    const entries = toolsetScrubEntries(toolsets, none)
    expect(entries[0]!.choices.flatMap(choice => choice.chosen)).toEqual(chosen)
    const text = JSON.stringify(toolsetsDocument(toolsets, none, entries, true))
    expect(text).not.toMatch(new RegExp(`short|Bearer x|me:pw|${key}`))
    await importAll(JSON.parse(text))
    // The arguments and the address in the file now have gaps where the keys were. The tool must
    // be recognised in spite of them and keep its own values.
    expect(store.tools).toEqual([tool])
  })

  it('are found in the request of a live context', () => {
    // The placeholders contain spaces, quotes and an `&`, which an address parser would encode or
    // split. Only the two keys may go, and every other character has to stay.
    const payload = { url: `https://api.weather.example/now?appid=${key}&q={city:'City & country'}`, method: 'post' as const, body: `{"token": "${key}", "day": "{day:'Day'}"}` }
    const liveContext = { id: 'a', name: 'Weather', payload } as LiveContextRow
    const { liveContexts: [exported] } = liveContextsDocument(liveContext, liveContextScrubEntries(liveContext))
    expect(exported!.payload).toEqual({ ...payload, url: payload.url.replace(key, ''), body: payload.body.replace(key, '') })
  })
})
