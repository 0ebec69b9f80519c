import type { TranscriptSegment, YouTubeInfo } from '#shared/web/webContent.ts'
import type { ThreadLog } from '../threads/threadService.ts'
import { Innertube, Log } from 'youtubei.js'
import { addressOf } from '#shared/addresses.ts'
import { outsideFetch } from '../shell/outsideFetch.ts'
import { extractTranscriptSegmentsFromYoutubeInfo } from './transcript.ts'

/** What the video service itself says. */
export type VideoFacts = Pick<YouTubeInfo, 'id' | 'duration_in_seconds' | 'channel' | 'author'> & { title?: string, thumbnail?: string, transcript: TranscriptSegment[] }

Log.setLevel(Log.Level.NONE)

/** The client knows one address only; ours may lie elsewhere. */
const fetchFromService: typeof fetch = async (input, init) => {
  const { url, method } = input instanceof Request ? input : { url: String(input), method: init?.method }
  const { pathname, search } = new URL(url)
  return await outsideFetch(addressOf('youTube') + pathname + search, { ...init, method } as never) as unknown as Response
}

export async function askVideoService(videoId: string, log: Pick<ThreadLog, 'warn'>): Promise<VideoFacts> {
  const client = await Innertube.create({ fetch: fetchFromService, retrieve_player: false })
  const info = await client.getInfo(videoId)
  const { id, title, duration, channel, author, thumbnail } = info.basic_info
  const facts = {
    id: id || videoId,
    title: title || undefined,
    duration_in_seconds: duration,
    channel: channel ? { id: channel.id, name: channel.name, url: channel.url } : undefined,
    author: author || undefined,
    thumbnail: thumbnail?.find(({ url }) => url)?.url,
  }
  try {
    return { ...facts, transcript: extractTranscriptSegmentsFromYoutubeInfo(await info.getTranscript(), log) }
  }
  catch (error) {
    log.warn(`The video service gives no transcript of ${videoId}:`, (error as Error).message)
    return { ...facts, transcript: [] }
  }
}
