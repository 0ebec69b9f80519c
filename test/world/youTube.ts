/*
 * Answers requests for videos, players, captions and embedding cards from fixed data. The video's
 * id is taken from the body or the address, and a table built for each request holds false where
 * id, client or query do not fit; false and unknown paths alike end as 404. A reader finds the
 * caption tracks in the player's answer, then fetches the text from a path of its own.
 */
import type { StandIn } from './standIn.ts'
import { sendJson, startStandIn } from './standIn.ts'

/**
 * The last entry is white space alone, so a reader has to cope with a caption that holds no words.
 */
const SPOKEN = ['Quokkas live on an island', 'and eat leaves, grass and bark.', ' \n ']
/**
 * The first event has a time but no `segs`. The others begin at 0, 1500 and 3000 ms and carry one
 * segment for each character, so the text appears only when the segments are joined without
 * spaces.
 */
const captions = { events: [{ tStartMs: 0, dDurationMs: 9000 }, ...SPOKEN.map((text, index) => ({ tStartMs: index * 1500, dDurationMs: 1200, segs: [...text].map(utf8 => ({ utf8 })) }))] }

/** The video's page says much, but not what is spoken. */
const watchPage = `<!doctype html><html><head><title>Quokkas at night - Watch</title><meta property="og:image" content="/picture.jpg"></head>
<body><main><article><h1>Quokkas at night</h1><p>${'A walk over the island after sunset, with a lamp and much patience. '.repeat(8)}</p></article></main></body></html>`

const player = {
  playabilityStatus: { status: 'OK' },
  videoDetails: { videoId: 'quokka-0001', title: 'Quokkas at night', lengthSeconds: '95', channelId: 'UC1', author: 'Island Films', viewCount: '7', thumbnail: { thumbnails: [{ url: 'https://pictures.invalid/quokka.jpg', width: 480, height: 360 }] } },
  microformat: { playerMicroformatRenderer: { title: { simpleText: 'Quokkas at night' }, ownerChannelName: 'Island Films', externalChannelId: 'UC1', ownerProfileUrl: 'https://videos.invalid/@island', thumbnail: { thumbnails: [] }, lengthSeconds: '95', viewCount: '7' } },
}

/**
 * The kind is glued to the language: `trackOf('en', 'asr')` asks for `lang=enasr`, which gets a
 * 404 below. Of the four tracks only the plain `en` leads to captions, so a reader that takes the
 * first English one fails.
 */
const trackOf = (languageCode: string, kind?: string) => ({ baseUrl: `https://www.youtube.com/api/timedtext?lang=${languageCode}${kind ?? ''}`, name: { simpleText: languageCode }, vssId: `.${languageCode}`, languageCode, kind, isTranslatable: true })
/**
 * The indices point into `captionTracks` by position, so they must change along with that list.
 */
const voiceOf = (audioTrackId: string) => ({ audioTrackId, hasDefaultTrack: false, captionTrackIndices: [0, 1, 2, 3] })
/** Only phones learn where the captions lie. The video is dubbed, and listeners get another voice than the original. */
const playerCaptionsTracklistRenderer = {
  captionTracks: [trackOf('ar', 'asr'), trackOf('fr'), trackOf('en', 'asr'), trackOf('en')],
  audioTracks: [voiceOf('ar.10'), voiceOf('en-US.4')],
  defaultAudioTrackIndex: 0,
  translationLanguages: [],
}
/**
 * A copy, so that `player` itself stays without captions for other clients.
 */
const playerOfPhone = { ...player, captions: { playerCaptionsTracklistRenderer } }

/**
 * A video service. The id decides what it knows: "quokka-0001" all, "plain-00001" no player, so that only
 * its page and its embedding card speak, and any other id nothing.
 */
export function startYouTube({ port }: { port?: number } = {}): Promise<StandIn> {
  return startStandIn(({ path, body }, response) => {
    const { pathname, searchParams } = new URL(path, 'http://localhost')
    // The first that is present wins: `videoId` of the body, `v` of the address, or `v` inside the
    // address given as `url`, as the embedding card is asked for. `URL.parse` gives null for a
    // broken address instead of throwing.
    const id = body?.videoId ?? searchParams.get('v') ?? URL.parse(searchParams.get('url') ?? '')?.searchParams.get('v')
    const answers: Record<string, object | false> = {
      '/youtubei/v1/config': {},
      '/youtubei/v1/player': id === 'quokka-0001' && (body.context.client.clientName === 'ANDROID' ? playerOfPhone : player),
      '/api/timedtext': searchParams.get('lang') === 'en' && searchParams.get('fmt') === 'json3' && captions,
      '/oembed': id === 'plain-00001' && { title: 'A plain video', author_name: 'Someone', author_url: 'https://videos.invalid/@someone', thumbnail_url: 'https://pictures.invalid/plain.jpg' },
    }
    if (pathname === '/watch' && id === 'plain-00001')
      return response.writeHead(200, { 'Content-Type': 'text/html' }).end(watchPage)
    const answer = answers[pathname]
    // The empty object for the config path is truthy, so it still goes out with 200.
    sendJson(response, answer || { error: { code: 404 } }, answer ? 200 : 404)
  }, port)
}
