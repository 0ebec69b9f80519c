import type { TranscriptSegment } from '#shared/web/webContent.ts'

/** Captions as the video service sends them, when it is asked for JSON. Times are in milliseconds. */
export interface CaptionFile { events?: { tStartMs?: number, dDurationMs?: number, segs?: { utf8?: string }[] }[] }

interface CaptionTrack { language_code: string, kind?: string }

/** The voices of a video. The id of each is its language with a number, such as "en-US.4". */
interface Voices {
  audio_tracks?: { audio_track_id?: string, default_caption_track_index?: number }[]
  default_audio_track_index?: number
}

const ORIGINAL_VOICE = '.4'

/** Without the region. */
const languageOf = (code?: string) => code?.split(/[-.]/)[0]

/** What a person has written in the language that is spoken, else what a machine has heard. Of a dubbed video, the machine hears each voice. */
export function chooseCaptions<Track extends CaptionTrack>(tracks: readonly Track[], voices: Voices = {}): Track | undefined {
  const tracksLike = (code?: string) => tracks.filter(({ language_code }) => languageOf(language_code) === languageOf(code))
  const heard = tracks.filter(({ kind }) => kind === 'asr')
  const isHeardInOne = new Set(heard.map(({ language_code }) => languageOf(language_code))).size === 1
  const { audio_tracks: all = [], default_audio_track_index: usual = -1 } = voices
  const voice = all.find(({ audio_track_id: id }) => id?.endsWith(ORIGINAL_VOICE)) ?? all[usual]
  let fitting = tracksLike(isHeardInOne ? heard[0]!.language_code : voice?.audio_track_id)
  if (fitting.length === 0)
    fitting = tracksLike((tracks[voice?.default_caption_track_index ?? -1] ?? heard[0] ?? tracks[0])?.language_code)
  return fitting.find(({ kind }) => kind !== 'asr') ?? fitting[0]
}

/** What is said, each piece with its time. */
export function readCaptions({ events = [] }: CaptionFile, lang?: string): TranscriptSegment[] {
  return events.flatMap(({ tStartMs = 0, dDurationMs = 0, segs = [] }) => {
    const text = segs.map(({ utf8 = '' }) => utf8).join('').replace(/\s+/g, ' ').trim()
    return text ? [{ text, offset: tStartMs / 1000, duration: dDurationMs / 1000, lang }] : []
  })
}
