import type { FolderContentsNode } from '#shared/channels/knowledgeSources.ts'
import type { KnowledgeStackDocumentSummary } from '#shared/channels/knowledgeStore.ts'
import type { KnowledgeStackFile, KnowledgeStackFolderItem } from '#ui/data/schema/knowledgeRecords.ts'
import type { FileFailure } from '../records/processingErrors.ts'
import { CLOSED_FOLDER } from '#shared/channels/knowledgeSources.ts'
import { isRunningAsApp, requireDesktopApi } from '#ui/core/desktop.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { foldersAbove } from '#ui/data/folderTree.ts'
import { isBelow } from '../composing/itemDocument.ts'
import { fetchKnowledgeStackFolders } from '../records/knowledgeStacks.ts'
import { DEFAULT_IGNORE_RULES } from './defaultIgnoreRules.ts'

interface StackFolder { workspaceSlug: string, knowledgeStackId: string, folderId: string }

/** A file as it was when it was read. */
export interface FileAsRead { itemId: string, size: number, modifiedAt: string }

/** What of a folder is in the store: each file as it was when its chunks were made. */
export interface FolderManifest {
  folderPath: string
  /** Chunks that the store got before this time do not count. */
  begunAt: string
  completed: Record<string, FileAsRead & {
    lastCompletedPage?: number
    /** Why a file that was read to its end is not in the store: a scan without text. */
    failure?: FileFailure
  }>
}

/** The id depends on the place alone, so that a changed file replaces its old self. */
export async function idOfFile(knowledgeStackId: string, folderId: string, path: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(`${knowledgeStackId}\0${folderId}\0${path}`))
  return new Uint8Array(digest).toHex().slice(0, 32)
}

function* walk(nodes: readonly FolderContentsNode[]): Generator<Exclude<FolderContentsNode, { children: unknown }>> {
  for (const node of nodes) {
    if (node.ignored)
      continue
    if ('children' in node)
      yield* walk(node.children)
    else
      yield node
  }
}

/** Whether a folder holds no files, not even such as rules leave out. */
const isEmpty = (nodes: readonly FolderContentsNode[]): boolean => nodes.every(node => 'children' in node && !node.ignored && isEmpty(node.children))

/** Nothing when the folder is empty: the place of a disk that is not connected looks like that. */
export async function listFolderFileItems(
  knowledgeStackId: string,
  folder: KnowledgeStackFolderItem,
  ignoreRules = DEFAULT_IGNORE_RULES,
): Promise<KnowledgeStackFile[] | undefined> {
  const contents = isRunningAsApp ? await requireDesktopApi().sendAndReceive('knowledgeStackV2:getFolderContents', folder.path, ignoreRules) : []
  if (isEmpty(contents))
    return undefined
  return Promise.all([...walk(contents)].map(async ({ path, name, mimeType, size = 0, mtimeMs }) => ({
    id: await idOfFile(knowledgeStackId, folder.id, path),
    path,
    name,
    size,
    type: mimeType,
    lastModifiedAt: new Date(mtimeMs ?? Date.now()).toISOString(),
    processingStatus: 'pending' as const,
    loadMode: 'dynamic' as const,
    sourceFolderId: folder.id,
    sourceFolderPath: folder.path,
  })))
}

export async function readFolderManifest(of: StackFolder, folderPath: string): Promise<FolderManifest> {
  const answer = await requireDesktopApi().sendAndReceive('knowledgeStackV2:readFolderManifest', of)
  if (answer.error)
    logWarn('[ks2] folder manifest read failed', answer.message)
  const manifest = answer.error ? undefined : tryParseJson(answer.content) as FolderManifest | undefined
  // The manifest of another path says nothing about this folder.
  return { folderPath, begunAt: new Date().toISOString(), completed: {}, ...manifest?.folderPath === folderPath && manifest }
}

/** A manifest is written every few seconds. What was finished since, before the program was killed, is known to the store alone. */
export function addFinished(
  { begunAt, completed }: FolderManifest,
  members: readonly KnowledgeStackFile[],
  documents: readonly KnowledgeStackDocumentSummary[],
): void {
  // The store knows the time by the second, and a hundred files may be finished in one.
  const begun = new Date(begunAt).setMilliseconds(0)
  const finished = new Map(
    documents.filter(({ isWhole, createdAt }) => isWhole && createdAt.getTime() >= begun).map(({ itemId, documentMetadata }) => [itemId, documentMetadata]),
  )
  for (const { id: itemId, path, size = 0, lastModifiedAt } of members) {
    const source = finished.get(itemId)
    const isSame = size === (source?.fileSize ?? source?.messageCount ?? size) && lastModifiedAt === (source?.lastModifiedAt ?? source?.lastActivityAt)
    if (lastModifiedAt && isSame)
      completed[path] = { itemId, size, modifiedAt: lastModifiedAt }
  }
}

export async function writeFolderManifest(of: StackFolder, manifest: FolderManifest): Promise<void> {
  const answer = await requireDesktopApi().sendAndReceive('knowledgeStackV2:writeFolderManifest', { ...of, content: JSON.stringify(manifest) })
  if (answer.error)
    logWarn('[ks2] folder manifest write failed', answer.message)
}

export async function deleteFolderManifest(of: StackFolder): Promise<void> {
  const answer = await requireDesktopApi().sendAndReceive('knowledgeStackV2:deleteFolderManifest', of)
  if (answer.error)
    logWarn('[ks2] folder manifest delete failed', answer.message)
}

/** What has to be done so that the store matches the folder. An archived conversation stays in a store that has it, but is not added. */
export function planFolder<Member extends KnowledgeStackFile & { isArchived?: boolean }>({ completed }: FolderManifest, members: readonly Member[]) {
  const files = members.filter(({ path, isArchived }) => !isArchived || completed[path])
  // The size of conversations was not always noted; theirs is 0 then.
  const isUnchanged = ({ path, size = 0, lastModifiedAt }: KnowledgeStackFile) =>
    [0, size].includes(completed[path]?.size ?? -1) && completed[path]?.modifiedAt === lastModifiedAt
  const paths = new Set(files.map(({ path }) => path))
  const closedFolders = files.filter(({ type }) => type === CLOSED_FOLDER)
  /** Nobody knows whether a file in a closed folder is still there. */
  const mayBeGone = (path: unknown) => !closedFolders.some(folder => isBelow(path, folder.path))
  const toCompose = files.filter(file => !isUnchanged(file) || completed[file.path]!.lastCompletedPage)
  return {
    total: files.length,
    toCompose,
    removed: Object.keys(completed).filter(path => !paths.has(path) && mayBeGone(path)),
    mayBeGone,
    changed: toCompose.filter(file => completed[file.path] && !isUnchanged(file)),
    added: toCompose.filter(({ path }) => !completed[path]),
  }
}

/** The rules of the nearest folder of stacks that has any. */
export async function findIgnoreRules(stackFolderId: string | null): Promise<string> {
  const folders = foldersAbove(stackFolderId, await fetchKnowledgeStackFolders())
  return folders.find(({ ignoreRules }) => ignoreRules)?.ignoreRules ?? DEFAULT_IGNORE_RULES
}
