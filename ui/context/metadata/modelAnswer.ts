/*
 * Turns whatever a model answered into a complete draft. It looks for JSON in the answer and again
 * inside the two description fields, and takes the candidate with the most usable fields; without
 * any, the answer is read as plain text. Text that looks like JSON is not passed on as a
 * description, and a stock phrase with the attachment's name fills what stays empty.
 */
import type { AttachmentMetadataDraft } from './derivedMetadata.ts'
import { extractJsonFromModelText } from '#ui/models/oneShot/extractJson.ts'
import { collapse, DEFAULT_TAG_COUNT, MAX_SHORT, normalizeTags, SENTENCE_END } from './derivedMetadata.ts'

const KEYS = ['shortDescription', 'longDescription', 'tags'] as const
const MAX_PLAIN = 2000

type Answer = Partial<Record<typeof KEYS[number], unknown>>

const looksLikeJson = (text: string) => /^\s*[{[]|"(?:shortDescription|longDescription|tags)"\s*:/.test(text)

const readAnswer = (text: string) => extractJsonFromModelText(text, KEYS) as Answer | undefined

/**
 * One point for each usable field. An outer answer whose only field holds JSON scores 0, the full
 * answer inside it 3.
 */
function scoreOf(answer: Answer) {
  return KEYS.filter(key => typeof answer[key] === 'string' ? !looksLikeJson(answer[key]) && answer[key].trim() : Array.isArray(answer[key])).length
}

const textIn = (value: unknown) => typeof value === 'string' && !looksLikeJson(value) ? collapse(value) : ''

/** The description when the model has given none. */
export const noDescription = (name: string): string => `Attachment: ${name}`

/** The first sentence, or as many words as fit. */
function shorten(text: string): string {
  const [sentence = text] = text.split(SENTENCE_END)
  // One place is kept for the ellipsis, and a word cut in two is removed with the blank before it.
  return sentence.length <= MAX_SHORT ? sentence : `${sentence.slice(0, MAX_SHORT - 1).replace(/\s\S*$/, '')}…`
}

/** What a model wrote of an attachment. Some put the whole answer into one of its fields, or write no JSON at all. */
export function parseModelMetadataAnswer(
  { responseText, fallbackName, maxTags = DEFAULT_TAG_COUNT }: { responseText: string, fallbackName: string, maxTags?: number },
): AttachmentMetadataDraft {
  const outer = readAnswer(responseText)
  const inner = [outer?.shortDescription, outer?.longDescription]
    .filter(value => typeof value === 'string' && looksLikeJson(value))
    .map(value => readAnswer(value as string))
  // The sort is stable, so the outer answer wins a tie.
  const [best] = [outer, ...inner].filter(answer => typeof answer === 'object' && answer !== null).sort((a, b) => scoreOf(b!) - scoreOf(a!))
  const plain = best ? '' : collapse(responseText.replace(/```\w*/g, '')).slice(0, MAX_PLAIN)
  const nothing = noDescription(fallbackName)
  const short = textIn(best?.shortDescription)
  const long = textIn(best?.longDescription) || short || textIn(plain)
  return {
    shortDescription: (short || shorten(long)).slice(0, MAX_SHORT) || nothing,
    longDescription: long || nothing,
    tags: normalizeTags(best?.tags).slice(0, maxTags),
  }
}
