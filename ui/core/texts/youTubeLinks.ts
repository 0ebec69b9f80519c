/**
 * Reads video ids out of addresses: the host decides where an id may stand, and this pattern has
 * the last word on what was found there. Lists keep their order and duplicates.
 */
const VIDEO_ID = /^[\w-]{11}$/

/** The id of the video that a web address shows, or nothing. */
export function parseYouTubeVideoId(address: string): string | undefined {
  const url = URL.parse(address)
  if (!url || !['http:', 'https:'].includes(url.protocol))
    return undefined

  // Without the empty parts, "/live/abc_DEF-123/chat" begins with "live" and the id.
  const [first, second] = url.pathname.split('/').filter(Boolean)
  let candidate: string | null | undefined
  if (url.hostname === 'youtu.be')
    candidate = first
  else if (url.hostname === 'youtube.com' || url.hostname === 'www.youtube.com')
    candidate = url.pathname === '/watch' ? url.searchParams.get('v') : first === 'live' ? second : undefined
  return candidate && VIDEO_ID.test(candidate) ? candidate : undefined
}

export const extractYouTubeVideoIds = (links: string[]): string[] => links.map(parseYouTubeVideoId).filter(id => id !== undefined)
