import type { AttachmentMetadata, AttachmentRow } from '#ui/data/schema/schema.ts'
import { addressOf } from '#shared/addresses.ts'
import { parseYouTubeVideoId } from '#ui/core/youTubeLinks.ts'

const textOf = (value: unknown): string => typeof value === 'string' ? value.trim().replace(/^\/\//, 'https://') : ''
const imageOf = (value: unknown): unknown => (value as { image?: unknown } | null | undefined)?.image

/** Where a picture of a page or a video may be found, the best place first. */
export function webPicturesOf({ type, metadata }: Pick<AttachmentRow, 'type' | 'metadata'>): string[] {
  const { url = '', videoId, thumbnailUrl, thumbnailDataUrl, openGraph, twitter, thumbnail_url, thumbnail_data_url }: AttachmentMetadata = metadata ?? {}
  const named = [thumbnailDataUrl, thumbnail_data_url, thumbnailUrl, thumbnail_url]
  if (type === 'webpage')
    // Older attachments name the page itself, which may do something each time it is asked for.
    return [...named, imageOf(openGraph), imageOf(twitter)].map(textOf).filter(address => isPictureAddress(address) && URL.parse(address)?.href !== URL.parse(url)?.href)
  const id = type === 'youTubeLink' ? textOf(videoId) || parseYouTubeVideoId(textOf(url)) : undefined
  const known = id ? ['hqdefault', 'mqdefault'].map(size => `${addressOf('youTubePictures')}/vi/${encodeURIComponent(id)}/${size}.jpg`) : []
  return type === 'youTubeLink' ? [...new Set([textOf(thumbnailUrl), ...known])].filter(isPictureAddress) : []
}

const isPictureAddress = (address: string) => /^(?:https?:\/\/|data:image\/)/i.test(address)
