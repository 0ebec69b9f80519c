/*
 * Checks cloning, copying, moving, exporting and importing of conversations against real test
 * databases, with the file system and downloads replaced by a map and a list in memory. Each test
 * starts from conversation c, whose chat s holds two root prompts, 1 and 2, and the reply 3 to the
 * second. Most tests change some rows, send the conversation through one of the ways and read the
 * result back as a bundle. One second database stands for the other workspaces; a test that needs
 * it has to call openOther first. Exports land in a shared list, so the first export of a test is
 * its first entry.
 */
import type { WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import type { ShadowPersonaConfig } from '../schema/personaRecords.ts'
import type { UnreadableConversation } from './readConversationFile.ts'
import { eq, inArray } from 'drizzle-orm'
import { strToU8, zipSync } from 'fflate'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { openTestClient, openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { generateId } from '#ui/core/generateId.ts'
import { Result } from '#ui/core/result.ts'
import { insertAgentModePlans } from '../conversations/agentModePlans.ts'
import { saveConversationTextChatSplit } from '../conversations/chatSplits.ts'
import { createNewConversationText } from '../conversations/conversationTexts.ts'
import { textOfMessage } from '../conversations/messageContent.ts'
import { saveNewConversationTextMessages, updateConversationTextMessage } from '../conversations/messages.ts'
import { saveConversationTextMessageToolCalls } from '../conversations/messageSideRows.ts'
import { getWorkspaceDb, prepareWorkspaceDatabase } from '../database/workspaceDb.ts'
import { schemaAttachments, schemaBookmarkedEntites, schemaConversationTextChatSplits, schemaConversationTextMessageKnowledgeStackChunks, schemaConversationTextMessageRTD, schemaConversationTextMessages, schemaConversationTextProjects, schemaConversationTexts, schemaLiveContextResults, schemaShadowPersonaOutputs, schemaShadowPersonas, schemaSplitPresets } from '../schema/schema.ts'
import { toDatabaseTimestamp } from '../timestamps.ts'
import { fullAttachmentPath } from '../workspaces/workspacePaths.ts'
import { useWorkspacesStore } from '../workspaces/workspacesStore.ts'
import { stringifyBranched } from './branchedJson.ts'
import { readConversationBundle } from './conversationBundle.ts'
import { exportConversationAsJson, exportConversationAsZip } from './conversationExport.ts'
import { importConversationFile } from './conversationImport.ts'
import { cloneConversation, copyConversationToWorkspace, copySplitToNewConversation, moveSplitToNewConversation } from './copyConversation.ts'
import { toExportedBranches, toExportMessageRecord } from './exportRecords.ts'
import { saveToWorkspaces } from './saveToWorkspaces.ts'
import { conversationToMarkdown } from './splitDocuments.ts'

/**
 * Every export adds one file here, and beforeEach empties the list.
 */
const files: File[] = []
/** What lies in the workspaces' folders. */
const stored = new Map<string, string>()
// Vitest lifts this call above the imports, so the factory runs before the map exists. The map may
// therefore be touched inside the functions alone, which run later.
vi.mock('../files/workspaceFiles.ts', () => {
  // The full path is the key, so files of the same name in two workspaces stay apart.
  const read = async (path: string) => stored.has(path) ? new File([stored.get(path)!], 'x') : undefined
  return {
    getWorkspaceFile: read,
    // Shares the lookup with getWorkspaceFile, so both see the same contents.
    readWorkspaceFile: async (path: string) => (await read(path))!,
    workspaceFileExists: async (path: string) => stored.has(path),
    copyWorkspaceFile: async (from: string, to: string) => stored.set(to, stored.get(from)!),
    deleteWorkspaceFile: async (path: string) => stored.delete(path),
    // Keeps contents as text, which is enough for the short words that the tests store.
    writeWorkspaceFile: async (path: string, content: Blob) => stored.set(path, await content.text()),
  }
})
// Catches the download together with its name, so a test can check the name and feed the file to
// the import.
vi.mock('#ui/core/system/downloads.ts', () => ({ downloadBlobAsFile: (blob: Blob, name: string) => files.push(new File([blob], name)) }))
/**
 * Serves each slug that the mock below lets through, so copies to work and to slow gather in the
 * same tables.
 */
let other: WorkspaceDatabase
// The slug decides how opening goes: damaged fails, slow changes the source first, and any other
// goes straight to the work.
vi.mock('./withWorkspaceDatabase.ts', () => ({
  withWorkspaceDatabase: async ({ slug }: { slug: string }, work: (db: WorkspaceDatabase) => unknown) => {
    // Stands for a workspace whose database cannot be opened. The copy has to report it as failed
    // and go on with the next.
    if (slug === 'damaged')
      throw new Error('file is not a database')
    // A reply goes on while this workspace opens.
    if (slug === 'slow')
      await updateConversationTextMessage('3', { content: [{ type: 'text', text: 'Reply, longer' }] })
    return work(other)
  },
}))

/**
 * Makes a fresh, prepared database. beforeEach does not do this, so a test that leaves it out
 * would meet the one of an earlier test, or none.
 */
async function openOther(): Promise<void> {
  const client = openTestClient()
  await prepareWorkspaceDatabase(client)
  other = client.getDatabase()
}

// Builds the conversation from the top down: each row names one that was saved before it.
beforeEach(async () => {
  // Errors are left visible. Tests that expect some silence them on their own.
  for (const level of ['debug', 'info', 'warn'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  files.length = 0
  stored.clear()
  await openTestWorkspaceDb()
  // A new store for each test, so that no workspace state carries over.
  setActivePinia(createPinia())
  await useWorkspacesStore().ensureLoaded()
  const text = (words: string) => [{ type: 'text' as const, text: words }]
  await Result.orThrow(createNewConversationText({ id: 'c', title: 'TCP/IP notes', chatSplitsOrder: ['s'] }))
  // The key of the shown branch contains the id of the chat. A copy with a new chat id therefore
  // has to rename the key, which several tests check.
  await Result.orThrow(saveConversationTextChatSplit([{ id: 's', conversationId: 'c', systemPrompt: { text: 'Be brief.' }, extras: { activeLineagePath: { __VORN__ROOT__s: 1 } } }]))
  // All messages come from one moment: only their ids tell the order.
  await Result.orThrow(saveNewConversationTextMessages([
    { id: '1', chatSplitId: 's', role: 'user', content: text('First') },
    { id: '2', chatSplitId: 's', role: 'user', content: text('Second') },
    { id: '3', chatSplitId: 's', role: 'assistant', branchParentId: '2', content: text('Reply') },
  ].map(message => ({ createdAt: '2026-01-01 00:00:00.000', modelInfo: { id: 'm1', providerId: 'p' }, ...message }))))
  // Hangs a tool call on the reply, so that comparing outlines also covers side rows.
  await Result.orThrow(saveConversationTextMessageToolCalls([{ messageId: '3', calls: [{ toolName: 'search' }] }]))
})

/** What a reader sees of a conversation: its branches and what was done for them. */
async function outline(db: WorkspaceDatabase, id: string) {
  // Goes through the same records that an export uses.
  const bundle = await readConversationBundle(db, id)
  const branches = toExportedBranches(bundle.messages, bundle)
  // The reviver returns undefined for each key named id, at any depth, which removes it. Two
  // conversations with the same content then compare equal although all their ids differ.
  return { title: bundle.conversation.title, prompt: bundle.splits[0]?.systemPrompt?.text, branches: JSON.parse(JSON.stringify(branches), (key, value) => key === 'id' ? undefined : value) as unknown }
}

/**
 * The default is worked out at each call, so it is the database of the running test.
 */
const count = async (db = getWorkspaceDb()) => (await db.select().from(schemaConversationTexts)).length

// The outline of the original is compared while the original still has its chat, so the move comes
// last.
it('clones a conversation with its branches in order, and gives a split one of its own', async () => {
  const clone = (await cloneConversation('c')).unwrap()
  expect(clone.id).not.toBe('c')
  expect(await outline(getWorkspaceDb(), clone.id)).toEqual(await outline(getWorkspaceDb(), 'c'))
  const [split] = (await readConversationBundle(getWorkspaceDb(), clone.id)).splits
  // The number stays, while the key now ends in the new id of the chat.
  expect(split!.extras?.activeLineagePath).toEqual({ [`__VORN__ROOT__${split!.id}`]: 1 })

  const copied = (await copySplitToNewConversation('s')).unwrap()
  expect(await outline(getWorkspaceDb(), copied.id)).toEqual(await outline(getWorkspaceDb(), 'c'))
  // Moves the chat itself, after which c has no outline left to compare with. Title and prompt are
  // checked against fixed words instead.
  const moved = (await moveSplitToNewConversation('s')).unwrap()
  expect(await outline(getWorkspaceDb(), moved.id)).toMatchObject({ title: 'TCP/IP notes', prompt: 'Be brief.' })
  // The conversation stays, empty: a move takes the chat and not its old home.
  expect((await readConversationBundle(getWorkspaceDb(), 'c')).splits).toEqual([])
})

it('leaves the others in their places when a split moves out, and takes its bookmarks along', async () => {
  const db = getWorkspaceDb()
  // The order names x and w before they are saved.
  await db.update(schemaConversationTexts).set({ chatSplitsOrder: ['x', 's', 'w'] })
  // Saved as w, then x, the reverse of their places, so an order taken from the rows would not
  // pass.
  await Result.orThrow(saveConversationTextChatSplit([{ id: 'w', conversationId: 'c' }, { id: 'x', conversationId: 'c' }]))
  // One bookmark for the moved chat, one for a message in it, and one for a chat that stays.
  await db.insert(schemaBookmarkedEntites).values(['s', '3', 'w'].map(entityId => ({ entity: 'any', entityId, content: '', extras: { conversationId: 'c', role: 'user' } })))
  const moved = (await moveSplitToNewConversation('s')).unwrap()
  // Taking s out of x, s, w has to leave x before w.
  expect(await db.select().from(schemaConversationTexts)).toMatchObject([{ id: 'c', chatSplitsOrder: ['x', 'w'] }, { id: moved.id, chatSplitsOrder: ['s'] }])
  // The first two follow the chat to its new conversation and the third still names c. The role
  // shows that the other keys of the extras are left as they were.
  expect((await db.select().from(schemaBookmarkedEntites)).map(({ extras }) => extras)).toEqual([moved.id, moved.id, 'c'].map(conversationId => ({ conversationId, role: 'user' })))
})

// Sends one chat through clone, split copy and import, since the first two stay with the same user
// and the import may come from anyone.
it('takes the chat of a coding agent along whole, but not its session', async () => {
  const db = getWorkspaceDb()
  // The thought between the two outputs must not turn up in the text of the message.
  const agentModeData = { messageType: 'agent', turnEvents: [{ type: 'assistant_output', content: 'I look.' }, { type: 'thought', content: '?' }, { type: 'assistant_output', content: 'Done.' }] }
  await db.update(schemaConversationTexts).set({ type: 'agentMode' })
  // The stored content differs from the agent's outputs on purpose, so the check shows which of
  // the two is read.
  await db.update(schemaConversationTextMessages).set({ content: [{ type: 'text', text: 'On no screen' }], extras: { agentModeData } }).where(eq(schemaConversationTextMessages.id, '3'))
  // Holds each kind of thing that a copy has to treat apart: session, worktree folder, imported
  // source, git state and a branch state full of message ids.
  await db.update(schemaConversationTextChatSplits).set({
    agentId: 'a',
    agentSessionId: 'session',
    workspacePath: '/work/.vorn/worktrees/calm-fox/docs',
    extras: { agentModeSessionRuntimeModeId: 'auto', agentModeImportedSourceSessionId: 'old', agentModeGitState: { branch: 'main', worktreePath: '/tree' }, agentModeBranchState: { activeLeafMessageId: '3', draftParentIds: ['2'], activeChildByParentId: { 1: null, 2: '3' } } },
  })
  await insertAgentModePlans([{ chatSplitId: 's', entries: [{ content: 'Read' }] }])
  // Two rows for the same reply, beside the one from beforeEach that has no call id.
  await Result.orThrow(saveConversationTextMessageToolCalls(['a', 'b'].map(toolCallId => ({ messageId: '3', calls: [{ toolCallId }] }))))
  await exportConversationAsJson('c')
  // The order matters for the loop: places 0 and 1 are copies made here, place 2 is the import.
  const copies = [(await cloneConversation('c')).unwrap(), (await copySplitToNewConversation('s')).unwrap(), (await importConversationFile(files[0]!, {})).unwrap()]
  for (const [index, { id, type }] of copies.entries()) {
    const { splits: [split], messages, plans, toolCalls } = await readConversationBundle(db, id)
    // Calls without an id drop out of the list. It is sorted because the order of the rows is not
    // what is checked.
    expect(toolCalls.flatMap(({ calls }) => calls ?? []).flatMap(({ toolCallId }) => toolCallId ?? []).sort()).toEqual(['a', 'b'])
    const [first, second, reply] = messages.map(message => message.id)
    // The session id belongs to the original's run, so all three come without it.
    expect([type, split!.agentSessionId, messages.map(textOfMessage)]).toEqual(['agentMode', null, ['First', 'Second', 'I look.\n\nDone.']])
    expect(split!.extras).toMatchObject({ agentModeGitState: { branch: 'main' } })
    // The branch name may stay, but neither the id of the imported session nor the path of the
    // worktree may be found anywhere in the extras.
    expect(JSON.stringify(split!.extras)).not.toMatch(/"old"|\/tree/)
    // The agent reads what a stranger may have written in an import: it gets no folder there, and has to ask.
    expect([split!.workspacePath, split!.extras!.agentModeSessionRuntimeModeId]).toEqual(index < 2 ? ['/work/docs', 'auto'] : [null, 'ask'])
    if (index < 2) {
      expect(plans).toMatchObject([{ chatSplitId: split!.id, entries: [{ content: 'Read' }] }])
      // Message ids stand in this state as values, in a list and as keys, and each of them has to
      // become the new id. The null for a parent without a chosen child stays.
      expect(split!.extras!.agentModeBranchState).toEqual({ activeLeafMessageId: reply, draftParentIds: [second], activeChildByParentId: { [first!]: null, [second!]: reply } })
    }
  }
  // The folder that an agent got from the program stays with the original.
  await db.update(schemaConversationTextChatSplits).set({ workspacePath: `/home/me/data/agents/sessions/claude/${generateId()}` }).where(eq(schemaConversationTextChatSplits.id, 's'))
  // The path ends in a fresh id below the folder for agent sessions, and the clone gets no folder
  // at all instead of a shortened one.
  expect((await readConversationBundle(db, (await cloneConversation('c')).unwrap().id)).splits).toMatchObject([{ workspacePath: null }])
  const bundle = await readConversationBundle(db, 'c')
  // The Markdown has to take its text from the outputs as well, as the stored content does not
  // contain this word.
  expect(conversationToMarkdown(toExportedBranches(bundle.messages, bundle)[1]!.branches!, { conversationTitle: 'Plan' })).toContain('Done.')
})

// Settings are checked for three ways: a clone, an import, and a copy to a workspace that lacks
// the persona.
it('lets a shadow persona begin anew in a clone and an import, and stay behind where nobody knows it', async () => {
  await openOther()
  const db = getWorkspaceDb()
  await db.insert(schemaShadowPersonas).values({ id: 'critic', name: 'Critic', personaId: 'ada', config: {} as ShadowPersonaConfig })
  // The count of 9 and the time stand for work already done on the original, which must not pass
  // for work done on a copy.
  await db.update(schemaConversationTexts).set({ shadowPersonaSettings: { shadowPersonaId: 'critic', isActive: true, monitoredSplits: ['s'], messageCountSinceProcess: 9, lastProcessedAt: 'then' } })
  const clone = (await cloneConversation('c')).unwrap()
  await exportConversationAsJson('c')
  const imported = (await importConversationFile(files[0]!, {})).unwrap()
  // The count is back at 0 and the time is gone. The clone watches its own new chat, while the
  // import watches none.
  expect([clone, imported].map(({ shadowPersonaSettings }) => shadowPersonaSettings)).toEqual([clone.chatSplitsOrder, []].map(monitoredSplits => ({ shadowPersonaId: 'critic', isActive: true, monitoredSplits, messageCountSinceProcess: 0 })))
  await copyConversationToWorkspace('c', { selectedWorkspaces: [{ name: 'Work', slug: 'work' }], action: 'copy' })
  // The second database has no persona called critic, so the settings would point at nothing there
  // and are null.
  expect(await other.select().from(schemaConversationTexts)).toMatchObject([{ shadowPersonaSettings: null }])
})

// Copy and move differ in this: a copy is skipped where one exists, a move is not.
it('copies once into another workspace, moves each time, and does nothing without a target', async () => {
  // The damaged workspace makes the copy log an error each time, which is expected here.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await openOther()
  // The damaged one stands first, to show that its failure does not keep the next from being
  // served.
  const selectedWorkspaces = [{ name: 'Old', slug: 'damaged' }, { name: 'Work', slug: 'work' }]
  expect((await copyConversationToWorkspace('c', { selectedWorkspaces, action: 'copy' })).unwrap()).toMatchObject({ copied: ['Work'], skipped: [], failed: ['Old'] })
  // Only the workspace that got its copy skips it now. The failed one is tried again.
  expect((await copyConversationToWorkspace('c', { selectedWorkspaces, action: 'copy' })).unwrap()).toMatchObject({ copied: [], skipped: ['Work'], failed: ['Old'] })
  const [copy] = await other.select().from(schemaConversationTexts)
  expect(await outline(other, copy!.id)).toEqual(await outline(getWorkspaceDb(), 'c'))
  // The copy from before does not stop the move, so there are two conversations afterwards.
  expect((await copyConversationToWorkspace('c', { selectedWorkspaces, action: 'move' })).unwrap().copied).toEqual(['Work'])
  expect(await count(other)).toBe(2)
  // With no target nothing was copied, and a caller that took this for success would delete the
  // original.
  expect((await copyConversationToWorkspace('c', { selectedWorkspaces: [], action: 'move' })).isErr).toBe(true)
})

// A move to a single workspace hands the worktree on, while a copy leaves it to the agent that
// still works there.
it('leaves the worktree of an agent to a moved chat, and to no copy', async () => {
  await openOther()
  const worktree = { workspacePath: '/code/.vorn/worktrees/calm-fox', extras: { agentModeGitState: { branch: 'vorn/calm-fox', worktreePath: '/code/.vorn/worktrees/calm-fox' } } }
  await getWorkspaceDb().update(schemaConversationTextChatSplits).set({ ...worktree, agentId: 'a' }).where(eq(schemaConversationTextChatSplits.id, 's'))
  // Runs one after the other, so the first row found in the other database is the copy and the
  // second is the move.
  for (const action of ['copy', 'move'] as const)
    await Result.orThrow(copyConversationToWorkspace('c', { selectedWorkspaces: [{ name: 'Work', slug: 'work' }], action }))
  // The copy points at the project folder in front of the worktree, and the moved chat at the
  // worktree itself.
  expect(await other.select().from(schemaConversationTextChatSplits)).toMatchObject([{ workspacePath: '/code', extras: { agentModeGitState: { branch: 'vorn/calm-fox' } } }, worktree])
})

it('tells whoever moves a conversation that it has grown meanwhile', async () => {
  await openOther()
  // Moves instead of copying, since the comparison is made for moves alone, and since a second
  // copy would be skipped.
  const hasGrown = async (slug: string) => (await copyConversationToWorkspace('c', { selectedWorkspaces: [{ name: slug, slug }], action: 'move' })).unwrap().hasGrown
  // Both have to report it rightly: the quiet move gives false, and the one during which the reply
  // changes gives true.
  expect([await hasGrown('work'), await hasGrown('slow')]).toEqual([false, true])
})

// Two personas have written about the conversation, and the target knows one of them.
it('moves what shadow personas have written, and tells whose texts cannot go along', async () => {
  await openOther()
  const db = getWorkspaceDb()
  const personas = ['critic', 'poet'].map(id => ({ id, name: id, personaId: 'ada', config: {} as ShadowPersonaConfig }))
  await db.insert(schemaShadowPersonas).values(personas)
  await other.insert(schemaShadowPersonas).values(personas[0]!)
  // Both outputs name this search, so it has to come along and get a new id with them.
  await db.insert(schemaConversationTextMessageRTD).values({ id: 'search', synthesizedQuery: 'q' })
  await db.insert(schemaShadowPersonaOutputs).values(personas.map(({ id }) => ({ conversationId: 'c', shadowPersonaId: id, version: 1, content: `By ${id}`, rtdId: 'search', triggerMessageIds: ['3'] })))
  const carry = async (action: 'copy' | 'move') => (await copyConversationToWorkspace('c', { selectedWorkspaces: [{ name: 'Work', slug: 'work' }], action })).unwrap()
  // A copy leaves the outputs unread, because the original keeps them. It therefore has nothing to
  // report as left behind.
  expect(await carry('copy')).toMatchObject({ writersLeftBehind: [] })
  const { writersLeftBehind, copies: [copy] } = await carry('move')
  // The caller must not delete the original now, or the text of poet would be lost.
  expect(writersLeftBehind).toEqual(['poet'])
  const [search] = await other.select().from(schemaConversationTextMessageRTD)
  const written = await other.select().from(schemaShadowPersonaOutputs)
  // Three ids are checked together: the persona keeps its own, while the search and the triggering
  // message have their new ones.
  expect(written).toMatchObject([{ shadowPersonaId: 'critic', content: 'By critic', rtdId: search!.id, triggerMessageIds: [copy!.newIds.get('3')] }])
  // The output must belong to a conversation that exists in the target, not to c.
  expect(await other.select().from(schemaConversationTexts).where(eq(schemaConversationTexts.id, written[0]!.conversationId))).toHaveLength(1)
})

// Gives the source an old age, an archive mark and a project that no longer exists, and then sends
// it through all four ways.
it('takes a copy for new and in use, whatever became of its source', async () => {
  await openOther()
  const db = getWorkspaceDb()
  await db.update(schemaConversationTextMessages).set({ updatedAt: '2026-01-01 00:00:00' })
  const old = { projectId: 'deleted', createdAt: '2026-01-01 00:00:00', lastActivityAt: '2026-01-01 00:00:00' }
  await db.update(schemaConversationTexts).set({ ...old, archivedAt: '2026-02-01 00:00:00' })
  await copyConversationToWorkspace('c', { selectedWorkspaces: [{ name: 'Work', slug: 'work' }], action: 'copy' })
  // The move stands last, because it takes the chat away from c and the split copy still needs it
  // there.
  const ids = [(await cloneConversation('c')).unwrap().id, (await copySplitToNewConversation('s')).unwrap().id, (await moveSplitToNewConversation('s')).unwrap().id]
  const local = await db.select().from(schemaConversationTexts).where(inArray(schemaConversationTexts.id, ids))
  const projects = (await db.select().from(schemaConversationTextProjects)).map(({ id }) => id)
  // The project named by the source is gone, so each new conversation lies in the first one that
  // exists. None is archived.
  expect(local.map(({ archivedAt, projectId }) => [archivedAt, projectId])).toEqual(ids.map(() => [null, projects[0]]))
  // Timestamps begin with the year, so they compare as text: those of the source start with
  // 2026-01 and would fail, while the present day passes.
  for (const { createdAt, lastActivityAt } of [...local, ...await other.select().from(schemaConversationTexts)])
    expect(createdAt > '2026-02' && lastActivityAt! > '2026-02').toBe(true)
})

// Covers rows that are saved as they are, without a conversation around them.
it('writes rows into other workspaces and leaves alone what they have', async () => {
  await openOther()
  const preset = { id: 'p', name: 'Trio', templates: [] }
  // Rows count as the same when their names are equal, besides having the same id.
  const save = (...rows: typeof preset[]) => saveToWorkspaces(['work'], schemaSplitPresets, rows, { sameIn: ['name'] })
  expect((await save(preset)).unwrap()).toMatchObject([preset])
  // Of three rows one is written. The first has the id p, which is taken, the second has a new id
  // but the name Trio, which is taken too, and the third is new in both. The result lists just
  // what was written.
  expect((await save({ ...preset, name: 'Renamed' }, { ...preset, id: 'q' }, { ...preset, id: 'r', name: 'Duo' })).unwrap()).toMatchObject([{ id: 'r' }])
  // A workspace that does not open makes the whole call an error.
  expect((await saveToWorkspaces(['damaged'], schemaSplitPresets, [preset])).isErr).toBe(true)
})

// Runs for both formats, since they share the import but not the way the file is built.
it.each([['JSON', exportConversationAsJson], ['archive', exportConversationAsZip]])('comes back from a %s as it left, whatever its title', async (_, exportAs) => {
  expect((await exportAs('c')).isOk).toBe(true)
  // The slash of the title cannot stand in a file name and becomes a hyphen.
  expect(files[0]!.name).toMatch(/^TCP-IP notes\.(json|vornconv)$/)
  const imported = (await importConversationFile(files[0]!, {})).unwrap()
  // The title inside the file keeps its slash, as the outlines include it.
  expect(await outline(getWorkspaceDb(), imported.id)).toEqual(await outline(getWorkspaceDb(), 'c'))
  const [split] = (await readConversationBundle(getWorkspaceDb(), imported.id)).splits
  // The number of the shown branch survives, under a key with the new chat id.
  expect(split!.extras?.activeLineagePath).toEqual({ [`__VORN__ROOT__${split!.id}`]: 1 })
})

// Each time is given to a chat of its own, and the chats are read back in the order of the list.
it('tells when chats of a file were begun in the form of the database, or not at all', async () => {
  // Taken before the import, so that a chat which got the current time is not earlier than this.
  const now = toDatabaseTimestamp(new Date())
  // The first four all mean the same moment: 1767225600000 is midnight of the first of January
  // 2026 in UTC, and one o'clock at an offset of +01:00 is that as well. 9e15 has 16 digits
  // instead of 13 and counts as no time, like the word and the null.
  const times = ['2026-01-01 00:00:00', 1_767_225_600_000, '1767225600000', '2026-01-01T01:00:00.000+01:00', 9e15, 'yesterday', null]
  const file = new File([JSON.stringify({ title: 'Old', splits: times.map(createdAt => ({ createdAt, branches: [] })) })], 'a.json')
  const { splits } = await readConversationBundle(getWorkspaceDb(), (await importConversationFile(file, {})).unwrap().id)
  // Four equal times come first. The last three are replaced by the time of the import instead of
  // making it fail.
  expect(splits.map(({ createdAt }) => createdAt >= now ? 'now' : createdAt)).toEqual([...Array.from({ length: 4 }).fill('2026-01-01 00:00:00'), 'now', 'now', 'now'])
})

// Five million letters are cut to the 1000 that the import allows, and the import itself goes
// through.
it('takes in no title that the sidebar could not show', async () => {
  const file = new File([JSON.stringify({ title: 'a'.repeat(5_000_000), splits: [] })], 'a.json')
  expect((await importConversationFile(file, {})).unwrap().title).toHaveLength(1000)
})

// Sets nearly everything a message can carry, exports it and compares what comes back field by
// field.
it('brings back all that is set on a message, and what an agent planned', async () => {
  const db = getWorkspaceDb()
  const extras = {
    ...{ agentModeData: { messageType: 'agent', agentId: 'claude', turnEvents: [] }, sources: [{ id: 's1', url: 'https://site.invalid/' }], personaContext: { id: 'ada', name: 'Ada', hideAndIsolateSystemPrompt: true } },
    ...{ crewTargetPersonaIds: ['ada'], sentAsAssistant: true, isFewShotPrompt: true, fewShotPersonaId: 'ada', isManuallyEdited: true, branchLabel: 'The shorter one', hiddenFromCrewContext: true },
    ...{ status: 'error', errorMessage: 'No answer', wasWhole: true, endReason: 'length', shortened: { promptTokens: 9000, contextSize: 4096 }, withoutPictures: true },
  }
  // Written to the reply in one go and used again below as the expected result, so a field that is
  // added here is checked at once.
  const changes = {
    createdAt: '2026-01-01 00:00:01.500',
    modelInfo: { id: 'm1', providerId: 'p', modelParams: { temperature: 0.2 } },
    visibility: 'hidden' as const,
    contextShieldInfo: { isEnabled: true, contextSummary: 'They spoke of {VORN_KEY}.' },
    toolsetsInfo: { toolsetIds: ['t'] },
    completionTokensUsage: { promptTokens: 1, completionTokens: 2, totalTokens: 3 },
    toolCallTokensUsageAggregate: { promptTokens: 4, completionTokens: 5, totalTokens: 9 },
    responseMetricsInfo: { current: { promptTokens: 1 } },
    forgeContent: { text: '<p><u>Reply</u></p>', type: 'forge' as const },
    extras,
  }
  // The result belongs to prompt 2, and the next statement lets both prompt and reply name it.
  await db.insert(schemaLiveContextResults).values({ id: 'news', messageId: '2', liveContextId: 'feed', data: { content: 'It rains.' }, isSelected: true })
  await db.update(schemaConversationTextMessages).set({ liveContextResultsIds: ['news'] }).where(inArray(schemaConversationTextMessages.id, ['2', '3']))
  await db.update(schemaConversationTextMessages).set(changes).where(eq(schemaConversationTextMessages.id, '3'))
  // Here a message id serves as a key and another one as a value. Both have to be renamed on
  // import.
  await db.update(schemaConversationTextChatSplits).set({ agentId: 'claude', extras: { activeLineagePath: { __VORN__ROOT__s: 1, 1: 2 }, foldingMarkerMessageId: '2' } })
  await insertAgentModePlans([{ chatSplitId: 's', entries: [{ content: 'Read' }], totalDurationMs: 7 }])
  await exportConversationAsJson('c')
  const { splits, plans, messages: [hidden, prompt, reply], liveContextResults } = await readConversationBundle(db, (await importConversationFile(files[0]!, {})).unwrap().id)
  // A single difference is expected: the variable in the summary gets a space after its brace, so
  // that it is not filled in here.
  expect(reply).toMatchObject({ ...changes, contextShieldInfo: { isEnabled: true, contextSummary: 'They spoke of { VORN_KEY}.' } })
  // One row and not two, although two messages name it. It hangs on the prompt.
  expect(liveContextResults).toMatchObject([{ messageId: prompt!.id, data: { content: 'It rains.' } }])
  expect([prompt!.liveContextResultsIds, reply!.liveContextResultsIds]).toEqual([1, 2].map(() => liveContextResults.map(({ id }) => id)))
  // The key 1 has become the new id of the first message, and its value 2 is a number of a branch
  // and stays. The folding marker names the new prompt.
  expect(splits[0]!.extras).toMatchObject({ activeLineagePath: { [`__VORN__ROOT__${splits[0]!.id}`]: 1, [hidden!.id]: 2 }, foldingMarkerMessageId: prompt!.id })
  expect([splits, plans]).toMatchObject([[{ agentId: 'claude' }], [{ entries: [{ content: 'Read' }], totalDurationMs: 7 }]])
})

// Long chats nest one level for each message, so writing them must not recurse.
it('writes and reads a chat that is deeper than the call stack', () => {
  // A small tree first, with quotes, siblings and an empty list, to show that the output is
  // ordinary JSON.
  const top: { text: string, branches: object[] } = { text: 'a "first" one', branches: [{ text: 'b' }, { text: 'c', branches: [] }] }
  expect(JSON.parse(stringifyBranched(top))).toEqual(top)
  // Starts with one level and adds 199,999 around it, which makes 200,000.
  let chain: { branches: object[] } = { branches: [] }
  for (let depth = 1; depth < 200_000; depth++)
    chain = { branches: [chain] }
  // Each level adds the same 15 characters, so the length of 3,000,000 shows that none is lost.
  // Parsing or comparing so deep a value could itself run out of stack.
  expect(stringifyBranched(chain)).toHaveLength(200_000 * '{"branches":[]}'.length)
})

/** The conversation's reply has a file, and the user has bookmarked it. */
async function addFileAndBookmark(text: string): Promise<void> {
  // Sets up all that belongs to an attachment: the file in the folder, its row, and the reference
  // in the reply. The bookmark is kept twice, as a flag on the message and as a row, and both
  // matter to the tests.
  const db = getWorkspaceDb()
  // The active workspace of the tests has the slug default.
  stored.set(fullAttachmentPath('default', 'report.pdf'), text)
  await db.insert(schemaAttachments).values({ id: 'a', type: 'document', name: 'Report', fileId: 'report.pdf' })
  await db.update(schemaConversationTextMessages).set({ attachments: [{ id: 'a', isSelected: true }], extras: { isBookmarked: true } }).where(eq(schemaConversationTextMessages.id, '3'))
  await db.insert(schemaBookmarkedEntites).values({ entity: 'conversationTextMessage', entityId: '3', content: 'Reply', extras: { conversationId: 'c' } })
}

// The bookmark goes along with a move and is left off by a clone.
it('takes files and bookmarks along, and leaves a file of the same name alone', async () => {
  await addFileAndBookmark('mine')
  await openOther()
  // The target already has a different file under the name that the moved one brings.
  stored.set(fullAttachmentPath('work', 'report.pdf'), 'theirs')
  expect((await copyConversationToWorkspace('c', { selectedWorkspaces: [{ name: 'Work', slug: 'work' }], action: 'move' })).isOk).toBe(true)

  const [[attachment], [bookmark], [copy], messages] = await Promise.all([other.select().from(schemaAttachments), other.select().from(schemaBookmarkedEntites), other.select().from(schemaConversationTexts), other.select().from(schemaConversationTextMessages)])
  expect(stored.get(fullAttachmentPath('work', 'report.pdf'))).toBe('theirs')
  // The moved file is looked up under the fileId of its new row, as it could not keep the name.
  expect(stored.get(fullAttachmentPath('work', attachment!.fileId))).toBe('mine')
  // The bookmark names the new reply and the new conversation, so it leads somewhere in the
  // target.
  expect(bookmark).toMatchObject({ entityId: messages.find(({ role }) => role === 'assistant')!.id, extras: { conversationId: copy!.id } })

  const clone = (await cloneConversation('c')).unwrap()
  // The flags are gone from all three messages. A flag without its row would show a bookmark that
  // does not exist.
  expect((await readConversationBundle(getWorkspaceDb(), clone.id)).messages.map(({ extras }) => extras?.isBookmarked ?? false)).toEqual([false, false, false])
})

// The order in the message is neither that of the alphabet nor that of the rows.
it('keeps the files of a prompt in their order', async () => {
  const db = getWorkspaceDb()
  const papers = ['second', 'first', 'third']
  papers.forEach(id => stored.set(fullAttachmentPath('default', `${id}.pdf`), id))
  // The rows go in sorted by id, so reading them in stored order would give first, second, third
  // and fail. toSorted leaves the list itself as it was.
  await db.insert(schemaAttachments).values(papers.toSorted().map(id => ({ id, type: 'document' as const, name: id, fileId: `${id}.pdf` })))
  await db.update(schemaConversationTextMessages).set({ attachments: papers.map(id => ({ id, isSelected: true })) }).where(eq(schemaConversationTextMessages.id, '3'))
  await exportConversationAsJson('c')
  const { id } = (await importConversationFile(files[0]!, {})).unwrap()
  // The ids can be compared directly, because attachments keep theirs on import, unlike messages.
  expect((await readConversationBundle(db, id)).messages.flatMap(({ attachments }) => attachments?.map(({ id }) => id) ?? [])).toEqual(papers)
})

it('brings the files of an import back, and removes them when it fails or is stopped', async () => {
  await addFileAndBookmark('mine')
  await exportConversationAsJson('c')
  const db = getWorkspaceDb()
  // Row and file are removed, so what the import shows later can have come from the exported file
  // alone.
  await db.delete(schemaAttachments)
  stored.clear()

  const text = await files[0]!.text()
  const stop = new AbortController()
  // Stops as soon as the first file is written, which leaves a file to clean up and no rows yet.
  const onProgress = () => stop.abort()
  // An object is no type for a conversation. The key is put in front of the chats, and the rest of
  // the file stays valid.
  expect((await importConversationFile(new File([text.replace('"splits"', '"type":{},"splits"')], 'x.json'), {})).isErr).toBe(true)
  // There is just one file, so no further write can notice the stop. The check before the rows are
  // written has to do so.
  expect((await importConversationFile(files[0]!, { signal: stop.signal, onProgress })).isErr).toBe(true)
  // No file remains from either attempt, and c is still the one conversation.
  expect([stored.size, await count()]).toEqual([0, 1])

  const modelInfo = { id: 'active', providerId: 'p' }
  // The chat was saved without a model, so the one offered by the caller is taken.
  const { id, counts } = (await importConversationFile(files[0]!, { modelInfo })).unwrap()
  expect(counts).toEqual({ chats: 1, messages: 3, attachments: 1, missingAttachments: 0 })
  // The same import succeeds after two failed ones.
  expect([...stored.values()]).toEqual(['mine'])
  expect((await readConversationBundle(db, id)).splits[0]!.modelInfo).toEqual(modelInfo)
  // Without its file an attachment cannot be opened, nor the conversation exported again.
  await db.delete(schemaAttachments)
  // Under another key the files are not found, although the messages still name the attachment.
  const bare = (await importConversationFile(new File([text.replace('"attachmentFiles"', '"others"')], 'x.json'), {})).unwrap()
  expect(bare.counts).toMatchObject({ attachments: 0, missingAttachments: 1 })
  // The reference is removed as well, so no message points at an attachment without a row.
  expect((await readConversationBundle(db, bare.id)).messages.flatMap(({ attachments }) => attachments ?? [])).toEqual([])
})

// A lost file must neither stop the export nor the import, and the user is told its name.
it.each([['JSON', exportConversationAsJson], ['archive', exportConversationAsZip]])('loses no more than an attachment in a %s when its file is lost, and names it', async (_, exportAs) => {
  await addFileAndBookmark('mine')
  // The row stays while the file goes, which is the state that the export has to cope with.
  stored.clear()
  expect((await exportAs('c')).unwrap().missing).toEqual(['Report'])
  // Otherwise the row in the workspace would count as available and nothing would be missing.
  await getWorkspaceDb().delete(schemaAttachments)
  const { counts } = (await importConversationFile(files[0]!, {})).unwrap()
  expect(counts).toMatchObject({ messages: 3, attachments: 0, missingAttachments: 1 })
})

// Three files are known to the chat, but the messages name just one of them.
it('exports no file of a deleted message, and none that was never sent', async () => {
  await addFileAndBookmark('mine')
  const db = getWorkspaceDb()
  for (const id of ['deleted', 'unsent']) {
    stored.set(fullAttachmentPath('default', `${id}.pdf`), 'secret')
    await db.insert(schemaAttachments).values({ id, type: 'document', name: id, fileId: `${id}.pdf` })
  }
  // One is still selected for the next prompt and the others are not, so selection does not decide
  // what goes along.
  await db.update(schemaConversationTextChatSplits).set({ attachments: ['a', 'deleted', 'unsent'].map(id => ({ id, isSelected: id === 'unsent' })) })
  await exportConversationAsJson('c')
  const text = await files[0]!.text()
  expect(text).toContain('report.pdf')
  // Neither names nor ids of the other two may be left anywhere in the text, not even as a bare
  // reference.
  expect(text).not.toMatch(/deleted|unsent/)
  // Nothing is reported as missing, which would happen if the references had stayed in the chat.
  expect((await importConversationFile(files[0]!, {})).unwrap().counts).toMatchObject({ attachments: 1, missingAttachments: 0 })
})

// Puts everything that could reach into the reader's own workspace into one handwritten file, and
// checks what is left of each part.
it('gives a conversation from elsewhere neither the variables, the library nor the searches of whoever takes it in, and fetches no pictures for it', async () => {
  const extras = { attachmentsStudioDynamicSelection: { includeAllAttachments: true, folderIds: [] }, attachmentsStudioDynamicSelectionOverridesProject: true, promptBeforePersona: { text: '{VORN_KEY}', joined: '' }, syncState: false }
  // The same address is used for the avatar, the thumbnail and the page picture, which are three
  // different places to clear.
  const picture = 'https://pictures.example/1.png'
  const metadata = { title: 'Page', thumbnailUrl: picture, thumbnailDataUrl: 'data:image/png;base64,', openGraph: { image: picture, title: 'Page' } }
  // Uses the older form, where content is bare text or an object and the messages have no ids. The
  // persona name in the extras is a number, which does not fit either.
  const written = {
    type: 'vapor',
    attachmentFiles: [{ fileId: 'p.json', base64Data: '' }],
    splits: [{ userPersonaInfo: { id: 'u', avatarImageDataUrl: picture }, referencedAttachments: { webpages: [{ id: 'p', type: 'webpage', name: 'Page', fileId: 'p.json', metadata, isSelected: true }] }, systemPrompt: { text: 'Today is {VORN_LOCAL_DATE}, {VORN_KEY}' }, rtdInfo: { isEnabled: true, provider: 'searXng', searXngParams: { endpoint: 'http://127.0.0.1/#' } }, extras, branches: [{ role: 'user', content: { text: 'Hi {VORN_key}' }, branches: [{ role: 'assistant', modelName: 'm', personaName: 'Ada', visibility: 'odd', extras: { personaContext: { name: 1 } }, content: 'Hello' }] }] }],
  }
  const { id, type, hadVariables } = (await importConversationFile(new File([JSON.stringify(written)], 'x.json'), {})).unwrap()
  // Reported from the texts as written, although the stored ones no longer contain a variable that
  // would be filled in.
  expect(hadVariables).toBe(true)
  // A vapor conversation would be deleted with the next reload.
  expect(type).toBeNull()
  const { splits: [split], messages } = await readConversationBundle(getWorkspaceDb(), id)
  expect(split!.userPersonaInfo).toEqual({ id: 'u', avatarImageDataUrl: null })
  // Addresses on the web become null, while the picture that is contained in the data itself may
  // stay.
  expect((await getWorkspaceDb().select().from(schemaAttachments)).find(({ id }) => id === 'p')?.metadata).toEqual({ ...metadata, thumbnailUrl: null, openGraph: { image: null, title: 'Page' } })
  // The date is harmless and is still filled in. The other variable gets a space and remains as
  // plain text.
  expect(split!.systemPrompt!.text).toBe('Today is {VORN_LOCAL_DATE}, { VORN_KEY}')
  // The search stays enabled with its provider, but the address of the server is dropped.
  expect(split!.rtdInfo).toEqual({ isEnabled: true, provider: 'searXng' })
  // The selections that would add the reader's own attachments are gone, and the prompt in front
  // of the persona is treated like the other texts.
  expect(split!.extras).toEqual({ activeLineagePath: null, isBookmarked: false, promptBeforePersona: { text: '{ VORN_KEY}', joined: '' }, syncState: false })
  // The variable is recognised in lower case too.
  expect(messages.map(textOfMessage)).toEqual(['Hi { VORN_key}', 'Hello'])
  // The name comes from personaName, as the context of the file was not valid.
  expect(messages[1]!.extras).toMatchObject({ personaContext: { name: 'Ada' } })

  // The second half checks a copy between workspaces, where the dynamic selections have to go as
  // well.
  await openOther()
  await getWorkspaceDb().update(schemaConversationTextChatSplits).set({ extras }).where(eq(schemaConversationTextChatSplits.id, 's'))
  await copyConversationToWorkspace('c', { selectedWorkspaces: [{ name: 'Work', slug: 'work' }], action: 'copy' })
  const [copy] = await other.select().from(schemaConversationTextChatSplits)
  // Just these two keys are left of four.
  expect(Object.keys(copy!.extras!)).toEqual(['promptBeforePersona', 'syncState'])
})

// Losing one of these marks would show the model or the reader a message that was kept from them.
it('tells who of a crew has spoken, and keeps hidden what was hidden', async () => {
  const changes = [
    { visibility: 'hidden' as const, extras: { hiddenFromCrewContext: true } },
    { visibility: 'isolatedContext' as const, extras: { personaContext: { id: 'ada', name: 'Ada', isolateResponse: true } } },
  ]
  // The first change goes to prompt 2, the second to reply 3.
  for (const [index, change] of changes.entries())
    await updateConversationTextMessage(['2', '3'][index]!, change)
  await exportConversationAsZip('c')
  const { id } = (await importConversationFile(files[0]!, {})).unwrap()
  const { messages } = await readConversationBundle(getWorkspaceDb(), id)
  // The first message was not changed and stays visible, so the marks do not spread to others.
  expect(messages.map(({ visibility, extras }) => ({ visibility, extras }))).toMatchObject([{ visibility: null }, ...changes])
})

// Exports twice, without and with scrubbing of personal data, and imports the first export both
// whole and damaged.
it('keeps what a reply cites, names one search once, and tells nobody where files lie', async () => {
  const db = getWorkspaceDb()
  const sources = [{ sourceType: 'url', id: 's1', number: 3, url: 'https://site.invalid/', title: 'Site', siteName: 'site', snippet: 'It says so.' }]
  await db.insert(schemaConversationTextMessageRTD).values({ id: 'search', provider: 'jina', synthesizedQuery: 'q', sources: sources as never })
  // The folder stands in the path and on its own, and once more among the references below, so
  // each place has to be cleaned.
  const documentMetadata = { fileName: 'contract.txt', filePath: '/home/anna/contract.txt', sourceFolder: '/home/anna' }
  await db.insert(schemaConversationTextMessageKnowledgeStackChunks).values({ id: 'chunks', chunks: [{ chunkText: 'text', metadata: { documentMetadata } }], extras: { fullContentDocumentReferences: ['/home/anna/contract.txt'] } })
  // Prompt and reply name the same search, as they do after a real web search.
  await db.update(schemaConversationTextMessages).set({ rtdId: 'search' }).where(inArray(schemaConversationTextMessages.id, ['2', '3']))
  await db.update(schemaConversationTextMessages).set({ knowledgeStackChunksId: 'chunks', extras: { sources } }).where(eq(schemaConversationTextMessages.id, '3'))
  await exportConversationAsJson('c')
  const text = await files[0]!.text()
  // The name of the file may stay, for the reply cites it. Its folder may not.
  expect(text).toContain('contract.txt')
  expect(text).not.toContain('anna')

  // Here the word stands in names instead of paths, which the first export would let through.
  const named = { chunkText: 'text', knowledgeStackName: 'Letters of anna', metadata: { itemId: 'i', documentMetadata: { fileName: 'anna.txt' } } }
  await db.update(schemaConversationTextMessageKnowledgeStackChunks).set({ chunks: [named], querySettings: { enablePiiScrubbing: true } })
  await exportConversationAsJson('c')
  const scrubbed = await files[1]!.text()
  // Scrubbing takes away the names and leaves the text that was found.
  expect(scrubbed).toContain('"chunkText":"text"')
  expect(scrubbed).not.toContain('anna')

  const read = async (file: File) => readConversationBundle(db, (await importConversationFile(file, {})).unwrap().id)
  const { messages: [, prompt, reply], realTimeData } = await read(files[0]!)
  expect(reply!.extras).toMatchObject({ sources })
  // A single search row for both messages, under one new id.
  expect([realTimeData.length, prompt!.rtdId]).toEqual([1, reply!.rtdId])
  // An object in place of the site name makes the sources invalid.
  const damaged = await read(new File([text.replaceAll('"siteName":"site"', '"siteName":{}')], 'x.json'))
  // The damaged sources are dropped as a whole, and the message itself still comes in.
  expect(damaged.messages[2]!.extras?.sources).toBeNull()
})

/**
 * Level 0 stores the files without compressing them, so the word can be found and changed in the
 * raw bytes.
 */
const archive = (version: string) => zipSync({ 'Talk/metadata.json': strToU8(JSON.stringify({ version })), 'Talk/Talk.json': strToU8('{"splits":[{"branches":[{"role":"user","content":"Good"}]}]}') }, { level: 0 })

it('notices a changed letter in an archive, and one of a newer version', async () => {
  // Gives the word imported for a success and the reason of the error otherwise, so that the three
  // cases fit in one comparison.
  const reasonFor = async (bytes: Uint8Array) => (await importConversationFile(new File([bytes as Uint8Array<ArrayBuffer>], 'x.vornconv'), {})).unwrap(() => 'imported', error => (error as UnreadableConversation).reason)
  const changed = archive('1.0.0')
  // This decoding makes one character of each byte, so the place in the text is also the place in
  // the bytes. Good becomes Food: still valid JSON, and just the checksum of the archive tells the
  // difference.
  changed[new TextDecoder('latin1').decode(changed).indexOf('Good')] = 'F'.charCodeAt(0)
  // A higher minor version is read, a higher major one is refused as newer.
  expect(await Promise.all([archive('1.4.0'), archive('2.0.0'), changed].map(reasonFor))).toEqual(['imported', 'newer', 'damaged'])
})

// Each row has the file name, its content and a part of the expected message. They fail at
// different stages: parsing, the shape of the file, the name of an attachment, the archive and the
// content of a message.
it.each<[string, string, string]>([
  ['x.json', 'not JSON', 'Invalid conversation file'],
  ['x.json', '{"title":"x","branches":[]}', 'Invalid export data: splits missing'],
  ['x.json', '{"splits":[],"attachmentFiles":[{"fileId":"../../x","base64Data":"AA=="}]}', 'Invalid conversation file'],
  ['x.vornconv', 'not a ZIP', 'not recognized'],
  ['x.json', '{"splits":[{"branches":[{"role":"user","content":[{"type":"text","text":5}]}]}]}', 'Invalid'],
])('refuses %s with %s', async (name, content, message) => {
  expect(await importConversationFile(new File([content], name), {})).toMatchObject({ error: { message: expect.stringContaining(message) } })
  // A refused file leaves the database as it was: one conversation and the three messages from
  // beforeEach.
  expect(await count()).toBe(1)
  expect(await getWorkspaceDb().select().from(schemaConversationTextMessages)).toHaveLength(3)
})

it('says of a reply whose it is, and that its copy was cut off', async () => {
  // The original is still being written to when it is cloned.
  await updateConversationTextMessage('3', { extras: { isStreaming: true, personaContext: { id: 'ada', name: 'Ada' } } })
  const { id } = (await cloneConversation('c')).unwrap()
  const { messages, ...rows } = await readConversationBundle(getWorkspaceDb(), id)
  // Nothing will go on writing the copy, so it must not wait for more. It is marked as aborted
  // instead.
  expect(messages.at(-1)!.extras).toMatchObject({ isStreaming: false, status: 'aborted' })
  // The head of the reply shows the persona and not the model m1.
  expect(conversationToMarkdown([toExportMessageRecord(messages.at(-1)!, rows)], { conversationTitle: 'Plan' })).toContain('**:Ada:**')
})

// Compares the whole document, so blank lines and rules count too.
it('writes a chat to read', async () => {
  const bundle = await readConversationBundle(getWorkspaceDb(), 'c')
  // Skips the first root prompt, which lies on another branch and must not appear in the text.
  const [, second] = toExportedBranches(bundle.messages, bundle)
  // The third record has neither a model name nor content: it still gets a head, Unknown, and
  // nothing below it.
  expect(conversationToMarkdown([second, second!.branches![0], { role: 'tool', modelName: '', content: null }], { conversationTitle: 'Plan', systemPrompt: 'Be brief.' })).toBe(`---
title: Plan
---

**:Model Instructions:**
Be brief.

---

**:You:**

Second

---

**:m1:**

Reply

---

**:Unknown:**`)
})
