import type { RouteLocationRaw } from 'vue-router'
import type { Result } from '#ui/core/result.ts'
import { additions } from '#ui/core/room.ts'

/** One record that refers to an attachment. */
export interface AttachmentAssociation {
  /** Which holder knows it. */
  holder: string
  id: string
  name: string
  extras?: Record<string, unknown>
}

/** A kind of record that refers to attachments by lists of `{ id, isSelected }`. */
export interface AttachmentHolder {
  id: string
  /** Message key for one of them. */
  label: string
  icon: string
  order: number
  find: (attachmentId: string) => Promise<Omit<AttachmentAssociation, 'holder'>[]>
  /** Takes the attachment out of that record and renews the screens that show it. */
  remove: (association: AttachmentAssociation, attachmentId: string) => Promise<Result<unknown>>
  /** The same for deleted attachments, wherever they are named. */
  removeAll: (attachmentIds: string[]) => Promise<unknown>
  /** Where the record is shown. Ask right before going there: some holders note what to jump to. */
  routeTo?: (association: AttachmentAssociation) => RouteLocationRaw
}

declare module '#ui/core/room.ts' {
  interface Room { attachmentHolders?: AttachmentHolder[] }
}

export const attachmentHolders = (): AttachmentHolder[] => additions('attachmentHolders').sort((a, b) => a.order - b.order)
