/*
 * Asks the video service for the facts and the captions of one video at the same time. The client
 * sends its requests through `fetchFromService`, and the captions are loaded the same way. Failing
 * to find captions costs only the transcript, which is then empty, while failing to get the facts
 * fails the whole call.
 */
import type { ThreadLog } from '#main/threads/threadService.ts'
import type { TranscriptSegment, YouTubeInfo } from '#shared/web/webContent.ts'
import type { CaptionFile } from './transcript.ts'
import { Innertube, Log } from 'youtubei.js'
import { outsideFetch } from '#main/shell/outsideFetch.ts'
import { addressOf } from '#shared/addresses.ts'
import { chooseCaptions, readCaptions } from './transcript.ts'

/** What the video service itself says. */
export type VideoFacts = Pick<YouTubeInfo, 'id' | 'duration_in_seconds' | 'channel' | 'author'> & {
  title?: string
  thumbnail?: string
  transcript: TranscriptSegment[]
}

Log.setLevel(Log.Level.NONE)

/** The client knows one address only; ours may lie elsewhere. */
const fetchFromService: typeof fetch = async (input, init) => {
  // The client may pass a `Request` or an address with `init`. Only path and query of the address
  // are kept; the host is replaced by our own.
  const { url, method } = input instanceof Request ? input : { url: String(input), method: init?.method }
  const { pathname, search } = new URL(url)
  return await outsideFetch(addressOf('youTube') + pathname + search, { ...init, method } as never) as unknown as Response
}

/** The captions are refused to a browser's player, but not to those of phones. */
const PHONES = ['IOS', 'ANDROID'] as const

async function findTranscript(client: Innertube, videoId: string, log: Pick<ThreadLog, 'warn'>): Promise<TranscriptSegment[]> {
  // The first player that yields any text wins. An error, no fitting track or captions without
  // words all lead on to the next one.
  for (const phone of PHONES) {
    try {
      const { captions } = await client.getBasicInfo(videoId, { client: phone })
      const track = chooseCaptions(captions?.caption_tracks ?? [], captions)
      if (!track)
        continue
      // The base lets a relative address be parsed; its host does not matter, as
      // `fetchFromService` puts in another. `set` replaces a format that the address already
      // names, since `readCaptions` needs JSON.
      const address = new URL(track.base_url, 'https://www.youtube.com')
      address.searchParams.set('fmt', 'json3')
      const found = readCaptions(await (await fetchFromService(address)).json() as CaptionFile, track.language_code)
      if (found.length)
        return found
    }
    catch (error) {
      log.warn(`The video service gives the player "${phone}" no captions of ${videoId}:`, (error as Error).message)
    }
  }
  return []
}

export async function askVideoService(videoId: string, log: Pick<ThreadLog, 'warn'>): Promise<VideoFacts> {
  // The player script serves to work out the addresses of streams, which nothing here uses, so it
  // is not loaded.
  const client = await Innertube.create({ fetch: fetchFromService, retrieve_player: false })
  const [{ basic_info }, transcript] = await Promise.all([client.getBasicInfo(videoId), findTranscript(client, videoId, log)])
  const { id, title, duration, channel, author, thumbnail } = basic_info
  return {
    id: id || videoId,
    title: title || undefined,
    duration_in_seconds: duration,
    channel: channel ? { id: channel.id, name: channel.name, url: channel.url } : undefined,
    author: author || undefined,
    thumbnail: thumbnail?.find(({ url }) => url)?.url,
    transcript,
  }
}
