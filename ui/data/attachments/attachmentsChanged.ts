import type { AttachmentRow } from '../schema/schema.ts'

type Listener = (rows: AttachmentRow[]) => void

const listeners = new Set<Listener>()

/** For screens that show attachments: new rows and changed ones, as they are stored now. Answers how to stop listening. */
export function onAttachmentsChanged(listener: Listener): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export function announceAttachments(rows: AttachmentRow[]): AttachmentRow[] {
  if (rows.length > 0)
    listeners.forEach(listener => listener(rows))
  return rows
}
