import type { KnowledgeStackItem, KnowledgeStackItemStatus, KnowledgeStackWatchMode } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { ITEM_LISTS } from './knowledgeStacks.ts'
import { hasClassicStore } from './nextGenMarker.ts'

export type KnowledgeStackIndexState
  = | 'new'
    | 'ready'
    | 'classic'
    | 'classicMigrationBlocked'
    | 'sourceUnavailable'
    | 'needsIndex'
    | 'empty'
    | 'noSearchableContent'

/** `storagePath` leads to the stack's own copy of the source. */
type StoredItem = KnowledgeStackItem & { watchMode?: KnowledgeStackWatchMode, storagePath?: string, lockAfter?: KnowledgeStackItemStatus }

const SETTLED = ['completed', 'lockedTemporary', 'lockedPermanent']
export const needsProcessing = ({ processingStatus }: KnowledgeStackItem): boolean => !SETTLED.includes(processingStatus)

export const isLocked = ({ processingStatus }: KnowledgeStackItem): boolean => processingStatus === 'lockedTemporary' || processingStatus === 'lockedPermanent'

export const itemsOf = (stack: KnowledgeStackRow): StoredItem[] => ITEM_LISTS.flatMap(list => (stack[list] ?? []) as StoredItem[])

const isSet = (flag: unknown) => flag === true || flag === 'true' || flag === 1
const isCount = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value) && value >= 0

/** Whether the sources were left elsewhere. Older versions noted that only with the sources themselves. */
function isSourceElsewhere({ files, folders }: KnowledgeStackRow) {
  return Boolean(
    folders?.some(folder => (folder as { isImported?: unknown }).isImported)
    || files?.some(({ processingStatus, path, name, storagePath, opfsPath }) =>
      processingStatus === 'lockedPermanent' && (!path || path === name) && !storagePath && !opfsPath,
    ),
  )
}

/** Whether a stack came with its chunks and without its sources: it can be searched, but never made anew. */
export const isProtected = (stack: KnowledgeStackRow): boolean => isSet(stack.extras?.hasProtectedContent) || isSourceElsewhere(stack)

export const DIMENSION_MISMATCH = 'Embedding dimension mismatch for compose run.'

/** Why a stack's index no longer serves, if so. */
export function reasonForRebuild({ extras, vectorInfo, composeSettings }: KnowledgeStackRow): 'otherModel' | 'otherVectors' | 'lostIndex' | undefined {
  const { message } = (extras?.processingError as { lastError?: { message?: unknown } } | undefined)?.lastError ?? {}
  const { embeddingModel: id, embeddingProviderId: providerId } = vectorInfo ?? {}
  const model = composeSettings?.embeddingModel
  if ((id && id !== model?.id) || (providerId && providerId !== model?.providerId))
    return 'otherModel'
  if (typeof message === 'string' && message.startsWith(DIMENSION_MISMATCH))
    return 'otherVectors'
  return isSet(extras?.embeddingIndexNeedsRebuild) ? 'lostIndex' : undefined
}

/** Why a protected stack stays without an index. With the embedding model that made its index, that one serves again. */
export function whyNotRebuilt(stack: KnowledgeStackRow): string {
  return t(`knowledgeStack.problems.${reasonForRebuild(stack) === 'otherModel' ? 'protectedModel' : 'protectedSources'}`)
}

/** Notes that the index has to be made anew; the next one takes the note away. */
export const withLostIndex = (extras: KnowledgeStackRow['extras']): KnowledgeStackRow['extras'] => ({ ...extras, embeddingIndexNeedsRebuild: true })

export const needsEmbeddingIndexRebuild = (stack: KnowledgeStackRow): boolean => reasonForRebuild(stack) !== undefined

export function countSearchableChunks({ vectorInfo, extras, composeStats }: KnowledgeStackRow): number {
  if (isCount(vectorInfo?.totalChunks))
    return vectorInfo.totalChunks
  if (isSet(extras?.composeStatsInvalid))
    return 0
  return Object.values(composeStats?.breakdown ?? {}).map(entry => entry?.availableChunks ?? entry?.totalChunks).filter(isCount).reduce(
    (sum, count) => sum + count,
    0,
  )
}

/** What can be done with a stack now. */
export function getKnowledgeStackIndexState(stack?: KnowledgeStackRow | null): KnowledgeStackIndexState {
  if (!stack?.id)
    return 'new'
  if (hasClassicStore(stack))
    return !isProtected(stack) ? 'classic' : stack.source === 'ootb' && countSearchableChunks(stack) > 0 ? 'ready' : 'classicMigrationBlocked'
  if (needsEmbeddingIndexRebuild(stack))
    return isProtected(stack) ? 'sourceUnavailable' : 'needsIndex'
  // What was composed of a source is found, though its changes are ignored.
  const active = itemsOf(stack).filter(item => !item.ignored && (item.watchMode !== 'ignore' || item.lockAfter || !needsProcessing(item)))
  if (isSet(stack.extras?.composeStatsInvalid) && active.length === 0)
    return 'empty'
  if (countSearchableChunks(stack) > 0)
    return 'ready'
  if (active.length === 0)
    return 'empty'
  if (isProtected(stack))
    return 'sourceUnavailable'
  return active.some(needsProcessing) ? 'needsIndex' : 'noSearchableContent'
}

/** Whether chats can find anything in a stack. One of an older version is searched as it is, whatever has become of its last compose. */
export function isSearchable(stack: KnowledgeStackRow): boolean {
  return hasClassicStore(stack)
    ? ['completed', 'needsReprocessing'].includes(stack.status ?? '') || countSearchableChunks(stack) > 0
    : getKnowledgeStackIndexState(stack) === 'ready'
}

/** Whether a stack follows its sources by itself. */
export function hasWatchDrivenItems(
  { files, folders, conversations, conversationProjects }: Pick<KnowledgeStackRow, 'files' | 'folders' | 'conversations' | 'conversationProjects'>,
): boolean {
  return Boolean(files?.some(({ ignored, loadMode }) => !ignored && loadMode === 'sync')
    || folders?.some(({ watchMode }) => watchMode === 'watchCompose')
    || [...conversations ?? [], ...conversationProjects ?? []].some(({ ignored, watchMode }) => !ignored && watchMode === 'watchCompose'))
}
