/*
 * Collects a video's title, author, thumbnail and transcript from up to three sources, and answers
 * with a status instead of throwing when none of them helps. The sources fill one shared record in
 * order: the reader threads first, then oEmbed, then the watch page, and the later two are asked
 * only while the title is missing. A failing source is logged and leaves the record to the next
 * one. The title decides the outcome: without it the answer is 502, with it the remaining gaps get
 * defaults.
 */
import type { YouTubeFailure } from '#shared/channels/reading.ts'
import type { YouTubeInfo } from '#shared/web/webContent.ts'
import type { ReaderThreads } from './readerThreads.ts'
import type { VideoFacts } from './videoClient.ts'
import type { ReadingLog } from './webContent.ts'
import { outsideFetch } from '#main/shell/outsideFetch.ts'
import { addressOf } from '#shared/addresses.ts'
import { fetchWithDefuddle } from './webContent.ts'

const YOUTUBE_FETCH_TIMEOUT_MS = 30_000

interface OEmbedInfo { title?: string, author_name?: string, author_url?: string, thumbnail_url?: string }

interface VideoSurroundings { readers: ReaderThreads, log: ReadingLog, signal: AbortSignal }

/**
 * The id is encoded so that its characters cannot change the address: `a&b` becomes `a%26b` and
 * stays one parameter.
 */
const watchPageOf = (videoId: string) => `${addressOf('youTube')}/watch?v=${encodeURIComponent(videoId)}`

/** A video's facts and what is said in it. Three sources are asked in turn, each for what is still missing. */
export async function getYouTubeInfo({ vid }: { vid?: string }, surroundings: VideoSurroundings): Promise<YouTubeInfo | YouTubeFailure> {
  const { readers, log, signal } = surroundings
  if (!vid) {
    log.error('Video ID is required.')
    return { status: 400, message: 'Video ID is required.' }
  }
  log.info('Fetching YouTube info for', vid)
  const found: Partial<VideoFacts> = {}
  // Turns the failure of one source into a warning, so that the next can be asked. An abort is
  // caught here too: the sources that remain are then logged without being asked, and the caller
  // gets the 502.
  async function attempt(source: string, ask: () => Promise<void>) {
    try {
      signal.throwIfAborted()
      await ask()
    }
    catch (error) {
      log.warn(`${source} did not answer for the video ${vid}:`, error)
    }
  }

  await attempt('The video service', async () => {
    Object.assign(found, await readers.read(signal, reader => reader.ask('askVideoService', vid)))
  })
  if (!found.title) {
    await attempt('oEmbed', async () => {
      const { title, author_name, author_url, thumbnail_url } = await fetchYouTubeOEmbedInfo(vid, signal)
      Object.assign(found, { title, author: author_name, thumbnail: thumbnail_url })
      if (author_name && author_url)
        found.channel = { id: author_url, name: author_name, url: author_url }
    })
  }
  if (!found.title) {
    await attempt('The watch page', async () => {
      // The page's text is only the description with its advertisements, and nothing of what is said.
      const { title, author, thumbnailUrl: thumbnail } = await fetchWithDefuddle(watchPageOf(vid), { defuddleOptions: { includeReplies: false } }, surroundings)
      // What an earlier source found of author and thumbnail wins; only the title is taken from
      // the page outright, since it was missing.
      Object.assign(found, { title, author: found.author ?? author, thumbnail: found.thumbnail ?? thumbnail })
    })
  }

  // The defaults apply to what no source has set. `thumbnail` is taken out because the answer
  // names it `thumbnail_url`; the other facts pass through unchanged.
  const { id = vid, title, thumbnail, transcript = [], ...facts } = found
  if (!title)
    return { status: 502, message: 'Failed to fetch YouTube video information.' }
  log.info(`The video ${id} has ${transcript.length} transcript segments`)
  return {
    status: 200,
    id,
    title,
    ...facts,
    thumbnail_url: thumbnail || `${addressOf('youTubePictures')}/vi/${encodeURIComponent(id)}/hqdefault.jpg`,
    transcript,
  }
}

async function fetchYouTubeOEmbedInfo(videoId: string, signal: AbortSignal): Promise<OEmbedInfo> {
  const query = new URLSearchParams({ url: watchPageOf(videoId), format: 'json' })
  // Whichever comes first ends the request: the caller's abort or the 30 seconds.
  const response = await outsideFetch(`${addressOf('youTube')}/oembed?${query}`, {
    signal: AbortSignal.any([signal, AbortSignal.timeout(YOUTUBE_FETCH_TIMEOUT_MS)]),
  })
  if (!response.ok)
    throw new Error(`YouTube oEmbed request failed: ${response.status} ${response.statusText}`)
  return await response.json() as OEmbedInfo
}
