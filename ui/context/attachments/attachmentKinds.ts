import type { AttachmentRow, AttachmentType } from '#ui/data/schema/schema.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatByteSize, formatDate } from '#ui/core/i18n/languageFormats.ts'
import { clockTime } from '../library/videoContent.ts'
import { describeGaps } from './describeGaps.ts'
import { isPlayable } from './useAttachmentPicture.ts'

/** How the four kinds look wherever attachments are listed. `label` is a message key. */
export const ATTACHMENT_KINDS: Record<AttachmentType, { label: string, icon: string, dotClass: string }> = {
  document: { label: 'attachments.documents', icon: 'tabler:file', dotClass: 'bg-orange-500' },
  image: { label: 'attachments.images', icon: 'tabler:photo', dotClass: 'bg-blue-500' },
  webpage: { label: 'attachments.webpages', icon: 'tabler:world-www', dotClass: 'bg-green-500' },
  youTubeLink: { label: 'attachments.youTubeLinks', icon: 'tabler:brand-youtube', dotClass: 'bg-red-500' },
}
export const ATTACHMENT_TYPES = Object.keys(ATTACHMENT_KINDS) as AttachmentType[]

function measureOf({ type, metadata }: Pick<AttachmentRow, 'type' | 'metadata'>): string {
  if (type === 'webpage')
    return metadata?.url ?? ''
  if (type === 'youTubeLink')
    return metadata?.durationInSeconds ? clockTime(metadata.durationInSeconds) : metadata?.url ?? ''
  return metadata?.size === undefined ? '' : formatByteSize(metadata.size, metadata.size < 1000 ? 0 : 1)
}

/** Why models get only the name of an attachment, or only a part. */
export function whyUnread({ type, metadata }: Pick<AttachmentRow, 'type' | 'metadata'>): string | undefined {
  if (isPlayable({ metadata }))
    return t('attachments.modelHearsNothing')
  if (metadata?.hasText === false && metadata.size === 0)
    return t('attachments.emptyFile')
  if (metadata?.hasText === false)
    return t(type === 'youTubeLink' ? 'attachments.noTranscript' : 'attachments.noTextInFile')
  return metadata?.gaps && describeGaps(metadata.gaps)
}

/** The line under a name: size of a file, address of a page, length of a video; before it what models do not find in it. */
export function attachmentDetail(attachment: Pick<AttachmentRow, 'type' | 'metadata'>): string {
  const { gaps } = attachment.metadata ?? {}
  return [gaps ? describeGaps(gaps) : whyUnread(attachment) && t('attachments.noText'), measureOf(attachment)].filter(Boolean).join(' · ')
}

/** When a file was added, if it has the name of another one beside it: an old and a new price list. */
export function addedAt(row: NamedRow, beside: readonly NamedRow[], dateStyle: 'short' | 'medium'): string | undefined {
  const dateOf = ({ createdAt }: NamedRow) => formatDate(createdAt ?? '', { dateStyle, timeStyle: 'short' })
  const date = dateOf(row)
  return beside.some(other => other.name === row.name && dateOf(other) !== date) ? date : undefined
}
type NamedRow = Pick<AttachmentRow, 'name' | 'createdAt'>

const MAX_NAME_LENGTH = 40

/** Without its middle, so that start and ending stay readable. */
export function shortenAttachmentName(name: string): string {
  if (name.length <= MAX_NAME_LENGTH)
    return name
  const dot = name.lastIndexOf('.')
  const extension = dot < 0 ? '' : name.slice(dot)
  const budget = MAX_NAME_LENGTH - extension.length - 3
  if (budget <= 0)
    return `...${extension}`
  const rest = name.slice(0, name.length - extension.length)
  return `${rest.slice(0, Math.ceil(budget / 2))}...${rest.slice(rest.length - Math.floor(budget / 2))}${extension}`
}
