/*
 * Exercises the drafts behind the tool and toolset editors against a test workspace database and
 * the real stores. Each draft is created inside an effect scope, changed through its state as a
 * form would do it, and then checked by its computed values or by what was stored. Database, store
 * and scope are new for each test, so names and IDs taken in one do not affect another.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { effectScope, nextTick } from 'vue'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { DEFAULT_TOOL_ORPHANAGE_FOLDER_ID, DEFAULT_TOOLSET_ORPHANAGE_FOLDER_ID } from '#ui/data/folders.ts'
import { useToolsStore } from '../library/toolsStore.ts'
import { oauthStates } from '../servers/toolLogins.ts'
import { useToolDraft } from './tools/toolDraft.ts'
import { useToolEditor } from './tools/toolEditor.ts'
import { useToolsetDraft } from './toolsets/toolsetDraft.ts'

let scope = effectScope()
beforeEach(async () => {
  // A stopped scope cannot run anything again, so each test needs its own.
  scope = effectScope()
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
})
// Ends the watchers of the drafts, and gives back the real clock even if a test fails halfway.
afterEach(() => {
  scope.stop()
  vi.useRealTimers()
})

const program = { command: 'node', args: [] }

describe('a tool that is written', () => {
  const open = () => scope.run(() => useToolDraft({ folderId: DEFAULT_TOOL_ORPHANAGE_FOLDER_ID }))!

  it('takes pasted JSON wherever it lands, and keeps it when one looks at the fields', async () => {
    vi.useFakeTimers()
    const { state, http, canSave, ignoredServers } = open()
    http.state.url = JSON.stringify({ mcpServers: { fs: program, other: program } })
    // The pasted text is taken over with a delay, which the fake clock skips.
    await vi.advanceTimersByTimeAsync(600)
    // Of the two pasted servers `fs` is taken with its name as the ID, and `other` is counted as
    // the one ignored.
    expect([state.mode, state.toolId, JSON.parse(state.configText), canSave.value, ignoredServers.value]).toEqual(['advanced', 'fs', program, true, 1])
    // A proper address in the simple form must not replace the pasted program when the mode goes
    // there and back.
    http.state.url = 'https://tools.example/mcp'
    state.mode = 'simple'
    await nextTick()
    state.mode = 'advanced'
    await nextTick()
    expect(JSON.parse(state.configText)).toEqual(program)
  })

  it('gets an ID that no other tool has, and a toolset', async () => {
    const store = useToolsStore()
    // Takes the ID that "My files!" would lead to, so the draft has to move on to `my-files-2`.
    await store.saveCustomTool([{ toolId: 'my-files', name: 'x', config: program }])
    const draft = open()
    draft.state.name = 'My files!'
    draft.state.mode = 'advanced'
    await nextTick()
    draft.state.configText = JSON.stringify(program)
    expect(draft.state.toolId).toBe('my-files-2')
    // An ID typed by hand is not corrected; being taken, it blocks saving instead.
    draft.state.toolId = 'my-files'
    expect(draft.canSave.value).toBe(false)
    draft.state.toolId = 'files'
    expect(await draft.save()).toMatchObject({ toolId: 'files', name: 'My files!' })
    expect(draft.isDirty.value).toBe(false)
    // The first tool was stored directly and got no toolset, so the only one comes from `save`.
    expect(store.toolsets.map(({ name }) => name)).toEqual(['My files!'])
  })
})

it('stores a placeholder together with its value where an older import has another editor\'s', async () => {
  const store = useToolsStore()
  // The backslash keeps `${input:key}` as literal text in the stored argument.
  const [tool] = (await store.saveCustomTool([{ toolId: 'a', name: 'a', config: { command: 'node', args: [`\${input:key}`] } }])).unwrap()
  const editor = scope.run(() => useToolEditor({ tool, folderId: DEFAULT_TOOL_ORPHANAGE_FOLDER_ID }))!
  // Opening the editor alone must not count as a change, even though the placeholder is in the
  // foreign form.
  expect(editor.isDirty.value).toBe(false)
  editor.setParameters({ args: { key: 'k-1' } })
  // Saving rewrites `${input:key}` to `{key}`, the form that the value just set belongs to.
  expect((await editor.save())?.config.args).toEqual(['{key}'])
})

it('offers to log out of a server that asked for a login by itself, and then to log in again', async () => {
  const config = { transport: 'http', url: 'https://tools.example/mcp' }
  const [tool] = (await useToolsStore().saveCustomTool([{ toolId: 'notes', name: 'Notes', config }])).unwrap()
  const { hasLogin, http } = scope.run(() => useToolDraft({ tool, folderId: DEFAULT_TOOL_ORPHANAGE_FOLDER_ID }))!
  // A login belongs to the address, which the tool may have had before.
  for (const [state, url, isOffered] of [['authorized', 'https://before.example/mcp', false], ['authorized', config.url, true], ['unauthorized', config.url, true]] as const) {
    oauthStates.notes = { state, url, lastChecked: Date.now() }
    await nextTick()
    expect(hasLogin.value).toBe(isOffered)
  }
  // Changing the address in the form is enough to withdraw the offer, without saving.
  http.state.url = 'https://open.example/mcp'
  expect(hasLogin.value).toBe(false)
})

it('keeps parameters and features of a toolset\'s tools that nobody touched, also of one taken out and back in', async () => {
  const store = useToolsStore()
  const [a, b] = (await store.saveCustomTool([{ toolId: 'a', name: 'a', config: program }, { toolId: 'b', name: 'b', config: program }])).unwrap()
  // Tool `a` gets parameters of its own and `b` a restriction to `echo`, so both kinds of settings
  // can be followed through the save.
  const { id } = (await store.saveToolsetWithShebang({ toolset: { name: 'Set', folderId: DEFAULT_TOOLSET_ORPHANAGE_FOLDER_ID }, selectedToolIds: [a!.id, b!.id], toolConfigsByToolId: { [a!.id]: { env: { KEY: '1' } } }, toolsToToolsetsExtrasByToolId: { [b!.id]: { featuresAllowed: ['echo'] } } })).unwrap()
  const read = async () => (await store.fetchToolsetByIdWithShebang(id)).unwrap()!
  const toolset = await read()
  const draft = scope.run(() => useToolsetDraft({ toolset, folderId: DEFAULT_TOOLSET_ORPHANAGE_FOLDER_ID }))!
  // Taking `b` out and back in must bring its `echo` restriction back with it.
  draft.select(b!.id, false)
  draft.select(b!.id, true)
  draft.state.name = 'Renamed'
  await draft.save()
  // Read from the store again, so this checks what was saved and not the draft's state.
  expect(await read()).toMatchObject({ name: 'Renamed', folderId: DEFAULT_TOOLSET_ORPHANAGE_FOLDER_ID, toolsToToolsets: [{ toolId: a!.id, config: { env: { KEY: '1' } } }, { toolId: b!.id, extras: { featuresAllowed: ['echo'] } }] })
})
