import type { WorkspaceDatabase } from '#ui/data/database/workspaceDatabase.ts'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { openTestClient, openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { saveConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'
import { createNewConversationText } from '#ui/data/conversations/conversationTexts.ts'
import { saveNewConversationTextMessages } from '#ui/data/conversations/messages.ts'
import { saveConversationTextMessageToolCalls } from '#ui/data/conversations/messageSideRows.ts'
import { getWorkspaceDb, prepareWorkspaceDatabase } from '#ui/data/database/workspaceDb.ts'
import { schemaConversationTextMessages, schemaConversationTexts } from '#ui/data/schema/schema.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { readConversationBundle } from './conversationBundle.ts'
import { exportConversationAsJson, exportConversationAsZip } from './conversationExport.ts'
import { importConversationFile } from './conversationImport.ts'
import { cloneConversation, copyConversationToWorkspace, copySplitToNewConversation, moveSplitToNewConversation } from './copyConversation.ts'
import { toExportedBranches } from './exportRecords.ts'
import { conversationToMarkdown } from './splitDocuments.ts'

const files: File[] = []
vi.mock('#ui/core/downloads.ts', () => ({ downloadBlobAsFile: (blob: Blob, name: string) => files.push(new File([blob], name)) }))
let other: WorkspaceDatabase
vi.mock('./withWorkspaceDatabase.ts', () => ({ withWorkspaceDatabase: (_: unknown, work: (db: WorkspaceDatabase) => unknown) => work(other) }))

beforeEach(async () => {
  for (const level of ['debug', 'info', 'warn'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  files.length = 0
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  await useWorkspacesStore().ensureLoaded()
  const text = (words: string) => [{ type: 'text' as const, text: words }]
  ;(await createNewConversationText({ id: 'c', title: 'TCP/IP notes', chatSplitsOrder: ['s'] })).unwrap()
  ;(await saveConversationTextChatSplit([{ id: 's', conversationId: 'c', systemPrompt: { text: 'Be brief.' }, extras: { activeLineagePath: { __VORN__ROOT__s: 1 } } }])).unwrap()
  // All within one moment: only their ids tell the order.
  ;(await saveNewConversationTextMessages([
    { id: '1', chatSplitId: 's', role: 'user', content: text('First') },
    { id: '2', chatSplitId: 's', role: 'user', content: text('Second') },
    { id: '3', chatSplitId: 's', role: 'assistant', branchParentId: '2', content: text('Reply'), modelInfo: { id: 'm1', providerId: 'p' } },
  ].map(message => ({ createdAt: '2026-01-01 00:00:00.000', ...message })))).unwrap()
  ;(await saveConversationTextMessageToolCalls([{ messageId: '3', calls: [{ toolName: 'search' }] }])).unwrap()
})

/** What a reader sees of a conversation: its branches and what was done for them. */
async function outline(db: WorkspaceDatabase, id: string) {
  const bundle = await readConversationBundle(db, id)
  const branches = toExportedBranches(bundle.messages, bundle)
  return { title: bundle.conversation.title, prompt: bundle.splits[0]?.systemPrompt?.text, branches: JSON.parse(JSON.stringify(branches)) as unknown }
}

const count = async (db = getWorkspaceDb()) => (await db.select().from(schemaConversationTexts)).length

it('clones a conversation with its branches in order, and gives a split one of its own', async () => {
  const clone = (await cloneConversation('c')).unwrap()
  expect(clone.id).not.toBe('c')
  expect(await outline(getWorkspaceDb(), clone.id)).toEqual(await outline(getWorkspaceDb(), 'c'))
  const [split] = (await readConversationBundle(getWorkspaceDb(), clone.id)).splits
  expect(split!.extras?.activeLineagePath).toEqual({ [`__VORN__ROOT__${split!.id}`]: 1 })

  const copied = (await copySplitToNewConversation('s')).unwrap()
  expect(await outline(getWorkspaceDb(), copied.id)).toEqual(await outline(getWorkspaceDb(), 'c'))
  const moved = (await moveSplitToNewConversation('s')).unwrap()
  expect(await outline(getWorkspaceDb(), moved.id)).toMatchObject({ title: 'TCP/IP notes', prompt: 'Be brief.' })
  expect((await readConversationBundle(getWorkspaceDb(), 'c')).splits).toEqual([])
})

it('copies once into another workspace, moves each time, and does nothing without a target', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const client = openTestClient()
  await prepareWorkspaceDatabase(client)
  other = client.getDatabase()
  const selectedWorkspaces = [{ name: 'Work', slug: 'work' }]
  expect((await copyConversationToWorkspace('c', { selectedWorkspaces, action: 'copy' })).unwrap()).toEqual([])
  expect((await copyConversationToWorkspace('c', { selectedWorkspaces, action: 'copy' })).unwrap()).toEqual(['Work'])
  const [copy] = await other.select().from(schemaConversationTexts)
  expect(await outline(other, copy!.id)).toEqual(await outline(getWorkspaceDb(), 'c'))
  expect((await copyConversationToWorkspace('c', { selectedWorkspaces, action: 'move' })).unwrap()).toEqual([])
  expect(await count(other)).toBe(2)
  expect((await copyConversationToWorkspace('c', { selectedWorkspaces: [], action: 'move' })).isErr).toBe(true)
})

it.each([['JSON', exportConversationAsJson], ['archive', exportConversationAsZip]])('comes back from a %s as it left, whatever its title', async (_, exportAs) => {
  expect((await exportAs('c')).isOk).toBe(true)
  expect(files[0]!.name).toMatch(/^TCP-IP notes\.(json|vornconv)$/)
  const imported = (await importConversationFile(files[0]!, {})).unwrap()
  expect(await outline(getWorkspaceDb(), imported.id)).toEqual(await outline(getWorkspaceDb(), 'c'))
})

it.each<[string, string, string]>([
  ['x.json', 'not JSON', 'Invalid conversation file'],
  ['x.json', '{"title":"x","branches":[]}', 'Invalid export data: splits missing'],
  ['x.json', '{"splits":[],"attachmentFiles":[{"fileId":"../../x","base64Data":"AA=="}]}', 'Invalid conversation file'],
  ['x.vornconv', 'not a ZIP', 'invalid zip data'],
])('refuses %s with %s', async (name, content, message) => {
  expect(await importConversationFile(new File([content], name), {})).toMatchObject({ error: { message } })
  expect(await count()).toBe(1)
  expect(await getWorkspaceDb().select().from(schemaConversationTextMessages)).toHaveLength(3)
})

it('writes a chat to read', async () => {
  const bundle = await readConversationBundle(getWorkspaceDb(), 'c')
  const [, second] = toExportedBranches(bundle.messages, bundle)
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
