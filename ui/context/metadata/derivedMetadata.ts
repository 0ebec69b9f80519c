/*
 * Describes an attachment from its own words, without a model, and joins that draft with one a
 * model has written. Text is split into sentences, which are scored by how frequent their words
 * are; the best ones become the descriptions, and tags come from the same kind of count. Documents
 * and YouTube transcripts have separate entry points with their own stop words. The merge comes
 * last: it keeps the model's draft unless that is weak or thin, and then takes the derived one.
 * Nothing is kept between calls.
 */
import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import { DOCUMENT_STOP_WORDS, GENERIC_TAGS, TRANSCRIPT_STOP_WORDS } from './stopWords.ts'

/** Short and long description and the topics of an attachment. */
export interface AttachmentMetadataDraft { shortDescription: string, longDescription: string, tags: string[] }

export const MAX_SHORT = 140
const MAX_LONG = 1200
export const DEFAULT_TAG_COUNT = 8
const MAX_HIGHLIGHTS = 900
/**
 * Sentences are measured with sizeOf, so eight Han characters count as 8 + 2 × 8 = 24 and just
 * pass.
 */
const MIN_SENTENCE = 24
const MAX_SENTENCE = 300
const KEY_SENTENCES = 4
const MAX_PAIR = 42

/** Japanese and Chinese put no blank behind their signs. */
export const SENTENCE_END = /(?<=[.!?])\s+|(?<=[。！？])\s*/

/** As many letters as a text of the same content has in English. */
export const sizeOf = (text: string): number => text.length + 2 * (text.match(/[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}]/gu)?.length ?? 0)

export const collapse = (text: string): string => text.replace(/\s+/g, ' ').trim()

/**
 * Takes any value, as a model's answer may hold anything: what is no array gives an empty list,
 * and entries that are no strings are dropped. Lowercasing comes before the Set, so "Bird" and "
 * bird " become one tag, which keeps the place of the first.
 */
export function normalizeTags(tags: unknown): string[] {
  const names = Array.isArray(tags) ? tags.filter(tag => typeof tag === 'string').map(tag => collapse(tag).toLowerCase()) : []
  return [...new Set(names.filter(Boolean))]
}
const withoutGeneric = (tags: string[]) => tags.filter(tag => !GENERIC_TAGS.has(tag))

/** Enough letters to say something; a scan or a table of numbers has few. */
export const isReadableText = (text: string): boolean => (text.slice(0, 20_000).match(/\p{L}/gu)?.length ?? 0) >= 12

/**
 * A lone tag, a rule or table border, a bare link, or a line without a single letter such as "12 |
 * 40".
 */
const isNoise = (line: string) => !line || /^(?:<[^>]*>|[-=*_#|`~\s]+|https?:\S+|\[.*\]\(.*\))$/.test(line) || !/\p{L}/u.test(line)

/**
 * A line break ends a sentence too, so a heading stands alone and is dropped if it is too short.
 * Noise is removed by line, before the split, while its pattern can still match a whole line.
 */
function splitIntoSentences(text: string): string[] {
  const lines = text.split('\n').map(line => line.trim()).filter(line => !isNoise(line))
  const sentences = lines.flatMap(line => line.split(SENTENCE_END)).map(collapse).filter(sentence => sizeOf(sentence) >= MIN_SENTENCE)
  return sentences.flatMap((sentence) => {
    // An overlong sentence is cut at semicolons and spaced hyphens. If no part is long enough, it
    // stays whole and may exceed MAX_SENTENCE, so callers have to cut the result themselves.
    const parts = sentence.length > MAX_SENTENCE ? sentence.split(/(?<=;)\s+| - /).filter(part => part.length >= MIN_SENTENCE) : []
    return parts.length > 0 ? parts : [sentence]
  })
}

/**
 * Apostrophes and hyphens within a word keep it whole, as in "don't". In a script without blanks,
 * a whole run of characters up to the next sign counts as one word.
 */
const wordsOf = (text: string) => text.toLowerCase().match(/[\p{L}\p{N}][\p{L}\p{N}'-]*/gu) ?? []

const countEach = (items: readonly string[]) => items.reduce((counts, item) => counts.set(item, (counts.get(item) ?? 0) + 1), new Map<string, number>())

/**
 * Equal counts are ordered alphabetically, so the order does not depend on where a word first
 * appears.
 */
function mostFrequent(counts: Map<string, number>) {
  return [...counts].sort(([a, countOfA], [b, countOfB]) => countOfB - countOfA || a.localeCompare(b)).map(([item]) => item)
}

/** The sentences with the text's most frequent words, in the order of the text. Those at the beginning count a little more. */
function pickKeySentences({ rawContent, stopWords, maxSentences }: { rawContent: string, stopWords: ReadonlySet<string>, maxSentences: number }): string[] {
  const sentences = splitIntoSentences(rawContent)
  const counts = countEach(wordsOf(rawContent).filter(word => !stopWords.has(word)))
  const scored = sentences.map((sentence, position) => {
    const words = wordsOf(sentence).filter(word => !stopWords.has(word))
    // Dividing by the root of the word count lets long sentences gain, but not in proportion: nine
    // words that each occur twice in the text score 18 / 3 = 6, a single one 2 / 1 = 2. A sentence
    // of stop words alone has no words left, and the 1 keeps it from dividing by zero.
    const frequency = words.reduce((sum, word) => sum + (counts.get(word) ?? 0), 0) / Math.sqrt(words.length || 1)
    // The first sentence is raised by 30 percent, and the bonus shrinks evenly: the third of four
    // gets 1 + 0.3 × (1 - 2/4) = 1.15.
    return { sentence, position, score: frequency * (1 + 0.3 * (1 - position / sentences.length)) }
  })
  const best = scored.sort((a, b) => b.score - a.score || a.position - b.position).slice(0, Math.max(1, maxSentences))
  return best.sort((a, b) => a.position - b.position).map(({ sentence }) => sentence)
}

/** Seeds first, then pairs of words that come more than once, then single words. */
function deriveTags(
  { text, stopWords, maxTags = DEFAULT_TAG_COUNT, seedTags = [] }: { text: string, stopWords: ReadonlySet<string>, maxTags?: number, seedTags?: string[] },
): string[] {
  // The filter runs before words are paired, so two words form a pair even if a dropped one stood
  // between them: "care of parrots" gives "care parrots".
  const words = wordsOf(text).filter(word => word.length >= 4 && word.length <= 28 && !stopWords.has(word) && !GENERIC_TAGS.has(word))
  // Since slice(1) shifts the list by one, words[index] is the word before this one. A word that
  // follows itself makes no pair.
  const pairs = countEach(
    words.slice(1).flatMap((word, index) => word !== words[index] && `${words[index]} ${word}`.length <= MAX_PAIR ? `${words[index]} ${word}` : []),
  )
  const repeated = new Map([...pairs].filter(([, count]) => count >= 2))
  // The order of the spread is the ranking, as normalizeTags keeps the first of equal tags.
  // Generic tags go before the cut, so they use up no place.
  return withoutGeneric(normalizeTags([...seedTags, ...mostFrequent(repeated), ...mostFrequent(countEach(words))])).slice(0, Math.max(1, maxTags))
}

/** What a text says of itself, without a model. */
export function deriveDocumentMetadata(
  { attachmentName, rawContent, maxTags }: { attachmentName: string, rawContent: string, maxTags?: number },
): AttachmentMetadataDraft | undefined {
  // The collapsed text serves the check and the fallbacks. The sentence search gets rawContent,
  // because it needs the line breaks.
  const text = collapse(rawContent)
  if (!isReadableText(text))
    return undefined
  const sentences = pickKeySentences({ rawContent, stopWords: DOCUMENT_STOP_WORDS, maxSentences: KEY_SENTENCES })
  // This is the earliest of the chosen sentences, not the one with the highest score. If no
  // sentence was long enough, the beginning of the text is used.
  const shortDescription = collapse(sentences[0] ?? text).slice(0, MAX_SHORT) || `Document: ${attachmentName}`
  return {
    shortDescription,
    longDescription: (sentences.join(' ') || text).slice(0, MAX_LONG) || shortDescription,
    tags: deriveTags({ text: rawContent, stopWords: DOCUMENT_STOP_WORDS, maxTags }),
  }
}

const trimmed = (value: unknown) => typeof value === 'string' ? value.trim() : ''

/**
 * Brings stored metadata into one form: values that are no strings become empty, and the title
 * falls back to the attachment's name. A missing duration stays undefined, so callers can tell it
 * from zero; a negative one becomes 0.
 */
export function readYouTubeAttachmentFacts({ name, metadata }: Pick<AttachmentRow, 'name'> & Partial<Pick<AttachmentRow, 'metadata'>>) {
  const { title, author, channel, durationInSeconds } = metadata ?? {}
  return {
    title: trimmed(title) || name,
    author: trimmed(author),
    channelName: trimmed((channel as { name?: unknown } | undefined)?.name),
    durationInSeconds: Number.isFinite(durationInSeconds) ? Math.max(0, Math.round(durationInSeconds!)) : undefined,
  }
}

/** The spoken text without the times before each line. */
const transcriptOf = (content: string) => content.replace(/^[\s\S]*?\n-{10}\n/, '').replace(/^(?:\*\*[\d:]+\*\*)?[ \-]*(?:·|-)\s*/gm, '').trim()

export function deriveYouTubeMetadata(
  { attachment, rawContent, maxTags = DEFAULT_TAG_COUNT }: {
    attachment: Pick<AttachmentRow, 'type' | 'name' | 'metadata'>
    rawContent: string
    maxTags?: number
  },
): AttachmentMetadataDraft | undefined {
  const { title, author, channelName, durationInSeconds } = readYouTubeAttachmentFacts(attachment)
  // Drops everything up to the first line of ten hyphens, if there is one, and the times, so that
  // neither is counted as speech: "**0:15** · Hello" becomes "Hello".
  const transcript = transcriptOf(rawContent)
  if (attachment.type !== 'youTubeLink' || (!title && !transcript))
    return undefined
  const highlights = pickKeySentences({ rawContent: transcript, stopWords: TRANSCRIPT_STOP_WORDS, maxSentences: KEY_SENTENCES }).join(' ').slice(
    0,
    MAX_HIGHLIGHTS,
  )
  // Title, channel and author join the transcript, so a word of the title that is also spoken
  // ranks a little higher.
  const tags = deriveTags({ text: [title, channelName, author, transcript].join('\n'), stopWords: TRANSCRIPT_STOP_WORDS, maxTags: maxTags + 3 })
  const topics = tags.slice(0, 3).join(', ')
  const presenter = channelName || author
  // A video of 20 seconds would round to 0 minutes, so 1 is the least.
  const minutes = durationInSeconds === undefined ? undefined : Math.max(1, Math.round(durationInSeconds / 60))
  const shortDescription = collapse([title, presenter && `by ${presenter}`, topics && `covering ${topics}`].filter(Boolean).join(' ')).slice(0, MAX_SHORT)
    || `YouTube: ${attachment.name}`
  const longDescription = [
    title && `This YouTube video${presenter && ` by ${presenter}`}${minutes === undefined ? '' : ` (${minutes} minute${minutes === 1 ? '' : 's'})`}.`,
    topics && `Primary topics include ${topics}.`,
    highlights && `Transcript highlights: ${highlights}`,
  ].filter(Boolean).join(' ').slice(0, MAX_LONG)
  // The fallback tag is itself a generic one, so the merge uses it only when no better tag is
  // left.
  return { shortDescription, longDescription: longDescription || shortDescription, tags: tags.length > 0 ? tags.slice(0, maxTags) : ['youtube'] }
}

const isSame = (a: string, b: string) => a.trim().toLowerCase() === b.trim().toLowerCase()
const sentenceCount = (text: string) => text.split(SENTENCE_END).filter(Boolean).length

/** The description names only the kind or title of the video. */
function isWeakYouTubeMetadata(
  { attachment, shortDescription, longDescription }: AttachmentMetadataDraft & { attachment: MetadataSources['attachment'] },
): boolean {
  const long = longDescription.toLowerCase()
  return attachment.type === 'youTubeLink'
    && (long.includes('youtube attachment') || long.includes(`attachment ${attachment.name.toLowerCase()}`)
      || (sizeOf(shortDescription) < 28 && isSame(shortDescription, readYouTubeAttachmentFacts(attachment).title)))
}

/** Too thin to be of use, or only the file's name again. */
function isWeakModelMetadata({ attachmentName, shortDescription, longDescription, tags }: AttachmentMetadataDraft & { attachmentName: string }): boolean {
  // One match is enough to make the draft weak. Because sizes count Han and kana three times, nine
  // such characters (27) pass the first limit. The prefix test also catches the phrase that
  // noDescription gives when the model wrote nothing.
  return sizeOf(shortDescription) < 26
    || /^(?:attachment|document|youtube|webpage|video):/i.test(shortDescription)
    || isSame(shortDescription, attachmentName)
    || sizeOf(longDescription) < 120
    || isSame(longDescription, shortDescription)
    || sentenceCount(longDescription) < 2
    || withoutGeneric(normalizeTags(tags)).length < 2
}

function cut({ shortDescription, longDescription, tags }: AttachmentMetadataDraft, maxTags: number): AttachmentMetadataDraft {
  return { shortDescription: shortDescription.slice(0, MAX_SHORT), longDescription: longDescription.slice(0, MAX_LONG), tags: tags.slice(0, maxTags) }
}

interface MetadataSources {
  attachment: Pick<AttachmentRow, 'name'> & Partial<Pick<AttachmentRow, 'type' | 'metadata'>>
  modelMetadata: AttachmentMetadataDraft
  derivedMetadata?: AttachmentMetadataDraft
  maxTags?: number
}

/** Takes the text's own words where the model had little to say. */
export function mergeModelAndDerivedMetadata(
  { attachment, modelMetadata, derivedMetadata, maxTags = DEFAULT_TAG_COUNT }: MetadataSources,
): AttachmentMetadataDraft {
  const model = cut(modelMetadata, maxTags)
  // With nothing to compare, the model's draft stands even if it is weak.
  if (!derivedMetadata)
    return model
  const derived = cut(derivedMetadata, maxTags)
  // The model's tags come first and win the places when both lists together exceed maxTags.
  const combined = withoutGeneric(normalizeTags([...model.tags, ...derived.tags]).slice(0, maxTags))
  if (isWeakModelMetadata({ ...model, attachmentName: attachment.name }) || isWeakYouTubeMetadata({ ...model, attachment })) {
    const shortDescription = derived.shortDescription || model.shortDescription
    return {
      shortDescription,
      longDescription: derived.longDescription || model.longDescription || shortDescription,
      tags: [combined, derived.tags, model.tags].find(tags => tags.length > 0) ?? [],
    }
  }
  // A model's description below 40 gives way only to a longer one: 30 letters yield to 90, while
  // 45 stay whatever the derived text offers.
  const shortDescription = sizeOf(model.shortDescription) < 40 && derived.shortDescription.length > model.shortDescription.length
    ? derived.shortDescription
    : model.shortDescription
  // Drafts below 120 were handled above, so the size test here concerns those from 120 to 179. The
  // last test compares with the short description just chosen, which may be the derived one.
  const isThin = sizeOf(model.longDescription) < 180 || sentenceCount(model.longDescription) < 2 || isSame(model.longDescription, shortDescription)
  return {
    shortDescription,
    longDescription: isThin && derived.longDescription.length > model.longDescription.length ? derived.longDescription : model.longDescription,
    tags: combined.length > 0 ? combined : model.tags,
  }
}
