/*
 * Turns whatever was thrown while composing into an error that can be kept with its item, and
 * gathers the kept errors of a stack for display. Collecting walks the lists in composing order,
 * adds the files that failed inside a folder, and sorts by time. Counting and grouping share a
 * narrower set, in which only queued items remain and a folder gives way to its own failed files.
 */
import type { KnowledgeStackFolderItem, KnowledgeStackItem, KnowledgeStackProcessingError } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { FileAsRead } from '../sources/folderFiles.ts'
import type { ItemList } from './knowledgeStacks.ts'
import { UnreadableFile } from '#ui/context/reading/unreadableFile.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { isQueued } from '../composing/queuedItems.ts'
import { isTransientEmbeddingTransportError } from '../embedding/transportErrors.ts'
import { ITEM_LISTS } from './knowledgeStacks.ts'

/** One item that could not be composed, as the screens list it. */
export interface KnowledgeStackItemError {
  itemType: string
  itemId: string
  itemName: string
  message: string
  timestamp: string
  path?: string
  context?: Record<string, unknown>
  stack?: string
}

export interface FileFailure {
  path: string
  name: string
  message: string
  timestamp: string
  context?: Record<string, unknown>
  /** The file as it was when it failed; earlier versions did not note that. */
  source?: FileAsRead
}

/** How errors name the kind of their source. */
export const ITEM_TYPES: Record<ItemList, string> = {
  files: 'file',
  folders: 'folder',
  notes: 'note',
  youTubeLinks: 'youTubeLink',
  webLinks: 'webLink',
  conversations: 'conversation',
  conversationProjects: 'conversationProject',
}

export function buildProcessingError(itemId: string, itemType: string, stage: string, thrown: unknown): KnowledgeStackProcessingError {
  // Anything can be thrown, so a bare string is wrapped first; the lines below rely on `message`
  // and `stack`.
  const error = thrown instanceof Error ? thrown : new Error(String(thrown))
  const original = error instanceof UnreadableFile ? t(`attachments.unreadable.${error.reason}`) : error.message || 'Unknown processing error'
  // A missing model is known only by this piece of the error's text. It counts as unreachable too,
  // so the original message and the recovery advice go into the context while the user reads the
  // translated text.
  const isModelMissing = error.message.includes('transformers cache')
  const isUnreachable = isModelMissing || isTransientEmbeddingTransportError(error)
  return {
    message: isModelMissing
      ? t('knowledgeStack.compose.modelNotFetched')
      : isUnreachable
        ? t('knowledgeStack.problems.serviceUnreachable', { reason: original })
        : original,
    timestamp: new Date().toISOString(),
    stack: error.stack,
    context: {
      itemId,
      itemType,
      stage,
      ...isUnreachable && { originalErrorMessage: original, recoveryAction: 'Restore the embedding service and compose again.' },
    },
  }
}

interface NamedItem extends KnowledgeStackItem {
  name?: string
  title?: string
  url?: string
  path?: string
  storagePath?: string
  conversationId?: string
  projectId?: string | null
}

/**
 * `||` passes over empty strings as well, so an item with a blank title is still named by its path
 * or address, and in the end by its id.
 */
export function nameOfItem({ name, title, path, url, conversationId, projectId, id }: NamedItem): string {
  return name || title || path || url || conversationId || projectId || id
}

/** Every item of a stack that failed, and every file of a failed folder; the latest first. */
export function collectKnowledgeStackItemErrors(stack: Partial<Pick<KnowledgeStackRow, ItemList>>): KnowledgeStackItemError[] {
  const errors = ITEM_LISTS.flatMap(list =>
    ((stack[list] ?? []) as NamedItem[]).filter(({ processingStatus }) => processingStatus === 'error').flatMap((item): KnowledgeStackItemError[] => {
      // An item may be marked as failed without a stored error. It is listed all the same, and its
      // empty timestamp puts it behind the dated ones.
      const { message = 'Unknown processing error', timestamp = '', context, stack } = item.error ?? {}
      const own = {
        itemType: ITEM_TYPES[list],
        itemId: item.id,
        itemName: nameOfItem(item),
        message,
        timestamp,
        context,
        stack,
        path: (item.path ?? item.storagePath)?.trim() || undefined,
      }
      // Failed files have no items of their own: they are kept in the context of their folder's
      // error, and get an id joined from both, such as `f1::a/b.txt`.
      const files = list === 'folders' ? (item as KnowledgeStackFolderItem).error?.context?.failedFiles as FileFailure[] | undefined : undefined
      return [
        own,
        ...(files ?? []).map(file => ({
          ...file,
          timestamp: file.timestamp ?? timestamp,
          itemType: 'file',
          itemId: `${item.id}::${file.path}`,
          itemName: file.name,
        })),
      ]
    }),
  )
  // The timestamps built above are ISO strings, whose order as text is their order in time.
  return errors.toSorted((a, b) => b.timestamp.localeCompare(a.timestamp))
}

/** Failures that another compose could mend. A folder is left out when failures of its files are listed. */
function collectFailures(stack: Parameters<typeof collectKnowledgeStackItemErrors>[0]): KnowledgeStackItemError[] {
  const errors = collectKnowledgeStackItemErrors(Object.fromEntries(ITEM_LISTS.map(list => [list, stack[list]?.filter(isQueued)])))
  // The part before `::` is the folder's id: `f1::a/b.txt` takes the folder `f1` out of the
  // result, while a folder that failed as a whole stays in.
  const folders = new Set(errors.filter(({ itemType, itemId }) => itemType === 'file' && itemId.includes('::')).map(({ itemId }) => itemId.split('::')[0]))
  return errors.filter(({ itemType, itemId }) => itemType !== 'folder' || !folders.has(itemId))
}

export const countFailedItems = (stack: Parameters<typeof collectFailures>[0]): number => collectFailures(stack).length

/** A thousand files mostly fail for one reason. What most have in common comes first. */
export function groupFailuresByReason(stack: Parameters<typeof collectFailures>[0]): { message: string, failures: KnowledgeStackItemError[] }[] {
  const groups = Map.groupBy(collectFailures(stack), ({ message }) => message)
  // The sort is stable and the groups arise in the order of the failures, so of two groups of
  // equal size the one with the latest failure comes first.
  return [...groups].map(([message, failures]) => ({ message, failures })).toSorted((a, b) => b.failures.length - a.failures.length)
}
