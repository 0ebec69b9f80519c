import type { TranscriptSegment } from '#shared/web/webContent.ts'

/** The part of the client's answer that is read here. */
interface TranscriptInfo {
  selectedLanguage?: string
  transcript?: { content?: { body?: { initial_segments?: readonly object[] | null } | null } | null }
}

interface RawSegment { snippet?: { text?: string }, start_ms?: string, end_ms?: string }

export const normalizeTranscriptText = (text: string): string => text.replace(/\s+/g, ' ').trim()

/** A watch page also holds menus and hints; only a text of some length can be what was said. */
export function hasMeaningfulDefuddleTranscript(text: string): boolean {
  const normalized = normalizeTranscriptText(text)
  return normalized.length >= 180 && normalized.split(' ').length >= 35
}

export function extractTranscriptSegmentsFromYoutubeInfo({ selectedLanguage, transcript }: TranscriptInfo, log: { warn: (text: string) => void }): TranscriptSegment[] {
  const segments = transcript?.content?.body?.initial_segments as readonly RawSegment[] | undefined
  if (!Array.isArray(segments))
    return []
  const found = segments.flatMap(({ snippet, start_ms, end_ms }) => {
    const text = normalizeTranscriptText(snippet?.text ?? '')
    const [start, end] = [start_ms, end_ms].map(time => Number.parseInt(time ?? '', 10))
    // A missing time is not a number, and every comparison with it is false.
    return text
      ? [{ text, offset: start! > 0 ? start! / 1000 : 0, duration: end! > start! ? (end! - start!) / 1000 : 0, lang: selectedLanguage || undefined }]
      : []
  })
  if (found.length === 0)
    log.warn('TranscriptInfo was returned but no transcript segments were extracted')
  return found
}
