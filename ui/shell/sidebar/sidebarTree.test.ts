/*
 * Checks the sidebar against a test workspace database: how the project tree and the recent group
 * are arranged, how opened and pinned conversations are remembered, and what the conversation menu
 * does. Before each test the same few projects and conversations are inserted and loaded into a
 * fresh projects store. Trees are compared as short strings, and changes are often checked twice,
 * in the loaded tree and in the stored rows.
 */
import type { WorkspaceDatabase } from '#ui/data/database/workspaceDatabase.ts'
import type { ConversationTreeNode } from '#ui/data/projects/projectTree.ts'
import type { ConversationTextRow, WorkspaceRow } from '#ui/data/schema/schema.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import type { GroupNode } from './sidebarTree.ts'
import type { TreeDisplay } from './treeDisplayStore.ts'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { createApp } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { openConversationId } from '#ui/core/conversations/openConversation.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { conversationNode } from '#ui/data/projects/projectTree.ts'
import { restoreConversation } from '#ui/data/projects/restoreConversation.ts'
import { schemaConversationTextProjects, schemaConversationTexts } from '#ui/data/schema/schema.ts'
import { toMenuRows } from '#ui/kit/menus/menuItem.ts'
import { useSidebarConversationsStore } from './sidebarConversationsStore.ts'
import { arrangeProjects, buildRecentGroup } from './sidebarTree.ts'
import { useTreeDisplayStore } from './treeDisplayStore.ts'
import { useConversationExchange } from './useConversationExchange.ts'
import { useConversationNodeActions } from './useConversationNodeActions.ts'

let db: WorkspaceDatabase
let projects: ReturnType<typeof useConversationTextProjectsStore>

/**
 * Writes a tree as keys with their children in brackets, such as "work(sub(deep) b a) empty". A
 * project without children looks like a bare key.
 */
const draw = (nodes: ConversationTreeNode[]): string => nodes.map(({ key, children }) => children.length ? `${key}(${draw(children)})` : key).join(' ')

beforeEach(async () => {
  for (const level of ['debug', 'info', 'log', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  db = await openTestWorkspaceDb()
  setActivePinia(createPinia())
  projects = useConversationTextProjectsStore()
  // This ref lives in a module, outside Pinia, so a new Pinia does not reset it.
  openConversationId.value = undefined
  await db.insert(schemaConversationTextProjects).values([
    { id: 'work', name: 'Work', createdAt: '2026-01-03 00:00:00' },
    { id: 'sub', name: 'Sub', projectParentId: 'work' },
    { id: 'empty', name: 'Empty', createdAt: '2026-01-02 00:00:00' },
  ])
  // "a" is the one bookmarked conversation. "old" is archived and its project "gone" has no row,
  // which the restore test below relies on.
  await db.insert(schemaConversationTexts).values([
    { id: 'b', title: 'B', projectId: 'work', createdAt: '2026-01-02 00:00:00' },
    { id: 'a', title: 'A', projectId: 'work', createdAt: '2026-01-01 00:00:00', extras: { isBookmarked: true } },
    { id: 'deep', title: 'Deep', projectId: 'sub' },
    { id: 'old', title: 'Old', projectId: 'gone', archivedAt: '2026-01-01 00:00:00' },
  ])
  // The rows were inserted behind the store's back, so it has to load them now.
  await projects.forceLoadProjects()
})

describe('the conversation tree', () => {
  // Both "work" and "sub" are expanded, because closed projects keep their contents unsorted and
  // unfiltered.
  const arrange = (display: Partial<TreeDisplay>, rest = {}) => draw(arrangeProjects(projects.treeData, {
    display: { ...useTreeDisplayStore().display, ...display },
    pinnedIds: new Set(['b']),
    expandedKeys: { work: true, sub: true },
    bookmarksOnly: false,
    showEmptyProjects: true,
    ...rest,
  }))

  // With projects first, "sub" leads. Pinning puts "b" before "a" although the titles say
  // otherwise; without both rules the order is plain A, B, Sub. Filtering by bookmarks drops "sub"
  // and "empty", as neither holds a bookmarked conversation.
  it.each([
    ['shows everything as it is stored', {}, {}, 'work(sub(deep) b a) empty'],
    ['sorts by title, the pinned ones first', { conversationSortBy: 'title', conversationSortDir: 'asc', pinnedFirst: true }, {}, 'work(sub(deep) b a) empty'],
    ['sorts by title', { conversationSortBy: 'title', conversationSortDir: 'asc', foldersFirst: false }, {}, 'work(a b sub(deep)) empty'],
    ['leaves empty projects out', {}, { showEmptyProjects: false }, 'work(sub(deep) b a)'],
    ['keeps only the way to bookmarked ones', {}, { bookmarksOnly: true }, 'work(a)'],
  ] satisfies [string, Partial<TreeDisplay>, object, string][])('%s', (_, display, rest, expected) => {
    expect(arrange(display, rest)).toBe(expected)
  })

  it('lists pinned before recent conversations, once each, and no lost ones', () => {
    const group = (pinnedIds: string[], recentIds: string[]) => buildRecentGroup({ pinnedIds, recentIds, nodes: projects.treeData, label: '' })
    // "deep" is both pinned and recent and is listed just as pinned; "lost" has no node in the
    // tree and is skipped.
    expect(group(['deep', 'lost'], ['a', 'deep'])?.children.map(({ data, isPinnedCopy }) => [data.id, isPinnedCopy])).toEqual([['deep', true], ['a', false]])
    expect(group(['lost'], [])).toBeUndefined()
  })

  it('lists the five conversations used last, and moves none that stays', () => {
    const nodes = ['1', '2', '3', '4', '5', '6'].map(id => conversationNode({ id, title: id } as ConversationTextRow))
    const list = (recentIds: string[], previous?: GroupNode) => buildRecentGroup({ pinnedIds: [], recentIds, nodes, label: '' }, previous)!
    const ids = ({ children }: GroupNode) => children.map(({ data }) => data.id).join('')
    // "archived" and "vapor" have no nodes. They are dropped before the cut to five, so they take
    // no places.
    const first = list(['archived', '5', 'vapor', '4', '3', '2', '1'])
    // "1" was used last but is already listed, so it stays at the end.
    const afterUse = list(['1', '5', '4', '3', '2'], first)
    // "1" is gone from the recent ids, and "6" only fills the gap, so it comes last.
    const afterDeletion = list(['5', '4', '3', '2', '6'], afterUse)
    // In the last list "6" is newly opened and stands before the listed ones. The cut to five
    // leaves 6, 1, 5, 4, 3, so "2" drops out and the others keep their order: 65431.
    expect([first, afterUse, afterDeletion, list(['6', '1', '5', '4', '3', '2'], afterUse)].map(ids)).toEqual(['54321', '54321', '54326', '65431'])
  })

  it('takes a conversation whose project is gone out of the archive into "Misc"', async () => {
    expect((await restoreConversation('old')).isOk).toBe(true)
    // The tree is read without another load, so restoring must have updated the store as well.
    expect(projects.treeData.find(({ label }) => label === 'Misc')?.children.map(({ key }) => key)).toEqual(['old'])
  })
})

it('remembers what was opened last and forgets deleted ones', async () => {
  const sidebar = useSidebarConversationsStore()
  // Opening "a" again moves it to the front instead of listing it twice: "a", "b a", "a b", "deep
  // a b".
  for (const id of ['a', 'b', 'a', 'deep'])
    await sidebar.noteOpened(id)
  expect(sidebar.lists).toMatchObject({ recentIds: ['deep', 'a', 'b'], lastOpenedId: 'deep' })
  await sidebar.togglePinned('b')
  await sidebar.forget(['deep', 'b'])
  // A new Pinia forces the lists to be read from the workspace, which shows that they were stored.
  setActivePinia(createPinia())
  const reopened = useSidebarConversationsStore()
  await reopened.ensureLoaded()
  // "deep" was also the one opened last, so that id is gone too. `toEqual` takes a missing and an
  // undefined property as equal.
  expect(reopened.lists).toEqual({ pinnedIds: [], recentIds: ['a'] })
})

describe('the menu of a conversation', () => {
  let actions: ReturnType<typeof useConversationNodeActions>
  let exchange: ReturnType<typeof useConversationExchange>
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/:rest(.*)*', component: {} }] })
  // Reads from the database at each call, so a test sees what is stored and not what the tree
  // holds. For a missing id it yields undefined in spite of the "!".
  const row = async (id: string) => (await db.select().from(schemaConversationTexts)).find(conversation => conversation.id === id)!
  const labels = (items: MenuItem[]) => toMenuRows(items).flatMap(({ label }) => label ?? [])

  beforeEach(() => {
    // Running inside an app context lets the composables inject the router. The exchange comes
    // first because the actions take it as an argument.
    createApp({}).use(router).runWithContext(() => {
      exchange = useConversationExchange()
      actions = useConversationNodeActions(exchange)
    })
  })

  it('offers an archived one only what it can still do', async () => {
    expect(labels(actions.getConversationMenuItems(await row('old')))).toEqual(['Rename', 'Bookmark', 'Export JSON', 'Export ZIP', 'Unarchive', 'Delete'])
  })

  it('moves to every project but its own', async () => {
    const move = actions.getConversationMenuItems(await row('deep')).find(({ label }) => label === 'Move to Project')!
    const [work] = move.items!
    // "deep" lies in "sub", so that target is disabled, while its parent "work" stays open to it.
    expect(work!.items!.map(({ label, disabled }) => [label, disabled])).toEqual([['Work', false], [undefined, undefined], ['Sub', true]])
    await actions.moveConversations([await row('deep')], 'empty')
    // "sub" has lost its only conversation and is therefore drawn without brackets.
    expect(draw(projects.treeData)).toBe('work(sub b a) empty(deep)')
    expect((await row('deep')).projectId).toBe('empty')
  })

  it('moves all that are selected', async () => {
    const selected = [await row('deep'), await row('a')]
    const items = actions.getConversationMenuItems(selected[0]!, selected)
    expect(labels(items)).toEqual(['Move to Project', 'Archive', 'Delete'])
    items[0]!.items!.at(-1)!.command!({} as never)
    // The command was started without waiting for it, so the tree is polled until both have
    // arrived.
    await vi.waitFor(() => expect(draw(projects.treeData)).toBe('work(sub b) empty(deep a)'))
  })

  it.each([
    ['without a workspace to go to', []],
    ['that fails', [{ id: 'other', name: 'Other', slug: 'other' } as WorkspaceRow]],
  ])('deletes nothing by a move %s', async (_, selectedWorkspaces) => {
    // The conversation that is to leave is handed over through this ref, not as an argument.
    exchange.leaving.value = await row('deep')
    await exchange.copyOrMove({ selectedWorkspaces, action: 'move' })
    expect(await row('deep')).toBeDefined()
    expect(draw(projects.treeData)).toBe('work(sub(deep) b a) empty')
  })

  it('renames in the tree and in the database, but not to nothing', async () => {
    Object.assign(actions.renameState, { visible: true, id: 'a', title: '  ' })
    await actions.saveRename()
    // A title of blanks leaves the dialog open with its id, so the second save below still renames
    // "a".
    expect(actions.renameState.visible).toBe(true)
    actions.renameState.title = ' New '
    await actions.saveRename()
    // The title is stored without the blanks around it, and the renamed conversation keeps its
    // place.
    expect(projects.treeData[0]!.children.map(({ label }) => label)).toEqual(['Sub', 'B', 'New'])
    expect((await row('a')).title).toBe('New')
  })
})
