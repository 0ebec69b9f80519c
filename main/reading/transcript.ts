import type { TranscriptSegment } from '#shared/web/webContent.ts'

/** Captions as the video service sends them, when it is asked for JSON. Times are in milliseconds. */
export interface CaptionFile { events?: { tStartMs?: number, dDurationMs?: number, segs?: { utf8?: string }[] }[] }

interface CaptionTrack { language_code: string, kind?: string }

/** What a person has written in the language that is spoken, else what a machine has heard. */
export function chooseCaptions<Track extends CaptionTrack>(tracks: readonly Track[]): Track | undefined {
  const heard = tracks.find(({ kind }) => kind === 'asr')
  return tracks.find(({ kind, language_code }) => kind !== 'asr' && (!heard || language_code === heard.language_code)) ?? heard
}

/** What is said, each piece with its time. */
export function readCaptions({ events = [] }: CaptionFile, lang?: string): TranscriptSegment[] {
  return events.flatMap(({ tStartMs = 0, dDurationMs = 0, segs = [] }) => {
    const text = segs.map(({ utf8 = '' }) => utf8).join('').replace(/\s+/g, ' ').trim()
    return text ? [{ text, offset: tStartMs / 1000, duration: dDurationMs / 1000, lang }] : []
  })
}
