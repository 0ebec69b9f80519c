import type { KnowledgeStackConversation, KnowledgeStackFile, KnowledgeStackFolderItem, KnowledgeStackItem, KnowledgeStackProject, KnowledgeStackWatchMode, KnowledgeStackWebLink } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { ItemList } from '../records/knowledgeStacks.ts'
import type { FileFailure } from '../records/processingErrors.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { fetchConversationTextById } from '#ui/data/conversations/conversationTexts.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { parseDatabaseTimestamp } from '#ui/data/timestamps.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { listDocumentsOfItems } from '../composing/itemDocument.ts'
import { listProjectMembers } from '../composing/projectMembers.ts'
import { composableItemsOf } from '../composing/queuedItems.ts'
import { needsProcessing } from '../records/indexState.ts'
import { hasClassicStore } from '../records/nextGenMarker.ts'
import { isArchived } from '../records/stackMarks.ts'
import { isAtRest } from '../records/usersPause.ts'
import { countMessages } from '../sources/conversationSources.ts'
import { addFinished, findIgnoreRules, listFolderFileItems, planFolder, readFolderManifest } from '../sources/folderFiles.ts'
import { hasPageChanged } from '../sources/linkSources.ts'

export type WatchedItem = KnowledgeStackItem & {
  loadMode?: string
  watchMode?: KnowledgeStackWatchMode
  path?: string
  opfsPath?: string | null
  conversationId?: string
  projectId?: string
}

/** The kinds of sources that a stack can follow. */
export const FOLLOWED_LISTS = ['files', 'folders', 'conversations', 'conversationProjects'] as const satisfies readonly ItemList[]
export type FollowedList = typeof FOLLOWED_LISTS[number]

/** The kinds of sources that are compared when the user asks for it. Nobody reads web pages unasked. */
export const COMPARED_LISTS = [...FOLLOWED_LISTS, 'webLinks'] as const
type ComparedList = typeof COMPARED_LISTS[number]

/** Whether a stack follows its sources: one that is archived or at rest does not. */
export const isFollowing = (stack: KnowledgeStackRow) => !isArchived(stack) && !isAtRest(stack)

function isFollowed(list: ComparedList, { ignored, processingStatus, loadMode, watchMode }: WatchedItem): boolean {
  const isFree = !ignored && processingStatus !== 'lockedTemporary' && processingStatus !== 'lockedPermanent'
  return isFree && (list === 'files' ? loadMode === 'sync' : watchMode === 'watchReprocess' || watchMode === 'watchCompose')
}

export function followedItemsOf(stack: KnowledgeStackRow, list: ComparedList): WatchedItem[] {
  return composableItemsOf(stack, list).filter(item => isFollowed(list, item))
}

/** The sources to compare when the user composes, also those that nobody watches. */
export function comparedItemsOf(stack: KnowledgeStackRow, list: ComparedList): WatchedItem[] {
  // A file of an older version may have a copy; then the copy counts.
  return (composableItemsOf(stack, list) as WatchedItem[]).filter(({ processingStatus, opfsPath, loadMode = opfsPath ? 'static' : 'dynamic', watchMode }) =>
    processingStatus === 'completed' && loadMode !== 'static' && watchMode !== 'ignore')
}

/** A conversation is read when the reply that it waits for is whole; its end is a change of its own. */
const isStreaming = (conversationId: string) => Boolean(useConversationTextProjectsStore().streamingSplitIds[conversationId]?.length)

/** What is no longer as the stack has read it. Folders and projects tell how many of their members. */
export interface SourceChange {
  members?: { added: number, changed: number, removed: number }
  /** The source has failed just as it is now: it is worth another try, but no news. */
  isKnown?: boolean
}

function hasFailedSince({ error }: KnowledgeStackItem, changedAt: number | null | undefined) {
  return error !== undefined && (changedAt ?? 0) <= Date.parse(error.timestamp)
}

async function findFileChange(file: KnowledgeStackFile): Promise<SourceChange | undefined> {
  const { path, size, lastModifiedAt } = file
  const info = await requireDesktopApi().sendAndReceive('knowledgeStackV2:fetchFileInfo', path)
  if (info.error)
    throw new Error(info.message)
  const modifiedAt = info.mtimeMs ? new Date(info.mtimeMs).toISOString() : undefined
  const hasChanged = info.size !== size || Boolean(lastModifiedAt && modifiedAt && modifiedAt !== lastModifiedAt)
  return hasChanged ? { isKnown: hasFailedSince(file, info.mtimeMs) } : undefined
}

async function findConversationChange(item: KnowledgeStackConversation): Promise<SourceChange | undefined> {
  const { conversationId, lastActivityAt, messageCount } = item
  const conversation = isStreaming(conversationId) ? undefined : (await fetchConversationTextById(conversationId)).unwrap()
  if (!conversation || conversation.archivedAt)
    return undefined
  const hasChanged = conversation.lastActivityAt !== lastActivityAt
    || (messageCount !== undefined && messageCount !== (await countMessages([conversationId]))(conversationId))
  return hasChanged ? { isKnown: hasFailedSince(item, parseDatabaseTimestamp(conversation.lastActivityAt ?? '').getTime()) } : undefined
}

const changedAt = ({ lastModifiedAt = '' }: KnowledgeStackFile) => parseDatabaseTimestamp(lastModifiedAt.replace('Z', '')).getTime()

/** A member as it was when it failed. Earlier versions did not note that: a member that is older than its failure counts as unchanged. */
function readFailedSource({ source, timestamp }: FileFailure, member: KnowledgeStackFile | undefined): FileFailure['source'] {
  if (source || !member?.lastModifiedAt || changedAt(member) > Date.parse(timestamp))
    return source
  return { itemId: member.id, size: member.size ?? 0, modifiedAt: member.lastModifiedAt }
}

async function findChangedMembers(
  stack: KnowledgeStackRow,
  item: WatchedItem,
  path: string,
  list: () => Promise<KnowledgeStackFile[] | undefined>,
): Promise<SourceChange | undefined> {
  const workspaceSlug = useWorkspacesStore().activeWorkspace?.slug
  const manifest = workspaceSlug ? await readFolderManifest({ workspaceSlug, knowledgeStackId: stack.id, folderId: item.id }, path) : undefined
  const isNoted = manifest !== undefined && Object.keys(manifest.completed).length > 0
  const hasFailed = item.processingStatus === 'error'
  // A folder or project that was never composed cannot be out of date.
  if (!manifest || (!isNoted && !hasFailed && needsProcessing(item)))
    return undefined
  const members = await list()
  // The folder had files, so its disk is away.
  if (!members && isNoted)
    throw new Error(t('knowledgeStack.problems.emptyFolder'))
  if (!members)
    return undefined
  // The folder was empty, or its manifest is lost: then the store tells what was read.
  if (!isNoted)
    addFinished({ ...manifest, begunAt: new Date(0).toISOString() }, members, await listDocumentsOfItems(stack.id, [item]))
  const failedFiles = item.error?.context?.failedFiles as FileFailure[] | undefined ?? []
  const membersByPath = new Map(members.map(member => [member.path, member]))
  const failed = Object.fromEntries(failedFiles.flatMap((failure) => {
    const source = readFailedSource(failure, membersByPath.get(failure.path))
    return source ? [[failure.path, source]] : []
  }))
  const completed = { ...manifest.completed, ...failed }
  // What a paused run has never reached is no news.
  const { ks2ComposePauseReason, ks2ComposeResume } = stack.extras ?? {}
  const pausedAt = ks2ComposePauseReason && needsProcessing(item)
    ? Date.parse((ks2ComposeResume as { interruptedAt?: string } | undefined)?.interruptedAt ?? '')
    : -Infinity
  const reached = members.filter(member => completed[member.path] || !(changedAt(member) <= pausedAt))
  const { toCompose, removed, added, changed } = planFolder({ ...manifest, completed }, reached)
  if (removed.length > 0 || toCompose.some(member => !isStreaming(member.path)))
    return { members: { added: added.length, changed: changed.length, removed: removed.length } }
  return hasFailed || reached.length < members.length ? { isKnown: true } : undefined
}

/** Compares a source with what the stack has read of it. */
export async function findSourceChange(
  stack: KnowledgeStackRow,
  list: ComparedList,
  item: WatchedItem,
  signal?: AbortSignal,
): Promise<SourceChange | undefined> {
  switch (list) {
    case 'files':
      // Before its first compose a file's size may be unknown. In an older stack it is compared all the same, since such a stack is only composed automatically.
      return item.processingStatus !== 'pending' || hasClassicStore(stack) ? findFileChange(item as KnowledgeStackFile) : undefined
    case 'folders':
      return findChangedMembers(
        stack,
        item,
        item.path!,
        async () => listFolderFileItems(stack.id, item as KnowledgeStackFolderItem, await findIgnoreRules(stack.folderId)),
      )
    case 'conversations':
      return findConversationChange(item as KnowledgeStackConversation)
    case 'conversationProjects':
      return findChangedMembers(stack, item, item.projectId!, async () => await listProjectMembers(item as KnowledgeStackProject) ?? [])
    case 'webLinks':
      return await hasPageChanged(item as KnowledgeStackWebLink, signal) ? {} : undefined
  }
}
