/*
 * Keeps the messages of a split as a reactive tree, with the choice at each fork and the fold
 * marker, in keyed state shared by split id. Until a tree is loaded, appending gives an error and
 * lookups find nothing. Appending and updating write the row first and change the tree after it;
 * choices, folds and attachments change the state first. The current branch is read by following
 * the choices down from the root. A deletion is only mirrored here: orphans move up and the
 * choices are computed anew, but no message row is deleted.
 */
import type { MaybeRefOrGetter } from 'vue'
import type { NewMessage } from '#ui/data/conversations/messages.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { ConversationTextChatSplitRow, ConversationTextMessageRow } from '#ui/data/schema/schema.ts'
import type { AttachmentReference, ContextShieldInfo, SystemPrompt } from '#ui/data/schema/selections.ts'
import type { ActiveLineagePath, MessageNode } from './messageNode.ts'
import { computed, shallowReadonly, toRaw, toValue } from 'vue'
import { ROOT_NODE_PREFIX, SYSTEM_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { useKeyedState } from '#ui/core/keyedState.ts'
import { logDebug, logError, logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { updateConversationTextChatSplit } from '#ui/data/conversations/chatSplits.ts'
import { announceConversationsOfSplits, saveNewConversationTextMessages, updateConversationTextMessage } from '#ui/data/conversations/messages.ts'
import { parseDatabaseTimestamp, toPreciseDatabaseTimestamp } from '#ui/data/timestamps.ts'
import { buildMessageTree } from './buildMessageTree.ts'
import { activeDescendants, isPersonaComment } from './messageNode.ts'
import { compareByAge, planDeletion } from './planDeletion.ts'
import { searchInBranch } from './searchInBranch.ts'
import { findNode, lineageOf, walkTree } from './searchTree.ts'

export type SplitWithMessages = Pick<ConversationTextChatSplitRow, 'extras'> & { messages: ConversationTextMessageRow[] }
export type MessageChanges = Partial<NewMessage>

export interface TreeSource { modelInfo?: ModelInfo | null, systemPrompt?: SystemPrompt | null, conversationTextChatSplit?: SplitWithMessages | null }

const NOT_LOADED = 'Message tree is not loaded yet'

/** What a node takes over from its row after a change. */
const MIRRORED_FIELDS = [
  'content',
  'forgeContent',
  'modelInfo',
  'rtdId',
  'knowledgeStackChunksId',
  'liveContextResultsIds',
  'attachments',
  'extras',
  'contextShieldInfo',
  'toolsetsInfo',
  'responseMetricsInfo',
  'toolCallTokensUsageAggregate',
  'completionTokensUsage',
  'visibility',
] as const

/** Later than all siblings, which are ordered by time: the clock may have been set back since the last one. */
function timeOfNext(siblings: readonly MessageNode[] = []): string {
  // Without siblings the maximum is -Infinity, so the clock decides. With the latest sibling at
  // 5000 ms and the clock at 3000 ms the result is 5001.
  const earliest = Math.max(...siblings.map(({ createdAt }) => parseDatabaseTimestamp(createdAt).getTime())) + 1
  const now = Date.now()
  return toPreciseDatabaseTimestamp(new Date(earliest > now ? earliest : now))
}

/**
 * A blank id becomes null, while undefined stays undefined.
 */
const trimmedOrNull = (id: string | null | undefined) => typeof id === 'string' ? id.trim() || null : id

/** The messages of one split as a tree with the user's choice at each fork. All who name the same split share it. */
export function useMessageTree(splitId: MaybeRefOrGetter<string>) {
  // The three states are looked up at each call, so a ref or getter leads to the split that it
  // names now.
  const treeState = () => useKeyedState<MessageNode | null>(`messageTree-${toValue(splitId)}`, () => null)
  const pathState = () => useKeyedState<ActiveLineagePath | null>(`activeLineagePath-${toValue(splitId)}`, () => null)
  const foldState = () => useKeyedState<string | null>(`foldingMarkerMessageId-${toValue(splitId)}`, () => null)
  const root = () => treeState().value

  function loadedRoot(): MessageNode | null {
    if (!root())
      logWarn(NOT_LOADED)
    return root()
  }

  // Not awaited: callers go on before the row is written, and nothing here takes the state back if
  // the write fails.
  const saveExtras = (extras: NonNullable<ConversationTextChatSplitRow['extras']>) => void updateConversationTextChatSplit(toValue(splitId), { extras })

  function savePath(path: ActiveLineagePath): void {
    pathState().value = path
    saveExtras({ activeLineagePath: { ...path } })
  }

  // The id is the prefix plus the split's id. Appending knows the root by this prefix and stores
  // null as the parent of its children.
  function getSystemMessageNode({ modelInfo, systemPrompt }: { modelInfo?: ModelInfo | null, systemPrompt?: SystemPrompt | null }): MessageNode {
    return {
      id: ROOT_NODE_PREFIX + toValue(splitId),
      role: SYSTEM_ROLE,
      content: systemPrompt ?? null,
      forgeContent: null,
      children: [],
      chatSplitId: toValue(splitId),
      siblingCount: 0,
      isLeaf: false,
      branchParentId: null,
      modelInfo: modelInfo ?? null,
      extras: {},
      contextShieldInfo: null,
      rtdId: null,
      attachments: null,
      toolsetsInfo: null,
      completionTokensUsage: null,
      toolCallTokensUsageAggregate: null,
      liveContextResultsIds: null,
      createdAt: new Date().toISOString(),
      knowledgeStackChunksId: null,
      responseMetricsInfo: null,
      visibility: null,
      foldingMarkerMessageId: null,
    }
  }

  function loadMessageTree(
    { modelInfo, systemPrompt, conversationTextChatSplit: split }: TreeSource,
    { activeMessageId }: { activeMessageId?: string } = {},
  ): MessageNode | undefined {
    logDebug('Loading conversation text messages and building message tree')
    const newRoot = getSystemMessageNode({ modelInfo, systemPrompt })
    // Without a split only the bare root is set; choices and fold marker stay as they are.
    if (!split) {
      newRoot.isLeaf = true
      treeState().value = newRoot
      return undefined
    }
    pathState().value = split.extras?.activeLineagePath ?? null
    foldState().value = split.extras?.foldingMarkerMessageId ?? null
    // The stored choices stand unless an active message yields a path. There is none if no fork
    // lies above that message, and then nothing is saved.
    const path = buildMessageTree(split.messages, newRoot, activeMessageId)
    if (path)
      savePath(path)
    // Set only when the tree is complete, so that nobody sees half of it.
    treeState().value = newRoot
    if (activeMessageId)
      unfoldFor(lineageOf(activeMessageId, newRoot))
    // Read back from the state, which gives the reactive node and not the plain object built
    // above.
    return root()!
  }

  /** The tree grows only after the row is written. A new message that has siblings is followed. */
  async function appendAndSaveMessageNode(
    attributes: Omit<NewMessage, 'chatSplitId' | 'branchParentId'> & { chatSplitId?: string },
    { id: parentId }: Pick<MessageNode, 'id'>,
  ): Promise<Result<MessageNode>> {
    if (!loadedRoot())
      return Result.err(new Error(NOT_LOADED))
    // The order matters: the attributes may override split and time, but not the parent, which
    // comes after them.
    const saved = await saveNewConversationTextMessages([{
      chatSplitId: toValue(splitId),
      createdAt: timeOfNext(findNodeInTree(parentId)?.children),
      ...attributes,
      branchParentId: parentId.startsWith(ROOT_NODE_PREFIX) ? null : parentId,
      rtdId: trimmedOrNull(attributes.rtdId),
      knowledgeStackChunksId: trimmedOrNull(attributes.knowledgeStackChunksId),
    }])
    if (saved.isErr)
      return Result.err(saved.error)
    // Looked up again, because the tree may have been reloaded or the parent removed during the
    // write. The row exists even if the parent is gone by now.
    const parent = findNodeInTree(parentId)
    if (!parent)
      return Result.err(new Error('Message not found'))
    const { updatedAt, ...row } = saved.value
    // The count is taken before the push, so a third child gets 3. Its older siblings keep theirs.
    parent.children.push({
      ...row,
      branchParentId: row.branchParentId ?? parent.id,
      children: [],
      siblingCount: parent.children.length + 1,
      isLeaf: true,
      foldingMarkerMessageId: null,
    })
    parent.isLeaf = false
    // An only child needs no entry, since a missing one means index 0.
    if (parent.children.length > 1)
      setActiveLineagePathIndexForNode(parentId, parent.children.length - 1)
    // The tree's own node is reactive; the object that was added is not.
    return Result.ok(parent.children.at(-1)!)
  }

  async function updateMessageNode(id: string | undefined, changes: MessageChanges): Promise<Result<ConversationTextMessageRow> | undefined> {
    if (!id) {
      logWarn('Message id is not provided')
      return undefined
    }
    const node = findNodeInTree(id)
    if (!node) {
      logWarn('Message not found', id)
      return undefined
    }
    // The node is filled from the written row and not from `changes`, so a refused write leaves it
    // as it was.
    const updated = await updateConversationTextMessage(id, changes)
    if (updated.isErr)
      logError('Failed to update message', updated.error)
    else
      Object.assign(node, Object.fromEntries(MIRRORED_FIELDS.map(field => [field, updated.value[field]])))
    // Only a change of content is announced, and the caller does not wait for it.
    if (updated.isOk && changes.content !== undefined)
      void Result.from(() => announceConversationsOfSplits([updated.value.chatSplitId]))
    return updated
  }

  const findNodeInTree = (id: string, start = root()): MessageNode | null => findNode(id, start)

  // The result is in tree order, not in the order of `ids`; unknown ids are left out.
  function findNodesInTree(ids: readonly string[], start = root()): MessageNode[] {
    const wanted = new Set(ids)
    return start ? [...walkTree(start)].filter(({ id }) => wanted.has(id)) : []
  }

  function collectLineageMessageNodesInTree(id: string): MessageNode[] {
    const tree = loadedRoot()
    // Shallow copies without children, so setting a field on one leaves the tree alone. The next
    // node in the lineage is the reply by which `searchInBranch` decides; the last node has none.
    return tree
      ? lineageOf(id, toRaw(tree)).map((node, index, lineage) => ({ ...node, children: [], rtdId: searchInBranch(node, lineage[index + 1], node.children) }))
      : []
  }

  // Gives the root itself while there are no messages, and null while no tree is loaded.
  function recursivelyFindLeafNode(): MessageNode | null {
    const tree = root()
    return tree && (activeDescendants(tree, pathState().value).at(-1) ?? tree)
  }

  /** What the branch says last, without the comments that personas have made on it by themselves. */
  function findLastAnswer(): MessageNode | null {
    const tree = root()
    const branch = tree ? activeDescendants(tree, pathState().value) : []
    // In a branch of question, answer, prompt and comment, index 3 is a comment and index 2 stands
    // right above one, so the answer at index 1 is found.
    const isComment = (index: number) => index < branch.length && isPersonaComment(branch[index]!, branch[index - 1])
    // A comment stands below a prompt of its own, and perhaps below the persona's examples.
    return branch.findLast(({ extras }, index) => !isComment(index) && !isComment(index + 1) && !extras?.isFewShotPrompt) ?? tree
  }

  function setActiveLineagePathIndexForNode(nodeId: string, index: number): void {
    // An unchanged choice is not written again.
    if (loadedRoot() && pathState().value?.[nodeId] !== index)
      savePath({ ...pathState().value, [nodeId]: index })
  }

  /** Chooses the branches that lead to a message and unfolds what hides it. */
  function followMessage(id: string): void {
    const lineage = root() ? lineageOf(id, root()!) : []
    // Only forks on the way get an entry. The message itself has no next node in the lineage, so a
    // choice below it is kept.
    const forks = lineage.flatMap((node, index) =>
      node.children.length > 1 && lineage[index + 1] ? [[node.id, node.children.indexOf(lineage[index + 1]!)]] : [],
    )
    // A missing entry differs from 0 here, so even the first child is then written down.
    if (forks.some(([forkId, index]) => pathState().value?.[forkId!] !== index))
      savePath({ ...pathState().value, ...Object.fromEntries(forks) })
    unfoldFor(lineage)
  }

  function unfoldFor(lineage: readonly MessageNode[]): void {
    // A message at or below the marker leaves the fold in place; one above it or in another branch
    // lifts it. An unknown message has an empty lineage and changes nothing.
    if (lineage.length > 0 && foldState().value && !lineage.some(node => node.id === foldState().value))
      markMessageNodeAsFoldingNode(null)
  }

  function markMessageNodeAsFoldingNode(id: string | null): void {
    foldState().value = id
    saveExtras({ foldingMarkerMessageId: id })
  }

  /** Closes the gaps that deleted messages leave: what hangs below one moves up to the nearest that stays. */
  function updateTreeOnMessageDeletion(deletedIds: ReadonlySet<string>): void {
    const tree = root()
    if (!tree)
      return
    // Planned before anything moves, because the choices are indexes into the old lists of
    // children.
    const { orphans, path } = planDeletion(tree, pathState().value, deletedIds)
    // A copy: the tree changes under the walk.
    for (const node of [...walkTree(tree)]) {
      // The map is keyed by node object, so the plan and this walk must both start from the same
      // reactive root.
      const moved = orphans.get(node) ?? []
      if (moved.length === 0 && !node.children.some(({ id }) => deletedIds.has(id)))
        continue
      moved.forEach(child => child.branchParentId = node.id)
      // Sorted as the rows come back from the database, so that the saved indexes still fit after
      // a reload.
      node.children = [...node.children.filter(({ id }) => !deletedIds.has(id)), ...moved].sort(compareByAge)
      node.isLeaf = node.children.length === 0
    }
    // Replaces the whole path, which also drops entries of forks that no longer exist.
    savePath(path)
  }

  async function updateMessageAttachments({ messageId, attachments }: { messageId: string, attachments?: AttachmentReference[] | null }): Promise<void> {
    const node = findNodeInTree(messageId)
    if (!node)
      return logWarn('Message not found', messageId)
    // Shown at once, before the row is written.
    node.attachments = attachments ?? null
    await updateConversationTextMessage(messageId, { attachments: node.attachments })
  }

  // Changes only the loaded nodes; no row is written here.
  function removeAttachmentIdsFromTree(ids: readonly string[]): void {
    for (const node of root() ? walkTree(root()!) : []) {
      if (node.attachments?.some(({ id }) => ids.includes(id)))
        node.attachments = node.attachments.filter(({ id }) => !ids.includes(id))
    }
  }

  return {
    messageTree: computed(root),
    activeLineagePath: computed(() => shallowReadonly(pathState().value ?? {})),
    foldingMarkerMessageId: computed(() => foldState().value),
    getSystemMessageNode,
    loadMessageTree,
    appendAndSaveMessageNode,
    updateMessageNode,
    findNodeInTree,
    findNodesInTree,
    collectLineageMessageNodesInTree,
    recursivelyFindLeafNode,
    findLastAnswer,
    setActiveLineagePathIndexForNode,
    updateTreeOnMessageDeletion,
    updateMessageAttachments,
    updateContextShieldPayload: (id: string, contextShieldInfo: ContextShieldInfo) => updateConversationTextMessage(id, { contextShieldInfo }),
    removeAttachmentIdsFromTree,
    markMessageNodeAsFoldingNode,
    followMessage,
  }
}

/** The root stands for the split's system prompt and changes with it. */
export function setSystemPromptOfTree(splitId: string, systemPrompt: SystemPrompt | null): void {
  // The key must be the same as in `useMessageTree`, or this would reach a state of its own. If no
  // tree is loaded, nothing changes.
  const tree = useKeyedState<MessageNode | null>(`messageTree-${splitId}`, () => null)
  if (tree.value)
    tree.value.content = systemPrompt
}
