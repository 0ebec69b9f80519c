/*
 * Turns what is known of a video into the text and metadata of its attachment. The transcript
 * segments become lines that start with a clock time, or bullets when a single text has no times
 * in it. When no transcript results, the metadata says hasText: false, which addWebAttachments.ts
 * reads to try again later.
 */
import type { TranscriptSegment, YouTubeInfo } from '#shared/web/webContent.ts'
import type { AttachmentMetadata } from '#ui/data/schema/schema.ts'

const MAX_PIECE = 220

const collapse = (text: string) => text.replace(/\s+/g, ' ').trim()

/** Whole sentences, or as many words as fit on a line where there are none. */
function splitTranscriptText(text: string): string[] {
  const whole = collapse(text)
  if (whole.length <= MAX_PIECE)
    return whole ? [whole] : []
  const sentences = whole.split(/(?<=[.!?]) /)
  // The limit only decides whether to split: a short text with several sentences stays one piece,
  // and a sentence longer than 220 characters is kept whole.
  if (sentences.length > 1)
    return sentences
  const lines = ['']
  for (const word of whole.split(' ')) {
    const longer = lines.at(-1) ? `${lines.at(-1)} ${word}` : word
    // With 215 characters on the line, an 8-letter word would make 224, so it opens a new line. An
    // empty line takes any word, so a single word above the limit stands alone instead of leaving
    // an empty line before it.
    longer.length > MAX_PIECE && lines.at(-1) ? lines.push(word) : lines.splice(-1, 1, longer)
  }
  return lines
}

function parseTimestampedTranscript(text: string): { timestamp: string, text: string }[] {
  const whole = collapse(text)
  // The digit checks on both sides keep parts of longer numbers from counting as times, as in
  // "1:234".
  const marks = [...whole.matchAll(/(?:\*\*)?(?<!\d)(\d{1,2}:\d{2}(?::\d{2})?)(?!\d)(?:\*\*)?(?:\s*·)?/g)]
  // Fewer than two times do not make a timed transcript; the caller then falls back to bullets.
  if (marks.length < 2)
    return []
  // Each text runs from the end of its mark to the start of the next. The last has no next mark,
  // so its slice runs to the end.
  return marks
    .map((mark, index) => ({ timestamp: mark[1]!, text: whole.slice(mark.index + mark[0].length, marks[index + 1]?.index).replace(/^[·\-:\s]+/, '').trim() }))
    .filter(entry => entry.text)
}

/** "1:02:05" */
export function clockTime(seconds: number): string {
  const whole = Math.floor(seconds)
  // 3725 seconds give 1 hour, 62 % 60 = 2 minutes and 5 seconds: "1:02:05". Without hours the
  // minutes are not padded, so 65 gives "1:05".
  const [hours, minutes, rest] = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60, String(whole % 60).padStart(2, '0')]
  return hours > 0 ? `${hours}:${String(minutes).padStart(2, '0')}:${rest}` : `${minutes}:${rest}`
}

function linesAt(timestamp: string, text: string) {
  // Only the first piece carries the time; the others are indented below it.
  return splitTranscriptText(text).map((piece, index) => index === 0 ? `**${timestamp}** · ${piece}` : `   · ${piece}`)
}

export function formatYouTubeTranscript(segments: readonly Partial<TranscriptSegment>[] | null = []): string {
  const spoken = (segments ?? [])
    .map(({ text = '', offset, duration }) => ({
      text: text.trim(),
      offset: Number.isFinite(offset) ? offset! : 0,
      duration: Number.isFinite(duration) ? duration! : 0,
    }))
    .filter(({ text }) => text)
  const [only, second] = spoken
  // Some sources give the whole transcript as one text with the times in it.
  if (only && !second && only.offset === 0 && only.duration === 0) {
    const lines = parseTimestampedTranscript(only.text).flatMap(({ timestamp, text }) => linesAt(timestamp, text))
    return (lines.length > 0 ? lines : splitTranscriptText(only.text).map(piece => `- ${piece}`)).join('\n')
  }
  return spoken.flatMap(({ text, offset }) => linesAt(clockTime(offset), text)).join('\n')
}

/** A video as its attachment stores it: its facts with the transcript, and what the library shows of it. */
export function buildYouTubeAttachmentContent(info: Partial<YouTubeInfo>): { metadata: AttachmentMetadata & { title: string }, content: string } {
  const videoId = info.id?.trim() || undefined
  const title = info.title || 'YouTube Video'
  const transcript = formatYouTubeTranscript(info.transcript)
  const metadata = {
    title,
    videoId,
    url: videoId && `https://www.youtube.com/watch?v=${encodeURIComponent(videoId)}`,
    durationInSeconds: info.duration_in_seconds,
    channel: info.channel,
    author: info.author,
    thumbnailUrl: info.thumbnail_url?.trim() || (videoId && `https://i.ytimg.com/vi/${encodeURIComponent(videoId)}/hqdefault.jpg`),
    ...!transcript && { hasText: false },
  }
  const content = [
    `Title: ${title}`,
    `Author: ${info.author || '-'}`,
    `Channel: ${info.channel?.name || '-'}`,
    `Duration in Seconds: ${info.duration_in_seconds ?? '-'}`,
    'Transcript:',
    '----------',
    transcript || '-',
  ].join('\n')
  return { metadata, content }
}
