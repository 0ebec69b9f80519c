/*
 * Tests moving a conversation between two test databases, from the choice of a workspace to the
 * removal of the original. The database `here` plays the current workspace and `there` the chosen
 * one. The only mocked module is the one that opens the other workspace, so copying, deleting and
 * draft handling run as real code. The mock awaits `meanwhile` first, which lets a test change or
 * cancel something in the middle of a move. Each test then compares the titles left in both
 * databases.
 */
import type { WorkspaceDatabase } from '#ui/data/database/workspaceDatabase.ts'
import type { ShadowPersonaConfig } from '#ui/data/schema/personaRecords.ts'
import type { WorkspaceRow } from '#ui/data/schema/schema.ts'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { createApp } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { openTestClient, openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { editDraftKey } from '#ui/chat/send/editedContent.ts'
import { promptDraftKey } from '#ui/chat/split/useStoredPrompt.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'
import { saveConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'
import { createNewConversationText } from '#ui/data/conversations/conversationTexts.ts'
import { saveNewConversationTextMessages } from '#ui/data/conversations/messages.ts'
import { prepareWorkspaceDatabase } from '#ui/data/database/workspaceDb.ts'
import { schemaAttachments, schemaAttachmentsStudioFolders, schemaConversationTextChatSplits, schemaConversationTextMessages, schemaConversationTextProjects, schemaConversationTexts, schemaShadowPersonaOutputs, schemaShadowPersonas, schemaToolsets } from '#ui/data/schema/schema.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useConversationExchange } from './useConversationExchange.ts'

let here: WorkspaceDatabase
let there: WorkspaceDatabase
let exchange: ReturnType<typeof useConversationExchange>
/**
 * The storage methods sit on the prototype, so own keys of `kept` are stored entries only and
 * tests can read a draft as `kept[name]`.
 */
const kept: Record<string, string> = Object.create({
  getItem: (name: string) => kept[name] ?? null,
  setItem: (name: string, text: string) => void (kept[name] = text),
  removeItem: (name: string) => delete kept[name],
})
/** Runs when the other workspace has been opened, before anything is written into it. */
let meanwhile = async () => {}
vi.mock('#ui/data/exchange/withWorkspaceDatabase.ts', () => ({
  // Ignores which workspace is asked for: whatever the target, the work runs on `there`.
  withWorkspaceDatabase: async (_: unknown, work: (db: WorkspaceDatabase) => unknown) => {
    await meanwhile()
    return work(there)
  },
}))

/**
 * The message's id is also its text, so 'Hello' below names both.
 */
const say = async (id: string) => (await saveNewConversationTextMessages([{ id, chatSplitId: 's', role: 'user', content: [{ type: 'text', text: id }] }])).unwrap()
const titles = async (db: WorkspaceDatabase) => (await db.select().from(schemaConversationTexts)).map(({ title }) => title)

beforeEach(async () => {
  for (const level of ['debug', 'info', 'log', 'warn'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('localStorage', kept)
  setActivePinia(createPinia())
  here = await openTestWorkspaceDb()
  // The second database is separate from the current one and has to be prepared by hand before it
  // can take a copy.
  const client = openTestClient()
  await prepareWorkspaceDatabase(client)
  there = client.getDatabase()
  await useWorkspacesStore().ensureLoaded()
  await here.insert(schemaToolsets).values({ id: 'mail', name: 'Mail' })
  const conversation = (await createNewConversationText({ id: 'c', title: 'Plans' })).unwrap()
  await Result.orThrow(saveConversationTextChatSplit([{ id: 's', conversationId: 'c', toolsetsInfo: { toolsetIds: ['mail'] } }]))
  await say('Hello')
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/:rest(.*)*', component: {} }] })
  // useConversationExchange calls useRouter, which injects from an app, so it has to run in the
  // context of one.
  createApp({}).use(router).runWithContext(() => exchange = useConversationExchange())
  // Stands for the user having opened the dialog; without it copyOrMove returns at once.
  exchange.leaving.value = conversation
})

const move = () => exchange.copyOrMove({ selectedWorkspaces: [{ id: 'w', name: 'Work', slug: 'work' } as WorkspaceRow], action: 'move' })

it('moves a conversation with what was not sent yet, and names what stays behind', async () => {
  meanwhile = async () => {}
  const told = vi.spyOn(useAppToast(), 'add')
  await here.insert(schemaAttachments).values({ id: 'will', type: 'document', name: 'Will', fileId: 'will.pdf' })
  await here.update(schemaConversationTextMessages).set({ attachments: [{ id: 'will' }] })
  await here.insert(schemaConversationTextProjects).values({ id: 'weber', name: 'Weber', attachments: [{ id: 'will' }] })
  await here.update(schemaConversationTexts).set({ projectId: 'weber' })
  // `leaving` holds the row as it was created, without a project, and the project's files are
  // looked up from that row's projectId.
  exchange.leaving.value = { ...exchange.leaving.value!, projectId: 'weber' }
  // The folder exists in both databases under the same id, and is still expected among the names
  // of what stays behind.
  for (const db of [here, there])
    await db.insert(schemaAttachmentsStudioFolders).values({ id: 'letters', name: 'Letters' })
  await here.update(schemaConversationTextChatSplits).set({ extras: { attachmentsStudioDynamicSelection: { includeAllAttachments: true, folderIds: ['letters'] } } })
  useDraft(() => promptDraftKey('s')).value = 'Half a'
  useDraft(() => editDraftKey('Hello', 'markdown')).value = 'Good evening'
  await move()
  expect([await titles(here), await titles(there)]).toEqual([[], ['Plans']])
  const [split] = await there.select().from(schemaConversationTextChatSplits)
  const [message] = await there.select().from(schemaConversationTextMessages)
  // The copy has ids of its own, so the drafts must be found under the target's workspace id 'w'
  // and the ids of the copied split and message.
  expect(kept[`draft:w:${promptDraftKey(split!.id)}`]).toContain('Half a')
  expect(kept[`draft:w:${editDraftKey(message!.id, 'markdown')}`]).toContain('Good evening')
  expect(told).toHaveBeenCalledWith(expect.objectContaining({ detail: expect.stringMatching(/files are also still here.*Mail, Letters, Context Studio \(All attachments\), Weber \(Attachments\)/) }))
})

// Cancelled before anything is written, the target stays empty; grown by a message meanwhile, the
// copy is made but the original is not deleted.
it.each([
  ['was cancelled', async () => exchange.cancel(), []],
  ['has grown meanwhile', async () => void await say('More'), ['Plans']],
])('keeps a conversation whose move %s', async (_, happens, copied) => {
  meanwhile = happens
  await move()
  expect([await titles(here), await titles(there)]).toEqual([['Plans'], copied])
  expect(exchange.isBusy.value).toBe(false)
})

it('keeps a conversation when what a shadow persona has written about it cannot go along', async () => {
  meanwhile = async () => {}
  const told = vi.spyOn(useAppToast(), 'add')
  await here.insert(schemaShadowPersonas).values({ id: 'critic', name: 'Critic', personaId: 'ada', config: {} as ShadowPersonaConfig })
  // The persona was added to `here` only, so its output has no persona to belong to in the target.
  await here.insert(schemaShadowPersonaOutputs).values({ conversationId: 'c', shadowPersonaId: 'critic', version: 1, content: 'Too long' })
  await move()
  expect([await titles(here), await titles(there)]).toEqual([['Plans'], ['Plans']])
  expect(told).toHaveBeenCalledWith(expect.objectContaining({ severity: 'error', detail: expect.stringContaining('Critic') }))
})
