import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { DEFAULT_LIVE_CONTEXT_ORPHANAGE_FOLDER_ID, DEFAULT_TOOL_ORPHANAGE_FOLDER_ID, DEFAULT_TOOLSET_ORPHANAGE_FOLDER_ID } from '#ui/core/constants/folders.ts'
import { useLiveContextsStore } from '../../library/liveContextsStore.ts'
import { useToolsStore } from '../../library/toolsStore.ts'
import { liveContextScrubEntries, liveContextsDocument, toolsetScrubEntries, toolsetsDocument } from './exportDocuments.ts'
import { importLiveContexts, importTools, importToolsets } from './importItems.ts'

beforeEach(async () => {
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
})

const folder = DEFAULT_TOOLSET_ORPHANAGE_FOLDER_ID
const importAll = (value: unknown) => importToolsets(value, folder, DEFAULT_TOOL_ORPHANAGE_FOLDER_ID)

describe('toolsets that leave and come back', () => {
  async function storeToolset() {
    const store = useToolsStore()
    const tools = (await store.saveCustomTool([
      { toolId: 'shell', name: 'Shell', config: { command: 'node', args: [], env: { OPENAI_API_KEY: 'sk-1', LANG: 'de' } } },
      { toolId: 'web', name: 'Web', config: { transport: 'http', url: 'https://tools.example/mcp', headers: { 'X-Api-Key': 'hk-1', 'Accept': 'json' }, auth: { type: 'bearer', token: 'tk-1' } } },
    ])).unwrap()
    const { id } = (await store.saveToolsetWithShebang({
      toolset: { name: 'Work' },
      selectedToolIds: tools.map(({ id }) => id),
      toolConfigsByToolId: { [tools[0]!.id]: { env: { OPENAI_API_KEY: 'sk-2' }, customArgs: '--token abc' } },
    })).unwrap()
    return { store, toolset: (await store.fetchToolsetByIdWithShebang(id)).unwrap()! }
  }

  it('leave their secrets behind, and importing them again loses none', async () => {
    const { store, toolset } = await storeToolset()
    const text = JSON.stringify(toolsetsDocument([toolset], toolsetScrubEntries([toolset]), true))
    expect(text).not.toMatch(/sk-1|sk-2|tk-1|hk-1|abc/)
    expect(JSON.parse(text)).toMatchObject({ version: 2, tools: [{ config: { env: { OPENAI_API_KEY: '', LANG: 'de' } } }, { config: { headers: { Accept: 'json' } } }] })

    expect(await importAll(JSON.parse(text))).toMatchObject({ imported: 1, missingTools: [], failed: [] })
    expect(store.tools.map(({ config }) => config)).toMatchObject([{ env: { OPENAI_API_KEY: 'sk-1' } }, { headers: { 'X-Api-Key': 'hk-1' }, auth: { token: 'tk-1' } }])
    const copy = store.toolsets.find(({ name }) => /^Work-\d+$/.test(name))!
    const [link] = (await store.fetchToolsetByIdWithShebang(copy.id)).unwrap()!.toolsToToolsets
    expect(link!.config).toMatchObject({ env: null, customArgs: null })
  })

  it('go without what the user keeps, and name tools that nobody has', async () => {
    const { toolset } = await storeToolset()
    const [shell, web] = toolsetScrubEntries([toolset])
    const kept = { ...shell!, choices: [], customArgs: undefined }
    expect(JSON.stringify(toolsetsDocument([toolset], [kept, web!], false))).toContain('sk-2')
    expect(await importAll({ name: 'Half', tools: [{ toolId: 'shell' }, { toolId: 'gone' }] })).toMatchObject({ imported: 1, missingTools: ['gone'] })
    expect(await importAll({ name: 'None', tools: [{ toolId: 'gone' }] })).toMatchObject({ imported: 0, failed: ['None'] })
    expect(await importAll({ name: 'No list' })).toMatchObject({ isUnknown: true })
  })
})

describe('a toolset of somebody else', () => {
  const config = { command: 'npx', args: ['files'], env: { KEY: 'sk-1' } }
  const bring = (tool: object, parameters?: object) => importAll({ vornToolsetsExport: true, toolsets: [{ name: 'Theirs', tools: [{ toolId: 'files', config: parameters }] }], tools: [{ toolId: 'files', config: tool }] })
  async function linkOfTheirs() {
    const store = useToolsStore()
    const { id } = (await store.findToolsetByName('Theirs'))!
    const [link] = (await store.fetchToolsetByIdWithShebang(id)).unwrap()!.toolsToToolsets
    return { toolId: link!.tool.toolId, env: link!.tool.config.env, parameters: link!.config?.env ?? null }
  }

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
    expect(store.tools[0]).toEqual(own)
    // The second time it finds what came in before.
    const count = store.tools.length
    await bring(tool, parameters)
    expect(store.tools).toHaveLength(count)
  })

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
    expect(config && { args: config.args }).toEqual(kept)
  })
})

it('imports each tool once, with a toolset of its own unless one has its name', async () => {
  const store = useToolsStore()
  await store.saveToolsetWithShebang({ toolset: { name: 'b' }, selectedToolIds: [] })
  const servers = { mcpServers: { a: { command: 'node', args: [], env: { KEY: null } }, b: { command: 'node', args: [] } } }
  expect(await importTools(servers, DEFAULT_TOOL_ORPHANAGE_FOLDER_ID)).toMatchObject({ imported: 2, skipped: 0, toolsets: 1 })
  expect(await importTools(servers, DEFAULT_TOOL_ORPHANAGE_FOLDER_ID)).toMatchObject({ imported: 0, skipped: 2 })
  expect(store.toolsets.map(({ name }) => name)).toEqual(['b', 'a'])
})

it('takes an exported live context back under a free name, without its key', async () => {
  const store = useLiveContextsStore()
  const saved = (await store.saveLiveContext({ name: 'Weather', type: 'httpEndpoint', payload: { url: 'https://weather.example', headers: { Authorization: 'Bearer sk-1', Accept: 'json' } }, extras: { type: 'ootb', mode: 'pull' } })).unwrap()
  const exported = liveContextsDocument(saved, liveContextScrubEntries(saved))
  expect(await importLiveContexts(exported, DEFAULT_LIVE_CONTEXT_ORPHANAGE_FOLDER_ID)).toMatchObject({ imported: 1 })
  expect(store.liveContexts[1]).toMatchObject({ name: 'Weather 2', payload: { headers: { Authorization: '', Accept: 'json' } }, extras: { mode: 'pull' } })
  expect(store.liveContexts[1]!.extras).not.toHaveProperty('type')
})
