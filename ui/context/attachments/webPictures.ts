import type { AttachmentMetadata, AttachmentRow } from '#ui/data/schema/schema.ts'
import { addressOf } from '#shared/addresses.ts'
import { isSamePage } from '#shared/web/isSamePage.ts'
import { parseYouTubeVideoId } from '#ui/core/texts/youTubeLinks.ts'
import { isLocalHost } from '#ui/models/registry/isLocalHost.ts'

const textOf = (value: unknown): string => typeof value === 'string' ? value.trim().replace(/^\/\//, 'https://') : ''
const imageOf = (value: unknown): unknown => (value as { image?: unknown } | null | undefined)?.image

/** Where a picture of a page or a video may be found, the best place first. */
export function webPicturesOf({ type, metadata }: Pick<AttachmentRow, 'type' | 'metadata'>): string[] {
  const { url = '', videoId, thumbnailUrl, thumbnailDataUrl, openGraph, twitter, thumbnail_url, thumbnail_data_url }: AttachmentMetadata = metadata ?? {}
  const named = [thumbnailDataUrl, thumbnail_data_url, thumbnailUrl, thumbnail_url]
  if (type === 'webpage')
    return [...named, imageOf(openGraph), imageOf(twitter)].map(textOf).filter(address => isPictureAddress(address) && mayBeAskedFor(address, url))
  const id = type === 'youTubeLink' ? textOf(videoId) || parseYouTubeVideoId(textOf(url)) : undefined
  const known = id ? ['hqdefault', 'mqdefault'].map(size => `${addressOf('youTubePictures')}/vi/${encodeURIComponent(id)}/${size}.jpg`) : []
  return type === 'youTubeLink' ? [...new Set([textOf(thumbnailUrl), ...known])].filter(isPictureAddress) : []
}

/** Fetching may have effects: older attachments name the page itself, and a page outside may name a service of this network. */
function mayBeAskedFor(address: string, page: string) {
  return address.startsWith('data:') || (!isSamePage(address, page) && (!isLocalHost(address) || isLocalHost(page)))
}

const isPictureAddress = (address: string) => /^(?:https?:\/\/|data:image\/)/i.test(address)
