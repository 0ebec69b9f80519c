/*
 * Finds or creates a session's folder below a common parent and fills in its title later if need
 * be. The id comes from the conversation, so repeated calls reach the same folder.
 */
import type { AttachmentsStudioFolderRow } from '../schema/schema.ts'
import { createAttachmentsStudioFolderIfNotExistsById, fetchAttachmentsStudioFolderById, updateAttachmentsStudioFolder } from './attachmentFolders.ts'

const ALL_SESSIONS_ID = '__VORN__ATTACHMENTS_STUDIO__MEDIA__FOLDER__'
const UNTITLED = 'Media session'

/** The folder with the outputs of one media session. It takes the session's title as long as nobody has named it. */
export async function ensureMediaStudioSessionAttachmentsFolder(
  { conversationId, titleHint }: { conversationId: string, titleHint?: string },
): Promise<AttachmentsStudioFolderRow | undefined> {
  const id = `media-session-${conversationId}`
  const title = titleHint?.trim()
  const parent = await createAttachmentsStudioFolderIfNotExistsById(ALL_SESSIONS_ID, { name: 'Media Studio', folderParentId: null, isExpanded: false })
  // If the parent could not be made, the session's folder is created without one.
  await createAttachmentsStudioFolderIfNotExistsById(id, { name: title || UNTITLED, folderParentId: parent.isOk ? ALL_SESSIONS_ID : null, isExpanded: true })
  const folder = (await fetchAttachmentsStudioFolderById(id)).unwrap(row => row, () => undefined)
  // A folder created with its title already has another name and leaves here too.
  if (!folder || !title || folder.name !== UNTITLED)
    return folder
  // A failed rename still answers the folder, with its old name.
  return (await updateAttachmentsStudioFolder(id, { name: title })).unwrap(row => row, () => folder)
}
