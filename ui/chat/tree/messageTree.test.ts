/*
 * Runs the message tree against a test workspace database: messages are appended through the tree,
 * then the tree is often rebuilt from the stored rows and compared. Each test begins with
 * conversation `c`, its split `s` and a loaded tree without messages, because `add` needs a root
 * to hang them under. The tests compare nested outlines of the texts, lineages or the followed
 * leaf.
 */
import type { MessageNode } from './messageNode.ts'
import { useEventBus } from '@vueuse/core'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { ROOT_NODE_PREFIX } from '#ui/core/conversations/messageRoles.ts'
import { clearKeyedState } from '#ui/core/keyedState.ts'
import { Result } from '#ui/core/result.ts'
import { findConversationTextChatSplitWithMessagesById, saveConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'
import { createNewConversationText } from '#ui/data/conversations/conversationTexts.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { updateConversationTextMessage } from '#ui/data/conversations/messages.ts'
import { useMessageTree } from './useMessageTree.ts'

let tree: ReturnType<typeof useMessageTree>
const ROOT = `${ROOT_NODE_PREFIX}s`

beforeEach(async () => {
  for (const level of ['debug', 'info', 'warn'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  await openTestWorkspaceDb()
  // Keyed state is shared by name, so the tree, choices and fold of the previous test have to go
  // first.
  clearKeyedState('messageTree-s', 'activeLineagePath-s', 'foldingMarkerMessageId-s')
  await Result.orThrow(createNewConversationText({ id: 'c', title: 'Test' }))
  await Result.orThrow(saveConversationTextChatSplit([{ id: 's', conversationId: 'c' }]))
  tree = useMessageTree('s')
  tree.loadMessageTree({ conversationTextChatSplit: { extras: null, messages: [] } })
})

async function add(text: string, parent: MessageNode = tree.messageTree.value!): Promise<MessageNode> {
  return (await tree.appendAndSaveMessageNode({ role: 'user', content: [{ type: 'text', text }] }, parent)).unwrap()
}

/**
 * Builds a new tree from the rows. Nodes taken before it are no longer part of the tree, but their
 * ids still match.
 */
async function reload(activeMessageId?: string): Promise<void> {
  const split = (await findConversationTextChatSplitWithMessagesById('s')).unwrap()!
  tree.loadMessageTree({ conversationTextChatSplit: split }, { activeMessageId })
}

/**
 * A message with replies becomes an object and a leaf its bare text, as in `{ a: ['a1'] }`.
 */
const outline = ({ content, children }: MessageNode): unknown => children.length > 0 ? { [getMessageContentText(content)]: children.map(outline) } : getMessageContentText(content)
const textOfLeaf = () => getMessageContentText(tree.recursivelyFindLeafNode()!.content)

it('comes back from the database with its branches in order and the choices that were made', async () => {
  const a = await add('a')
  const b = await add('b')
  await add('a1', a)
  const b1 = await add('b1', b)
  await add('b2', b)
  // Adding `b2` had made it the followed child of `b`; index 0 goes back to `b1`. The root keeps
  // 1, which `add('b')` had set.
  tree.setActiveLineagePathIndexForNode(b.id, 0)
  // The choices are saved without being awaited, so the row may lag behind the tree.
  await vi.waitFor(async () => expect((await findConversationTextChatSplitWithMessagesById('s')).unwrap()!.extras?.activeLineagePath).toEqual({ [ROOT]: 1, [b.id]: 0 }))

  await reload()
  expect(tree.messageTree.value!.children.map(outline)).toEqual([{ a: ['a1'] }, { b: ['b1', 'b2'] }])
  expect(textOfLeaf()).toBe('b1')

  // Only forks on the way to `a` get an entry, and this path replaces the stored one, so the
  // choice made at `b` is gone.
  await reload(a.id)
  expect(tree.activeLineagePath.value).toEqual({ [ROOT]: 0 })
  expect(tree.collectLineageMessageNodesInTree(b1.id).map(({ id }) => id)).toEqual([ROOT, b.id, b1.id])
})

it('leaves out of a branch what was searched for another reply', async () => {
  const prompt = await add('Hi')
  const [plain, searched] = [await add('a', prompt), await add('b', prompt)]
  for (const reply of [plain, searched])
    reply.role = 'assistant'
  prompt.rtdId = searched.rtdId = 'search'
  const searchesAbove = ({ id }: MessageNode) => tree.collectLineageMessageNodesInTree(id).map(({ rtdId }) => rtdId)
  // The prompt's search is left out above `plain`, because its other reply carries it. It shows
  // above `searched`, and also when the lineage ends at the prompt.
  expect([plain, searched, prompt].map(searchesAbove)).toEqual([[null, null, null], [null, 'search', 'search'], [null, 'search']])
})

it('keeps its branches in order when the clock was set back', async () => {
  const a = await add('a')
  await add('old', a)
  // Only `Date` is faked, so real timers go on. The clock now stands an hour before `old`, and the
  // order holds only if new times are counted from the latest sibling.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 3_600_000 })
  onTestFinished(() => void vi.useRealTimers())
  await add('new', a)
  await add('newest', a)
  await reload()
  expect(tree.messageTree.value!.children.map(outline)).toEqual([{ a: ['old', 'new', 'newest'] }])
})

it('opens with the message that was looked for, also when it was folded away', async () => {
  const first = await add('first')
  const second = await add('second', first)
  tree.markMessageNodeAsFoldingNode(second.id)
  await vi.waitFor(async () => expect((await findConversationTextChatSplitWithMessagesById('s')).unwrap()!.extras?.foldingMarkerMessageId).toBe(second.id))
  // The lineage of `second` contains the marker, so the fold stays. That of `first` ends above it,
  // which lifts the fold.
  await reload(second.id)
  expect(tree.foldingMarkerMessageId.value).toBe(second.id)
  await reload(first.id)
  expect(tree.foldingMarkerMessageId.value).toBeNull()
})

it('tells who follows its conversation that a message was corrected', async () => {
  const told: string[] = []
  onTestFinished(useEventBus(BUS_MESSAGES.CONVERSATION_UPDATED).on(({ conversationId }) => void told.push(conversationId)))
  const { id } = await add('900 euros')
  // Adding a message is announced too. Waiting for that here keeps it apart from the announcement
  // of the correction.
  await vi.waitFor(() => expect(told).toEqual(['c']))
  await tree.updateMessageNode(id, { content: [{ type: 'text', text: '950 euros' }] })
  await vi.waitFor(() => expect(told).toEqual(['c', 'c']))
})

it('closes the gaps that deleted messages leave', async () => {
  const a = await add('a')
  const gone = await add('gone', a)
  await add('x', gone)
  const alsoGone = await add('also gone', gone)
  await add('y', alsoGone)
  const last = await add('last', a)
  tree.setActiveLineagePathIndexForNode(a.id, 1)
  // `x` and `y` move up to `a` and are older than `last`, so the index of the followed message
  // goes from 1 to 2.
  tree.updateTreeOnMessageDeletion(new Set([gone.id, alsoGone.id]))
  expect(outline(tree.messageTree.value!.children[0]!)).toEqual({ a: ['x', 'y', 'last'] })
  expect(textOfLeaf()).toBe('last')
  // No sibling comes after `last`, so the choice falls to the last one that stays.
  tree.updateTreeOnMessageDeletion(new Set([last.id]))
  expect(textOfLeaf()).toBe('y')
})

it('does not change when the database refuses', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const a = await add('a')
  // The given `chatSplitId` overrides the tree's own. There is no split `none`, so the write
  // fails.
  expect((await tree.appendAndSaveMessageNode({ role: 'user', chatSplitId: 'none', content: [] }, a)).isErr).toBe(true)
  expect(a.children).toEqual([])
  clearKeyedState('messageTree-s')
  expect(await tree.appendAndSaveMessageNode({ role: 'user' }, a)).toMatchObject({ error: { message: 'Message tree is not loaded yet' } })
})

it('shows messages whose parents form a ring', async () => {
  const a = await add('a')
  const b = await add('b', a)
  await add('c', b)
  // Now `a` and `b` are each other's parents. The walk from `a` comes back to `a`, which is then
  // hung under the root.
  await Result.orThrow(updateConversationTextMessage(a.id, { branchParentId: b.id }))
  await reload()
  expect(tree.messageTree.value!.children.map(outline)).toEqual([{ a: [{ b: ['c'] }] }])
})
