/*
 * Composes the items of a stack that stand on their own: files, conversations, notes and links.
 * Each function first fetches the present state of its source, then hands composeFresh an item
 * that carries these facts. Files and conversations enter their facts in the run's readSources
 * only after composeFresh has succeeded, so a failed source is not recorded as read. The text of a
 * link is saved to the stack before composing, so a later failure does not cost a second read.
 */
import type { KnowledgeStackConversation, KnowledgeStackFile, KnowledgeStackItem, KnowledgeStackWebLink, KnowledgeStackYouTubeLink } from '#ui/data/schema/knowledgeRecords.ts'
import type { LinkKind } from '../sources/linkSources.ts'
import type { ComposeItem } from '../sources/readItem.ts'
import type { StackRun } from './stackRun.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { fetchConversationTextById } from '#ui/data/conversations/conversationTexts.ts'
import { updateStackItems } from '../records/knowledgeStacks.ts'
import { nameOfItem } from '../records/processingErrors.ts'
import { countMessages, findProjectName, hashOfSplitOrder } from '../sources/conversationSources.ts'
import { readLink } from '../sources/linkSources.ts'
import { fetchStackFileInfo, resolveFileSourcePath } from '../sources/stackFiles.ts'
import { composeFresh } from './composeFresh.ts'
import { deleteItemChunks } from './composeItem.ts'

export async function composeFile(run: StackRun, file: KnowledgeStackFile): Promise<void> {
  const { id, name, loadMode, lastModifiedAt, processingStatus } = file
  const { checkpoints, notes, readSources, tell } = run
  const info = await fetchStackFileInfo({ ...resolveFileSourcePath(file), name })
  // Without a modification time the present moment stands in, so a file that has an earlier time
  // and is not static then counts as changed.
  const modifiedAt = new Date(info.mtimeMs ?? Date.now()).toISOString()
  const isChanged = loadMode !== 'static' && lastModifiedAt !== undefined && lastModifiedAt !== modifiedAt
  // Pages counted in an older state of the file say nothing about the new one. A file stopped
  // after page 12 goes on from there if unchanged, and from 0 if changed.
  checkpoints.set(id, isChanged ? 0 : file.checkpointPage ?? 0)
  await composeFresh(run, { id, type: 'file', data: { ...file, size: info.size, lastModifiedAt: modifiedAt }, processingStatus }, {
    lastCompletedPage: checkpoints.get(id),
    onProgress: progress => tell(id, 'processing', progress.progress, { ...progress, message: name }),
    onPageStored(checkpointPage) {
      checkpoints.set(id, checkpointPage)
      // A 0 is worth noting only when the file's record holds a page that it must overwrite.
      if (checkpointPage || file.checkpointPage)
        void notes.note('files', { itemId: id, processingStatus: 'processing', checkpointPage })
    },
  })
  // Reached only on success; after an error the map keeps the last page that was stored.
  checkpoints.delete(id)
  readSources.set(id, { size: info.size, lastModifiedAt: modifiedAt })
}

export async function composeConversation(run: StackRun, item: KnowledgeStackConversation): Promise<void> {
  const conversation = (await fetchConversationTextById(item.conversationId)).unwrap()
  // A failed fetch has already thrown in unwrap, so chunks are deleted only when the fetch worked
  // and found no conversation.
  if (!conversation) {
    await deleteItemChunks(run.knowledgeStackId, [item.id])
    throw new Error(t('knowledgeStack.problems.conversationGone'))
  }
  const messageCount = (await countMessages([conversation.id]))(conversation.id)
  const now = {
    title: conversation.title || item.title,
    projectId: conversation.projectId,
    projectName: await findProjectName(conversation.projectId),
    lastActivityAt: conversation.lastActivityAt,
    messageCount,
    chatSplitsOrderHash: hashOfSplitOrder(conversation.chatSplitsOrder),
  }
  await composeFresh(run, { id: item.id, type: 'conversation', data: { ...item, ...now }, processingStatus: item.processingStatus })
  run.readSources.set(item.id, now)
}

/** Reads a link that has no text yet, as in a stack that was only just saved, or whose page has changed. */
async function withText<Link extends KnowledgeStackWebLink | KnowledgeStackYouTubeLink>(
  { knowledgeStackId, workspaceSlug, signal }: StackRun,
  kind: LinkKind,
  link: Link,
): Promise<Link> {
  if (link.storagePath && !(link as KnowledgeStackWebLink).isOutdated)
    return link
  // The explicit undefined overwrites the old mark when the facts are spread, or the link would be
  // read again on each run.
  const facts = { ...await readLink(kind, { knowledgeStackId, workspaceSlug }, link, signal), isOutdated: undefined }
  await updateStackItems(knowledgeStackId, kind, item => item.id === link.id ? { ...item, ...facts } as KnowledgeStackItem : item)
  return { ...link, ...facts }
}

/** A note, a video or a web page. */
export async function composeText(run: StackRun, type: 'note' | 'youTubeLink' | 'webLink', item: KnowledgeStackItem): Promise<void> {
  // The plural names the list that holds the link: "webLink" becomes "webLinks".
  const data = type === 'note' ? item : await withText(run, `${type}s`, item as KnowledgeStackWebLink)
  await composeFresh(run, { id: item.id, type, data, processingStatus: item.processingStatus } as ComposeItem, {
    onProgress: progress => run.tell(item.id, 'processing', progress.progress, { ...progress, message: nameOfItem(item) }),
  })
}
