/*
 * Tests tools, toolsets, folders, the built-in imports and cloning together on a test workspace
 * database opened before each test. Most cases write through one function and read back through
 * another, so they check what is stored and not just what a call returns.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { DEFAULT_TOOL_ORPHANAGE_FOLDER_ID } from '../folders.ts'
import { importOOTBTools, importOOTBToolsets } from './builtInTools.ts'
import { cloneTool } from './cloneTool.ts'
import { toolFolders } from './toolboxFolders.ts'
import { deleteTools, fetchToolConfig, fetchTools, insertTools, saveToolConfigs, updateTool } from './tools.ts'
import { fetchToolsetByIdWithShebang, fetchToolsets, insertToolsetWithTools, updateToolsetWithTools } from './toolsets.ts'

beforeEach(() => openTestWorkspaceDb())

const config = { command: 'node', args: ['server.js'] }
/**
 * Uses each name as `toolId` too, and unwraps, so a failed setup stops the test at once.
 */
async function addTools(...names: string[]) {
  return (await insertTools(names.map(name => ({ toolId: name, name, config })))).unwrap()
}

describe('tools', () => {
  it('stores none of several when one has no way to its server', async () => {
    // 'b' names the http transport without a `url` and so fits no form of server config. 'a' is
    // valid but is not stored either, as the whole list is checked before the insert.
    expect((await insertTools([{ toolId: 'a', name: 'a', config }, { toolId: 'b', name: 'b', config: { transport: 'http' } }])).isErr).toBe(true)
    expect((await fetchTools()).unwrap()).toEqual([])
  })

  it('keeps extras that a change does not name, and the newest parameters', async () => {
    const [tool] = await addTools('a')
    await updateTool(tool!.id, { extras: { type: 'ootb', src: 'x' } })
    // Only `src` is named, so `type` has to survive from the update before.
    expect((await updateTool(tool!.id, { extras: { src: 'y' } })).unwrap().extras).toEqual({ type: 'ootb', src: 'y' })
    await saveToolConfigs(tool!.id, { args: { folder: '/old' } })
    await saveToolConfigs(tool!.id, { args: { folder: '/new' } })
    // The second save replaces the first, so '/new' is the only config left outside of toolsets.
    expect((await fetchToolConfig({ toolId: tool!.id })).unwrap()?.args).toEqual({ folder: '/new' })
  })

  it('moves what lies in a deleted or unknown folder to "Misc"', async () => {
    const folder = (await toolFolders.save({ name: 'Mine' })).unwrap()
    // Only 'a' is put into the folder. It reaches "Misc" through `remove`, while 'b' was inserted
    // without a folder, a case that `fetch` takes care of.
    const [tool] = await addTools('a', 'b')
    await toolFolders.move([tool!.id], folder.id)
    await toolFolders.remove(folder.id)
    expect((await toolFolders.fetch()).unwrap().map(({ name }) => name)).toEqual(expect.arrayContaining(['Misc', 'Default Tools']))
    expect((await fetchTools()).unwrap().map(({ folderId }) => folderId)).toEqual([DEFAULT_TOOL_ORPHANAGE_FOLDER_ID, DEFAULT_TOOL_ORPHANAGE_FOLDER_ID])
    expect((await toolFolders.remove(DEFAULT_TOOL_ORPHANAGE_FOLDER_ID)).isErr).toBe(true)
  })

  it('imports the built-in ones once, each with a toolset', async () => {
    // The order counts: toolsets are made from stored tools, so importing them first would yield
    // none.
    const first = [(await importOOTBTools()).unwrap(), (await importOOTBToolsets()).unwrap()] as const
    // A lower bound rather than an exact number lets the registry grow without breaking the test.
    expect(first[0].tools.length).toBeGreaterThan(10)
    expect(first[1].toolsets).toHaveLength(first[0].tools.length)
    // On the second run everything is stored already, so the ignored count equals the number first
    // inserted.
    expect((await importOOTBTools()).unwrap()).toEqual({ tools: [], ignoredCount: first[0].tools.length })
    expect((await importOOTBToolsets()).unwrap()).toEqual({ toolsets: [], ignoredCount: first[0].tools.length })
  })
})

describe('toolsets', () => {
  it('links tools with what they may do and use there, and replaces all of it', async () => {
    const [a, b] = await addTools('a', 'b')
    const { id } = (await insertToolsetWithTools({
      toolset: { name: 'Set' },
      selectedToolIds: [a!.id, b!.id],
      toolConfigsByToolId: { [a!.id]: { env: { KEY: '1' } } },
      toolsToToolsetsExtrasByToolId: { [a!.id]: ['read', 'write'] },
    })).unwrap()
    // Reads the links anew on each call, since they are compared after each change. A missing
    // config and a config without `env` both show as null.
    const links = async () => (await fetchToolsetByIdWithShebang(id)).unwrap()!.toolsToToolsets.map(({ tool, config, extras }) => [tool.name, config?.env ?? null, extras])
    expect(await links()).toEqual([['a', { KEY: '1' }, { featuresAllowed: ['read', 'write'] }], ['b', null, null]])

    // 'a' is not selected any more, so its link, environment and allowed features must all be
    // gone.
    await updateToolsetWithTools(id, { toolset: { name: 'Set' }, selectedToolIds: [b!.id] })
    expect(await links()).toEqual([['b', null, null]])
    await deleteTools([b!.id])
    // The link goes with the deleted tool, but the toolset itself must still be found, now empty.
    expect(await links()).toEqual([])
  })

  it('copies a tool with its toolsets, in which the copy takes its place', async () => {
    const [a, b] = await addTools('a', 'b')
    await saveToolConfigs(a!.id, { args: { folder: '/x' } })
    // Each toolset gets its own icon and arguments, so a copy that mixed the two up would be
    // noticed.
    for (const name of ['One', 'Two'])
      await insertToolsetWithTools({ toolset: { name, colorIcon: { name } }, selectedToolIds: [a!.id, b!.id], toolConfigsByToolId: { [a!.id]: { customArgs: name } } })

    const copy = (await cloneTool({ toolId: a!.id })).unwrap()
    // The name is numbered after a space, the `toolId` after a hyphen; the server config is taken
    // over unchanged.
    expect(copy).toMatchObject({ name: 'a 2', toolId: 'a-2', config })
    expect((await fetchToolConfig({ toolId: copy.id })).unwrap()?.args).toEqual({ folder: '/x' })
    const toolsets = (await fetchToolsets()).unwrap()
    // Sorted, because the test is about which names exist and not about their order.
    expect(toolsets.map(({ name }) => name).sort()).toEqual(['One', 'One 2', 'Two', 'Two 2'])
    const cloned = (await fetchToolsetByIdWithShebang(toolsets.find(({ name }) => name === 'Two 2')!.id)).unwrap()!
    expect(cloned.colorIcon).toEqual({ name: 'Two' })
    // The copy stands where 'a' stood, with the arguments of 'Two', while 'b' is the same tool as
    // before and has no config there.
    expect(cloned.toolsToToolsets.map(({ tool, config }) => [tool.name, config?.customArgs])).toEqual([['a 2', 'Two'], ['b', undefined]])
  })
})
