import type { PicturedAttachment } from '../attachments/useAttachmentPicture.ts'
import type { SplitAttachmentsStore } from '../store/splitAttachmentsStore.ts'
import { addedAt, attachmentDetail } from '../attachments/attachmentKinds.ts'

/** Something that goes with the next message, or is on its way there. */
export interface TrayItem extends PicturedAttachment {
  id: string
  name: string
  state: 'ready' | 'reading' | 'failed'
  /** From 0 to 1, while the attachment's text is read. */
  progress?: number
  /** The line under the name. */
  detail: string
  retry?: () => void
  /** Known before the picture is stored. */
  pictureUrl?: string
}

type Source = Pick<SplitAttachmentsStore, 'all' | 'arriving' | 'pictureUrlOf'>

/** What was dropped shows at once, and stays in its place when it is ready. Files become ready in an order of their own. */
export function trayItemsOf({ all, arriving, pictureUrlOf }: Source, places: ReadonlyMap<string, number>): TrayItem[] {
  // A page has its address for a name until it is read.
  const placeOf = ({ name, metadata }: TrayItem) => places.get(name) ?? places.get(metadata?.url ?? '') ?? -1
  const selected = all.filter(({ isSelected }) => isSelected)
  const detailOf = (row: typeof selected[number]) => [addedAt(row, selected, 'short'), attachmentDetail(row)].filter(Boolean).join(' · ')
  const ready = selected.map((row): TrayItem => ({ ...row, state: 'ready', detail: detailOf(row), pictureUrl: pictureUrlOf(row.id) }))
  const onTheirWay = arriving.filter(({ attachmentId }) => !ready.some(({ id }) => id === attachmentId)).map(({ size, error, ...item }): TrayItem => ({
    ...item,
    fileId: '',
    metadata: { size },
    detail: error ?? '',
  }))
  return [...ready, ...onTheirWay].sort((a, b) => placeOf(a) - placeOf(b))
}
