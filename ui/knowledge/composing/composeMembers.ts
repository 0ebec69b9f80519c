import type { KnowledgeStackDocumentSummary } from '#shared/channels/knowledgeStore.ts'
import type { KnowledgeStackFile, KnowledgeStackFolderItem, KnowledgeStackProject } from '#ui/data/schema/knowledgeRecords.ts'
import type { FileFailure } from '../records/processingErrors.ts'
import type { ComposeItem } from '../sources/readItem.ts'
import type { StackRun } from './stackRun.ts'
import { UnreadableFile } from '#ui/context/reading/unreadableFile.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { itemsOf } from '../records/indexState.ts'
import { hasClassicStore, keepsClassicStore } from '../records/nextGenMarker.ts'
import { askStore } from '../retrieval/askStore.ts'
import { addFinished, findIgnoreRules, listFolderFileItems, planFolder, readFolderManifest, writeFolderManifest } from '../sources/folderFiles.ts'
import { isResumable } from '../sources/readItem.ts'
import { isFileStitchable } from '../sources/stackFiles.ts'
import { composeFresh } from './composeFresh.ts'
import { deleteItemChunks } from './composeItem.ts'
import { findDocumentsOfItems, isBelow, listDocumentsOfItems } from './itemDocument.ts'
import { listProjectMembers } from './projectMembers.ts'
import { FILES_AT_ONCE, workThrough } from './stackRun.ts'

const MANIFEST_EVERY_MS = 2000

const DOCUMENT = /\.(?:pdf|doc[xm]?|xls[xmb]?|ppt[xm]?|od[tsp]|rtf|pages|numbers|key|hwpx?|jtd|pub|msg)$/i

/** A font, a song or a database among the files of a folder is no failure. A document that cannot be read is one, as is a text by its name: unknown files are texts by their type. */
function isWithoutText({ name }: KnowledgeStackFile, error: unknown): boolean {
  return error instanceof UnreadableFile && ['unknownFormat', 'noText'].includes(error.reason) && !DOCUMENT.test(name) && !isFileStitchable(name)
}

/** An older store gave the files of a folder random ids, and knows them by their places alone. */
async function listDocumentsOfOwner(
  { knowledgeStackId, stack }: StackRun,
  owner: KnowledgeStackFolderItem | KnowledgeStackProject,
  ownerPath: string,
): Promise<KnowledgeStackDocumentSummary[]> {
  if (!hasClassicStore(stack))
    return listDocumentsOfItems(knowledgeStackId, [owner])
  const own = new Set(itemsOf(stack).map(({ id }) => id))
  const documents = await askStore('getKnowledgeStackDocuments', { knowledgeStackId })
  return documents.filter(({ itemId, documentMetadata: { filePath, sourceFolder } }) =>
    !own.has(itemId) && (sourceFolder ? sourceFolder === ownerPath : isBelow(filePath, ownerPath)),
  )
}

/** Brings the store to what a folder or project holds now; the manifest remembers each source that is done. */
async function composeMembers<Member extends KnowledgeStackFile>(
  run: StackRun,
  owner: KnowledgeStackFolderItem | KnowledgeStackProject,
  ownerPath: string,
  members: Member[],
  toItem: (member: Member) => ComposeItem,
): Promise<void> {
  const { knowledgeStackId, workspaceSlug, signal, failures } = run
  const place = { workspaceSlug, knowledgeStackId, folderId: owner.id }
  const manifest = await readFolderManifest(place, ownerPath)
  const documents = await listDocumentsOfOwner(run, owner, ownerPath)
  addFinished(manifest, members, documents)
  const { total, toCompose, removed, mayBeGone } = planFolder(manifest, members)
  const known = new Set(members.map(({ id }) => id))
  const places = new Set(toCompose.map(({ path }) => path))
  /** A file that was renamed or moved has kept its size and time. Several may share them: each has its own. */
  const placesBySource = Map.groupBy(toCompose, ({ size, lastModifiedAt }) => `${size} ${lastModifiedAt}`)
  function placeOfRenamed(source: string): string | undefined {
    const places = placesBySource.get(source) ?? []
    return (places.length > 1 ? places.shift() : places[0])?.path
  }
  const unlisted = documents.filter(({ itemId, documentMetadata: { filePath } }) => !known.has(itemId) && mayBeGone(filePath))
  /** Documents that the store has under other ids, by the place of their file. They are deleted once the new ones are stored. */
  const earlier = Map.groupBy(unlisted, ({ documentMetadata: { filePath, fileSize, lastModifiedAt } }) =>
    places.has(filePath as string) ? filePath as string : placeOfRenamed(`${fileSize} ${lastModifiedAt}`))
  const deleteEarlier = (path?: string) => deleteItemChunks(knowledgeStackId, (earlier.get(path) ?? []).map(({ itemId }) => itemId))
  await deleteEarlier()
  removed.forEach(path => delete manifest.completed[path])
  await writeFolderManifest(place, manifest)
  /** Begins with the scans that have not changed: reading them again would take long and find nothing. */
  const failedFiles = members.flatMap(({ path }) => places.has(path) ? [] : manifest.completed[path]?.failure ?? [])
  let done = total - toCompose.length - failedFiles.length
  /** The sum of the parts that are done of unfinished files. */
  let underWay = 0
  /** A file that begins anew with smaller chunks takes nothing back of what was told. */
  let percent = 0
  let nextWrite = performance.now() + MANIFEST_EVERY_MS

  async function composeMember(member: Member): Promise<void> {
    if (!run.hasItem(owner.id))
      return
    let part = 0
    function tellPart(next: number): void {
      underWay += next - part
      part = next
      percent = Math.max(percent, Math.min(99, (done + failedFiles.length + underWay) / total * 100))
      run.tell(owner.id, 'processing', percent, { message: member.name, current: done, total })
    }
    tellPart(0)
    const entry = { itemId: member.id, size: member.size ?? 0, modifiedAt: member.lastModifiedAt! }
    const before = manifest.completed[member.path]
    const item = toItem(member)
    /** Of all else, and of files that become one chunk, nearly all the work is still to come when they have been read. */
    const isStoredByPage = isResumable(item) && run.settings.chunkingMethod !== 'file'
    try {
      await composeFresh(run, item, {
        earlierId: earlier.get(member.path)?.[0]?.itemId,
        lastCompletedPage: before?.size === entry.size && before.modifiedAt === entry.modifiedAt ? before.lastCompletedPage : undefined,
        onProgress: ({ progress }) => isStoredByPage && progress < 99 && tellPart(progress / 100),
        onPageStored(lastCompletedPage) {
          if (lastCompletedPage)
            manifest.completed[member.path] = { ...entry, lastCompletedPage }
          else
            delete manifest.completed[member.path]
        },
      })
      await deleteEarlier(member.path)
      manifest.completed[member.path] = entry
      done++
    }
    catch (error) {
      if (signal.aborted)
        return
      if (isWithoutText(member, error)) {
        await deleteItemChunks(knowledgeStackId, [member.id])
        await deleteEarlier(member.path)
        manifest.completed[member.path] = entry
        done++
        return
      }
      logError('[ks2] compose folder file failed', member.path, error)
      const { message, timestamp, context } = failures.record(error, { id: member.id, type: item.type, name: member.name })
      const failure: FileFailure = { path: member.path, name: member.name, message, timestamp, context, source: entry }
      failedFiles.push(failure)
      // What an older store found in the file stays as long as the file is tried again.
      if (error instanceof UnreadableFile && error.reason === 'noText' && !earlier.has(member.path))
        manifest.completed[member.path] = { ...entry, failure }
      else if (!manifest.completed[member.path]?.lastCompletedPage)
        delete manifest.completed[member.path]
    }
    finally {
      underWay -= part
    }
    await writeManifestWhenDue()
  }

  async function writeManifestWhenDue(): Promise<void> {
    const begin = performance.now()
    if (begin < nextWrite)
      return
    nextWrite = Infinity
    await writeFolderManifest(place, manifest)
    // Writing the manifest of a huge folder takes long, so it is written more rarely.
    nextWrite = performance.now() + Math.max(MANIFEST_EVERY_MS, 20 * (performance.now() - begin))
  }

  await workThrough(run, toCompose, FILES_AT_ONCE, composeMember).finally(() => writeFolderManifest(place, manifest))
  signal.throwIfAborted()
  if (failedFiles.length)
    throw Object.assign(new Error(t('knowledgeStack.problems.someFailed', { failed: failedFiles.length, total })), { failedFiles })
  if (run.isOver())
    throw new Error(failures.getPauseReason() ?? 'Another workspace is open')
}

export async function composeFolder(run: StackRun, folder: KnowledgeStackFolderItem): Promise<void> {
  const files = await listFolderFileItems(run.knowledgeStackId, folder, await findIgnoreRules(run.stack.folderId))
  // An empty folder fails if the stack may hold texts from it, so that these stay. A store of an older version cannot tell which texts are the folder's.
  if (!files && (hasClassicStore(run.stack) || keepsClassicStore(run.stack) || (await listDocumentsOfItems(run.knowledgeStackId, [folder])).length))
    throw new Error(t('knowledgeStack.problems.emptyFolder'))
  await composeMembers(run, folder, folder.path, files ?? [], file => ({
    id: file.id,
    type: 'file',
    data: { ...file, ignored: folder.ignored },
    processingStatus: file.processingStatus,
  }))
}

export async function composeProject(run: StackRun, project: KnowledgeStackProject): Promise<void> {
  const members = await listProjectMembers(project)
  if (!members) {
    await deleteItemChunks(run.knowledgeStackId, await findDocumentsOfItems(run.knowledgeStackId, [project]))
    throw new Error(t('knowledgeStack.problems.projectGone'))
  }
  await composeMembers(run, project, project.projectId, members, ({ id, processingStatus, size: messageCount, conversation }) => {
    const { id: conversationId, title, projectId, projectName, lastActivityAt } = conversation
    return {
      id,
      type: 'conversation',
      processingStatus,
      data: { id, processingStatus, conversationId, title, projectId, projectName, lastActivityAt, messageCount, ignored: project.ignored },
    }
  })
}
