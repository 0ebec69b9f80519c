/** What is known of a web page or a video once it has been read. */

export interface SocialMetadata { title?: string, description?: string, image?: string, url?: string }

export interface WebContentInfo {
  title: string
  description: string
  url: string
  /** The part of the page that is worth reading. */
  content: string
  /** Label to absolute address. */
  links: Record<string, string>
  contentFormat?: 'markdown' | 'html'
  thumbnailUrl?: string
  thumbnailDataUrl?: string
  openGraph?: SocialMetadata
  twitter?: SocialMetadata
}

/** What lies behind an address that is no page. */
export interface WebFile { name: string, type: string, bytes: Uint8Array }

export interface WebContentResponse { code: number, status: number, data: WebContentInfo, file?: WebFile }

/** Times in seconds. */
export interface TranscriptSegment { text: string, offset: number, duration: number, lang?: string }

export interface YouTubeInfo {
  status: number
  id: string
  title: string
  duration_in_seconds?: number
  channel?: { id?: string, name?: string, url?: string }
  author?: string
  thumbnail_url?: string
  transcript: TranscriptSegment[]
}
