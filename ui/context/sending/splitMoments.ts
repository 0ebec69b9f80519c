import type { SentPrompt } from '#ui/chat/send/sendAdditions.ts'
import { useSplitAttachmentsStore } from '../store/splitAttachmentsStore.ts'

/** A prompt waits for all that was added before it, however long that takes to read. */
export const untilFilesArrived = (splitId: string): Promise<unknown> => useSplitAttachmentsStore(splitId).attachmentsStore.untilArrived()

/** What was sent once is not sent again with the next prompt. */
export async function afterPrompt({ chatSplitId, attachments }: SentPrompt): Promise<void> {
  const { attachmentsStore } = useSplitAttachmentsStore(chatSplitId)
  attachmentsStore.dismissFailed()
  if (attachments.length > 0)
    await attachmentsStore.clearAttachmentsSelection({ attachmentIds: attachments.map(({ id }) => id) })
}

export const attachFiles = (splitId: string, files: File[]): Promise<unknown> => useSplitAttachmentsStore(splitId).attachmentsStore.addAttachmentFiles(files)

/** A link that is dragged out of a browser can come with a file of its own, which is only its shortcut; a picture comes with its address. */
export function attachDropped(splitId: string, { files, links }: { files: File[], links: string[] }): Promise<unknown> {
  const { attachmentsStore } = useSplitAttachmentsStore(splitId)
  const isPicture = files.length > 0 && files.every(({ type }) => type.startsWith('image/'))
  return links.length > 0 && !isPicture ? attachmentsStore.attachLinks(links) : attachmentsStore.addAttachmentFiles(files)
}
