import type { AttachmentAssociation } from '#ui/data/attachments/attachmentHolders.ts'
import { logError } from '#ui/core/log/log.ts'
import { attachmentHolders } from '#ui/data/attachments/attachmentHolders.ts'

/** Every record that uses an attachment. A room that fails does not keep the others from answering. */
export async function findAssociations(attachmentId: string): Promise<AttachmentAssociation[]> {
  const found = await Promise.all(attachmentHolders().map(async ({ id: holder, find }): Promise<AttachmentAssociation[]> => {
    try {
      return (await find(attachmentId)).map(association => ({ ...association, holder }))
    }
    catch (error) {
      logError('Cannot tell who uses an attachment', holder, error)
      return []
    }
  }))
  return found.flat()
}
