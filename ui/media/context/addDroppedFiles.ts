import type { DroppedItems } from '#ui/core/conversations/conversationKinds.ts'
import { isPictureType } from '#ui/context/reading/fileKind.ts'
import { useSplitAttachmentsStore } from '#ui/context/store/splitAttachmentsStore.ts'
import { ensureSessionFolder } from '../outputs/outputKeeper.ts'
import { getImageStudioSplitUiState } from '../session/mediaSession.ts'

/** Sends dropped files with the next prompt. Pictures go into the folder of the session's outputs. */
export async function addDroppedFiles(splitId: string, { files, links }: DroppedItems): Promise<void> {
  const { attachmentsStore: store } = useSplitAttachmentsStore(splitId)
  // A link that is dragged out of a browser can come with a file of its own, which is only its shortcut.
  if (links.length > 0)
    return void await store.attachLinks(links)
  const [pictures, documents] = [files.filter(({ type }) => isPictureType(type)), files.filter(({ type }) => !isPictureType(type))]
  await store.addAttachmentFiles(documents, { source: 'drop' })
  if (pictures.length > 0) {
    await store.addAttachmentFiles(pictures, {
      source: 'drop',
      folderId: await ensureSessionFolder(getImageStudioSplitUiState(splitId), pictures[0]!.name.replace(/\.[^.]*$/, '')),
    })
  }
}
