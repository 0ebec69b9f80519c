import type { WebContentRequest } from '#shared/channels/reading.ts'
import type { WebContentResponse, YouTubeInfo } from '#shared/web/webContent.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { extractYouTubeVideoIds } from '#ui/core/texts/youTubeLinks.ts'
import { askDesktop } from '../askDesktop.ts'

/** Reads one page; fails with the reason when that cannot be done. */
export function fetchWebContentInfo(request: WebContentRequest, signal?: AbortSignal): Promise<Result<WebContentResponse>> {
  return Result.from(async () => {
    const { error, ...answer } = await askDesktop('tools:getWebContent', request, signal)
    if (answer.code !== 200 || answer.status !== 200)
      throw new Error(`Failed to fetch website content (${error ?? answer.status})`)
    return answer
  })
}

/** One video; fails with the reason when nobody knows it. */
export async function readVideo(videoId: string, signal?: AbortSignal): Promise<YouTubeInfo> {
  const answer = await askDesktop('tools:getYouTubeInfo', { vid: videoId }, signal)
  if ('message' in answer)
    throw new Error(answer.message)
  return answer
}

/** The videos behind the links, in their order, without those that could not be read. */
export function fetchYouTubeLinkInfo(links: string[], signal?: AbortSignal): Promise<Result<YouTubeInfo[]>> {
  return Result.from(async () => {
    const videos = await Promise.all(extractYouTubeVideoIds(links).map(id => readVideo(id, signal).catch((error: Error) => {
      signal?.throwIfAborted()
      logWarn('Failed to fetch YouTube info for', id, error.message)
    })))
    return videos.filter(video => video !== undefined)
  })
}
