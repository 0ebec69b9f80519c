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

type Source = Pick<SplitAttachmentsStore, 'all' | 'arriving' | 'order' | 'pictureUrlOf'>

/** What is ready stands as it is sent. What is on its way shows at once, at the place that it will have. */
export function trayItemsOf({ all, arriving, order, pictureUrlOf }: Source): TrayItem[] {
  const selected = all.filter(({ isSelected }) => isSelected)
  const detailOf = (row: typeof selected[number]) => [addedAt(row, selected, 'short'), attachmentDetail(row)].filter(Boolean).join(' · ')
  const ready = selected.map((row): TrayItem => ({ ...row, state: 'ready', detail: detailOf(row), pictureUrl: pictureUrlOf(row.id) }))
  const onTheirWay = arriving.filter(({ attachmentId }) => !ready.some(({ id }) => id === attachmentId)).map(({ size, error, ...item }): TrayItem => ({
    ...item,
    fileId: '',
    metadata: { size },
    detail: error ?? '',
  }))
  const places = new Map(order.map((id, place) => [id, place]))
  const placeOf = ({ id }: TrayItem) => places.get(id) ?? -1
  const items: TrayItem[] = []
  for (const item of ready) {
    while (onTheirWay[0] && placeOf(onTheirWay[0]) < placeOf(item))
      items.push(onTheirWay.shift()!)
    items.push(item)
  }
  return [...items, ...onTheirWay]
}
