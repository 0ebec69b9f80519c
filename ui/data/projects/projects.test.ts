/*
 * Exercises the projects store, the project tree and automatic archiving against a workspace
 * database that is opened for each test. The common start is the chain root, child, grandchild
 * with a live, an archived and a vapor conversation, loaded into a new store. The tests act
 * through the store or write rows directly, then compare the drawn tree, the stored rows and the
 * messages on the event bus. Rows written directly need forceLoadProjects before the tree knows
 * them. The second block replaces the conversations with ones of chosen ages and lets
 * runAutoArchive decide on them.
 */
import type { WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import type { ConversationTreeNode } from './projectTree.ts'
import { useEventBus } from '@vueuse/core'
import { eq } from 'drizzle-orm'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { openConversationId } from '#ui/core/conversations/openConversation.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { i18n } from '#ui/core/i18n/i18n.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { findTreeNode } from '#ui/core/treeNodes.ts'
import { runAutoArchive } from '../conversations/autoArchive.ts'
import { fetchChatSplitsOfConversation, saveConversationTextChatSplit } from '../conversations/chatSplits.ts'
import { saveNewConversationTextMessages } from '../conversations/messages.ts'
import { DEFAULT_ORPHANAGE_PROJECT_ID } from '../folders.ts'
import { schemaConversationTextProjects, schemaConversationTexts } from '../schema/schema.ts'
import { SETTINGS_KEYS } from '../settings/settingKeys.ts'
import { fetchSettingValueByKey, saveSettingValueByKey } from '../settings/settingRows.ts'
import { toDatabaseTimestamp } from '../timestamps.ts'
import { useConversationTextProjectsStore } from './conversationTextProjectsStore.ts'
import { staysListedIn } from './projectTree.ts'
import { sortConversationProjectTreeNodes } from './sortTreeNodes.ts'

type Store = ReturnType<typeof useConversationTextProjectsStore>

let db: WorkspaceDatabase
let store: Store
const DAY = 24 * 60 * 60 * 1000

/** The tree as text: "root(child(chat) chat)". */
const draw = (nodes: Store['treeData']): string => nodes.map(({ key, children }) => children.length ? `${key}(${draw(children as Store['treeData'])})` : key).join(' ')
/**
 * Sorted, because the select asks for no order and the tests compare whole lists.
 */
const conversationIds = async () => (await db.select().from(schemaConversationTexts)).map(({ id }) => id).sort()

beforeEach(async () => {
  for (const level of ['debug', 'info', 'log', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  db = await openTestWorkspaceDb()
  // The new Pinia must be active before the store is requested, or the store would carry state
  // over from the previous test.
  setActivePinia(createPinia())
  store = useConversationTextProjectsStore()
  // The three prompt modes serve the test of inheritance: "replace" in the middle cuts off the
  // prompt of the root.
  await db.insert(schemaConversationTextProjects).values([
    { id: 'root', name: 'Root', systemPrompt: { text: 'A', mode: 'append' } },
    { id: 'child', name: 'Child', projectParentId: 'root', systemPrompt: { text: 'B', mode: 'replace' } },
    { id: 'grandchild', name: 'Grandchild', projectParentId: 'child', systemPrompt: { text: 'C', mode: 'prepend' } },
  ])
  // The conversations lie on three different levels, so deleting the root has to reach all of them
  // to pass.
  await db.insert(schemaConversationTexts).values([
    { id: 'live', title: 'Live', projectId: 'grandchild' },
    { id: 'archived', title: 'Archived', projectId: 'child', archivedAt: '2026-01-01 00:00:00' },
    { id: 'vapor', title: 'Vapor', projectId: 'root', type: 'vapor' },
  ])
  await store.forceLoadProjects()
})

describe('projects', () => {
  it('take the live conversations below them along when deleted, and leave the archived ones', async () => {
    // This project lies outside the deleted branch and shows that the deletion stops at its edge.
    await db.insert(schemaConversationTextProjects).values({ id: 'other', name: 'Other' })
    await db.insert(schemaConversationTexts).values({ id: 'elsewhere', title: 'Elsewhere', projectId: 'other' })
    // The root is made the default, and a conversation below it is the open one, so the deletion
    // hits things that are in use.
    await store.setDefaultProjectForNewConversations('root')
    openConversationId.value = 'live'
    const told: string[] = []
    // Both kinds write into one list, which is sorted before the comparison, so the order of the
    // announcements is not tested.
    const stops = (['conversation', 'project'] as const).map(kind => onDeleted(kind, ids => told.push(...ids)))
    expect(await store.deleteProjectNode('root')).toBe(true)
    stops.forEach(stop => stop())
    // The vapor conversation is among them although the tree never drew it: deletion asks only
    // whether a conversation is archived.
    expect(told.sort()).toEqual(['child', 'grandchild', 'live', 'root', 'vapor'])
    expect(await conversationIds()).toEqual(['archived', 'elsewhere'])
    // The default and the active project both name the deleted root, so neither may be returned.
    expect(await store.resolveProjectIdForNewConversation({ activeProjectId: 'root' })).toBe(DEFAULT_ORPHANAGE_PROJECT_ID)
    // "Misc" is not shown yet, as the new conversation may never be written.
    await store.forceLoadProjects()
    // The archived conversation still names a deleted project. Adoption looks only at shown
    // conversations, so it does not bring up "Misc" either.
    expect(draw(store.treeData)).toBe('other(elsewhere)')
    await expect(store.deleteProjectNode('root')).rejects.toThrow('Failed to delete project')
  })

  it('show in "Misc" what an older file keeps in no project', async () => {
    // These are the two ways to be lost: an id that no project has, and no id at all.
    await db.insert(schemaConversationTexts).values([{ id: 'lost', title: 'Lost', projectId: 'gone' }, { id: 'stray', title: 'Stray' }])
    await store.forceLoadProjects()
    expect(findTreeNode(DEFAULT_ORPHANAGE_PROJECT_ID, store.treeData, 'project')!.children!.map(({ key }) => key).sort()).toEqual(['lost', 'stray'])
  })

  it('call "Misc" by its name in the language of the program, also when that changes', async () => {
    i18n.global.setLocaleMessage('de-DE' as never, { project: { orphanageProjectName: 'Verschiedenes' } } as never)
    // The locale is shared by the tests of this file, so it is put back even when an expectation
    // fails.
    onTestFinished(() => void (i18n.global.locale.value = 'en-US'))
    await db.insert(schemaConversationTexts).values({ id: 'lost', title: 'Lost' })
    await store.forceLoadProjects()
    const name = () => findTreeNode(DEFAULT_ORPHANAGE_PROJECT_ID, store.treeData, 'project')?.label
    i18n.global.locale.value = 'de-DE' as never
    // The label follows the locale with a delay, hence the waiting.
    await vi.waitFor(() => expect(name()).toBe('Verschiedenes'))
    // The project's form saves the name that it shows.
    await store.updateConversationTextProject(DEFAULT_ORPHANAGE_PROJECT_ID, { name: name(), colorIcon: null })
    expect(name()).toBe('Verschiedenes')
    // The German name has just been saved as the project's name. Back in English the label must
    // still change, so that saving must not have turned the translation into a name of the user's
    // own.
    i18n.global.locale.value = 'en-US'
    await vi.waitFor(() => expect(name()).toBe('Misc'))
  })

  // Each row completes the test's title and deletes the same conversation by another route: by
  // itself, with its project's conversations, or with a project two levels up.
  it.each<[string, () => Promise<unknown>]>([
    ['the conversation', () => store.deleteConversationNodes(['live'])],
    ['the conversations of its project', () => store.deleteAllConversationsUnderProject('grandchild')],
    ['a project above it', () => store.deleteProjectNode('root')],
  ])('stop a reply before they delete %s', async (_, remove) => {
    // The second entry belongs to a conversation that is not deleted, so its reply must not be
    // stopped.
    store.setConversationStreamingSplitIds('live', ['a'])
    store.setConversationStreamingSplitIds('elsewhere', ['b'])
    const stopped: unknown[] = []
    // The listener plays the part of the running reply. It notes whether the row still exists when
    // the stop arrives, and only then clears the split ids, as a reply that has ended would.
    const stopListening = useEventBus(BUS_MESSAGES.FORCE_STOP_STREAMING).on(async ({ splitIds }) => {
      stopped.push(splitIds, (await conversationIds()).includes('live'))
      store.setConversationStreamingSplitIds('live', [])
    })
    await remove()
    stopListening()
    // One event adds two entries: the split ids and whether the conversation was still stored. A
    // deletion that did not wait could make the second one false; a second stop would lengthen the
    // list.
    expect(stopped).toEqual([['a'], true])
    expect(await conversationIds()).not.toContain('live')
  })

  it('hand their prompts down', async () => {
    expect(draw(store.treeData)).toBe('root(child(grandchild(live)))')
    // The child replaces the root's "A" with "B", and the grandchild puts "C" before what it
    // inherits, which gives "C", a blank line and "B".
    expect(await store.collectInheritedOptions('grandchild')).toMatchObject({ inheritedSystemPrompt: { text: 'C\n\nB' }, currentProject: { id: 'grandchild' } })
    // A blank prompt that replaces the inherited ones leaves nothing, which is reported as null
    // and not as a space.
    await store.updateConversationTextProject('grandchild', { systemPrompt: { text: ' ', mode: 'replace' } })
    expect((await store.collectInheritedOptions('grandchild')).inheritedSystemPrompt).toBeNull()
  })

  it('move anywhere but into themselves', async () => {
    // The tree is built from the projects without a parent. A root below its own grandchild would
    // no longer be reached, and the whole branch would vanish from view.
    expect((await store.moveProjectNode('root', 'grandchild')).isErr).toBe(true)
    expect((await store.moveProjectNode('root', 'root')).isErr).toBe(true)
    expect((await store.promoteProjectToRoot('grandchild')).isOk).toBe(true)
    // Splitting at spaces works only because no brackets here hold two neighbours. The sorting
    // leaves the order of the roots untested.
    expect(draw(store.treeData).split(' ').sort()).toEqual(['grandchild(live)', 'root(child)'])
  })

  it('take in what is still listed there', async () => {
    // This makes a chain of four levels, and beside it a project that is two levels high.
    await db.insert(schemaConversationTextProjects).values([
      { id: 'fourth', name: 'Fourth', projectParentId: 'grandchild' },
      { id: 'pair', name: 'Pair' },
      { id: 'half', name: 'Half', projectParentId: 'pair' },
    ])
    await store.forceLoadProjects()
    const fits = (key: string, target: string) => staysListedIn(target, findTreeNode(key, store.treeData) as ConversationTreeNode, store.treeData)
    // Level of the target plus height of the node, against the limit of 4: 4+0 fits, 4+1 does not,
    // 3+1 fits, 3+2 does not, 2+2 fits.
    expect([fits('live', 'fourth'), fits('half', 'fourth'), fits('half', 'grandchild'), fits('pair', 'grandchild'), fits('pair', 'child')]).toEqual([true, false, true, false, true])
  })

  it('tell others of a conversation that moves between them, or whose projects move', async () => {
    const moved = vi.fn()
    const off = useEventBus(BUS_MESSAGES.CONVERSATION_PROJECT_UPDATED).on(moved)
    expect((await store.moveConversationToProject('live', 'root')).isOk).toBe(true)
    // The bus hands its listeners an optional second argument, which is undefined here.
    expect(moved).toHaveBeenCalledWith({ projectId: 'root', conversationId: 'live' }, undefined)
    expect(draw(store.treeData)).toBe('root(child(grandchild) live)')

    expect((await store.moveProjectNode('child', null)).isOk).toBe(true)
    off()
    // A moved project names no conversation, as whatever lies below it is affected; the message is
    // therefore empty.
    expect(moved).toHaveBeenLastCalledWith({}, undefined)
  })

  it('give their prompt to a chat that moves in, unless its user has written another', async () => {
    // The first text equals what the grandchild hands down, so it counts as inherited and becomes
    // the root's "A" after the move. The second differs from it and must stay.
    const prompts = { follower: 'C\n\nB', own: 'Mine' }
    await saveConversationTextChatSplit(Object.entries(prompts).map(([id, text]) => ({ id, conversationId: 'live', systemPrompt: { text } })))
    await store.moveConversationToProject('live', 'root')
    const splits = await fetchChatSplitsOfConversation('live', ['id', 'systemPrompt'])
    expect(Object.fromEntries(splits.map(({ id, systemPrompt }) => [id, systemPrompt?.text]))).toEqual({ follower: 'A', own: 'Mine' })
  })

  it('keep the order of the next start when a conversation moves in or is written in', async () => {
    await db.insert(schemaConversationTexts).values(['2026-01-03', '2026-01-01'].map(day => ({ id: day, title: day, projectId: 'root', createdAt: `${day} 12:00:00`, lastActivityAt: `${day} 12:00:00` })))
    // The moving conversation gets the date between the other two, so neither the front nor the
    // end of the list would be right.
    await db.update(schemaConversationTexts).set({ createdAt: '2026-01-02 12:00:00' }).where(eq(schemaConversationTexts.id, 'live'))
    await store.forceLoadProjects()
    await store.moveConversationToProject('live', 'root')
    const shown = draw(store.treeData)
    expect(shown).toBe('root(child(grandchild) 2026-01-03 live 2026-01-01)')
    // After the move the place was worked out in memory; now the database sorts. The same drawing
    // shows that both follow one order.
    await store.forceLoadProjects()
    expect(draw(store.treeData)).toBe(shown)

    await saveConversationTextChatSplit([{ id: 's', conversationId: '2026-01-01' }])
    await saveNewConversationTextMessages([{ chatSplitId: 's', role: 'user' }])
    const lastActivityOf = (id: string) => (findTreeNode(id, store.treeData) as ConversationTreeNode).data as { lastActivityAt: string }
    // Timestamps are compared as text with the year first. The old value of 1 January sorts before
    // "2026-01-03", and only the time of the new message sorts after it.
    await vi.waitFor(() => expect(lastActivityOf('2026-01-01').lastActivityAt > '2026-01-03').toBe(true))
  })

  it('hold a conversation once, however often it is added', async () => {
    const added = vi.fn()
    const off = useEventBus(BUS_MESSAGES.CONVERSATION_ADDED).on(added)
    const [row] = await db.insert(schemaConversationTexts).values({ id: 'new', title: 'New', projectId: 'grandchild' }).returning()
    await store.insertConversationTextInProjectTree(row!)
    // The same id with another title must replace the node and not add one, so there is no second
    // message on the bus.
    await store.insertConversationTextInProjectTree({ ...row!, title: 'Renamed' })
    off()
    expect(added).toHaveBeenCalledTimes(1)
    expect(draw(store.treeData)).toBe('root(child(grandchild(new live)))')
    expect(await store.revealConversationNode('new')).toBe(true)
    // An archived conversation is stored but has no node in the tree, so there is nothing to
    // reveal.
    expect(await store.revealConversationNode('archived')).toBe(false)
  })

  it('are sorted without disturbing equal ones', () => {
    const nodes = ['b', 'a', 'pinned'].map(key => ({ key, type: 'conversation', label: key, data: {} }))
    const options = { projectSortBy: 'none', projectSortDir: 'asc', pinnedFirst: true, bookmarkedFirst: false, pinnedIds: new Set(['pinned']), conversationSortBy: 'none', conversationSortDir: 'asc', foldersFirst: true } as const
    // With both sort keys at "none" only the pin counts: "b" stays before "a" as given, which
    // sorting by name would reverse.
    expect(sortConversationProjectTreeNodes(nodes, options).map(({ key }) => key)).toEqual(['pinned', 'b', 'a'])
    // The result is the same for another reason: pins are ignored, and by descending title
    // "pinned" comes before "b" and "a".
    expect(sortConversationProjectTreeNodes(nodes, { ...options, pinnedFirst: false, conversationSortBy: 'title', conversationSortDir: 'desc' }).map(({ key }) => key)).toEqual(['pinned', 'b', 'a'])
  })
})

describe('conversations that nobody touches', () => {
  let closeRoom: () => void
  const KEYS = SETTINGS_KEYS.CONVERSATION
  const archived = async () => (await db.select().from(schemaConversationTexts)).filter(({ archivedAt }) => archivedAt).map(({ id }) => id).sort()

  beforeEach(async () => {
    // At 31 days these are just past the limit of 30 that the cases set, while the fresh one stays
    // just below it with 29.
    const old = { title: 'Old', projectId: 'child', lastActivityAt: toDatabaseTimestamp(new Date(Date.now() - 31 * DAY)) }
    // The outer beforeEach has already run. Its archived conversation would otherwise turn up in
    // the lists expected below.
    await db.delete(schemaConversationTexts)
    await db.insert(schemaConversationTextProjects).values({ id: 'exempt', name: 'Exempt', extras: { ignoreAutoArchive: true } })
    // Apart from the stale one, the rows each differ in one point that could spare them. A
    // bookmark stored as the text "true" is not the boolean, so that conversation is archived all
    // the same.
    await db.insert(schemaConversationTexts).values([
      { ...old, id: 'stale' },
      { ...old, id: 'bookmarked as text', extras: { isBookmarked: 'true' } },
      { ...old, id: 'fresh', lastActivityAt: toDatabaseTimestamp(new Date(Date.now() - 29 * DAY)) },
      { ...old, id: 'pinned' },
      { ...old, id: 'bookmarked', extras: { isBookmarked: true } },
      { ...old, id: 'streaming' },
      { ...old, id: 'exempt', projectId: 'exempt' },
      { ...old, id: 'continued meanwhile' },
    ])
    store.setConversationStreamingSplitIds('streaming', ['s'])
    // The answer changes a row before it returns the pinned id. That conversation thus becomes
    // active in the middle of the run and must be left alone, though it was old when the run
    // began.
    closeRoom = openRoomForTest({ answers: {
      async fetchConversationIdsAtHand() {
        await db.update(schemaConversationTexts).set({ lastActivityAt: toDatabaseTimestamp(new Date()) }).where(eq(schemaConversationTexts.id, 'continued meanwhile'))
        return ['pinned']
      },
    } })
  })
  // Without this the room and its answers would stay open for later tests.
  afterEach(() => closeRoom())

  // The columns are the title, the switch, the number of days, the milliseconds since the last run
  // and whether a run is expected.
  it.each([
    ['are archived', '1', '30', null, true],
    ['are archived a day after the last run', '1', '30', DAY, true],
    ['are archived when the last run is unreadable', '1', '30', Number.NaN, true],
    ['are archived when a wrong clock has noted the last run', '1', '30', -DAY, true],
    ['stay within a day of the last run', '1', '30', DAY - 60_000, false],
    ['stay when it is switched off', '0', '30', null, false],
    ['stay when the days make no sense', '1', 'abc', null, false],
  ])('%s', async (_, isEnabled, days, sinceLastRun, isRun) => {
    await saveSettingValueByKey(KEYS.AUTO_ARCHIVE_ENABLED, isEnabled)
    await saveSettingValueByKey(KEYS.AUTO_ARCHIVE_DAYS, days)
    // Null means no earlier run, and NaN is turned into a text that is no date. A negative span
    // gives a time in the future: minus one day becomes tomorrow. One day less 60,000 ms is a
    // minute too short.
    const lastRun = sinceLastRun === null ? null : Number.isNaN(sinceLastRun) ? 'yesterday' : new Date(Date.now() - sinceLastRun).toISOString()
    await saveSettingValueByKey(KEYS.AUTO_ARCHIVE_LAST_RUN_AT, lastRun)
    const told: string[] = []
    // Updates without archivedAt are passed over, so the list holds only conversations that were
    // announced as archived.
    const off = useEventBus(BUS_MESSAGES.CONVERSATION_UPDATED).on(({ conversationId, archivedAt }) => void (archivedAt && told.push(conversationId)))
    await runAutoArchive()
    off()
    expect(await archived()).toEqual(isRun ? ['bookmarked as text', 'stale'] : [])
    expect(told.sort()).toEqual(await archived())
    // The time of the last run must change exactly when a run took place; a skipped run leaves the
    // stored value as it was.
    expect((await fetchSettingValueByKey(KEYS.AUTO_ARCHIVE_LAST_RUN_AT)).unwrap() === lastRun).toBe(!isRun)
  })
})
