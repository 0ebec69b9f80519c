/*
 * Turns the raw reply of a model into a generated prompt, an improved prompt or tag suggestions.
 * Each of the three readers first looks for JSON in the reply and picks the wanted fields from it
 * by lists of likely keys. If that gives nothing usable, the prompt readers may take a fenced
 * block, and the tag reader goes through the lines of text. Undefined means that the reply could
 * not be read, which the caller has to tell apart from a result with empty lists. The functions
 * share only constants, so calls do not affect each other.
 */
import type { TagSuggestion } from '#ui/kit/assistant/PromptAITaggerResult.vue'
import type { PromptVariable } from '../../steps/promptVariables.ts'
import { isRecord } from '#shared/isRecord.ts'
import { extractJsonFromModelText } from '#ui/models/oneShot/extractJson.ts'
import { deriveTitle } from '../../library/deriveTitle.ts'
import { extractPromptVariables } from '../../steps/promptVariables.ts'
import { tagLimit } from './toolMessages.ts'

/** Models answer in many shapes. These functions find what is meant, and answer nothing where that is unclear. */

type FoundRecord = Record<string, unknown>

interface DescribedVariable extends PromptVariable { description?: string }

export interface GeneratedPrompt {
  title: string
  description: string
  text: string
  variables: DescribedVariable[]
  suggestedTags: string[]
}

export interface ImprovedPrompt { improvedText: string, changes: string[] }

/**
 * A blank string counts as missing, but other text comes back untrimmed, with its own indentation
 * and line ends.
 */
const textOf = (value: unknown): string | undefined => (typeof value === 'string' && value.trim()) || undefined
/**
 * The order of `keys` decides which text wins, not the order of the fields in the record.
 */
export const firstText = (record: FoundRecord, keys: readonly string[]): string | undefined => keys.map(key => textOf(record[key])).find(Boolean)

/**
 * Searched in this order, before the content and container keys. A value below one of these keys
 * is also read as a whole text, so its own keys can become headings.
 */
const TEXT_KEYS = ['text', 'prompt', 'promptText', 'improvedText', 'improvedPrompt']
const CONTENT_KEYS = ['content', 'body', 'template', 'instructions', 'value']
const CONTAINER_KEYS = ['sections', 'result', 'output', 'data', 'response', 'message']
const HEADING_KEYS = ['section', 'heading', 'label']
/** These keys describe a prompt and are not part of its text. */
const OTHER_KEYS = new Set([
  'title',
  'name',
  'description',
  'category',
  'tags',
  'suggestedtags',
  'variables',
  'changes',
  'error',
  'role',
  'type',
  'id',
  'message',
  ...HEADING_KEYS,
])
/**
 * Tells a chat message from a section: `role: "system"` names the speaker, while `role: "You are
 * X"` is part of the prompt.
 */
const CHAT_ROLE = /^(?:system|user|assistant)$/i
const DEEPEST = 4

interface TextPlace {
  /** The value stands where the text should: its keys are the text's sections, whatever their names. */
  isWhole?: boolean
  depth?: number
}

/** The text of a prompt, wherever in a parsed reply it stands. */
export function extractTextFromValue(value: unknown, { isWhole = false, depth = 0 }: TextPlace = {}): string | undefined {
  // Bounds the recursion: values at depths 0 to 4 are read, and deeper ones count as having no
  // text.
  if (depth > DEEPEST)
    return undefined
  if (typeof value === 'string')
    return textOf(value)
  // Only a value below a text key is read as whole. List items and sections are passed without a
  // key and so lose that mark.
  const inside = (inner: unknown, key = '') => extractTextFromValue(inner, { isWhole: TEXT_KEYS.includes(key), depth: depth + 1 })
  if (Array.isArray(value)) {
    // The heading is put back here because heading keys are left out when the item's own text is
    // read. `{"heading":"TASK","content":"Do it"}` becomes "TASK:" with "Do it" on the next line.
    const pieces = value.flatMap((item) => {
      const text = typeof item === 'string' || isRecord(item) ? inside(item) : undefined
      const heading = isRecord(item) ? firstText(item, HEADING_KEYS) : undefined
      return text ? [heading ? `${heading}:\n${text}` : text] : []
    })
    return pieces.join('\n\n') || undefined
  }
  if (!isRecord(value))
    return undefined
  // Keys that are not known as descriptive count as sections. `role` is one of the descriptive
  // keys, but counts in a whole text unless it names a chat speaker.
  const isSection = (key: string): boolean =>
    !OTHER_KEYS.has(key.toLowerCase()) || (isWhole && key.toLowerCase() === 'role' && !CHAT_ROLE.test(String(value[key])))
  const sections = Object.entries(value).filter(([key]) => isSection(key)).flatMap(([key, inner]) => {
    const text = inside(inner)
    return text ? [{ key, text }] : []
  })
  // A single section gives its text without the key as a heading, and no section gives undefined.
  const joined = sections.length === 1 ? sections[0]!.text : sections.map(({ key, text }) => `${key}:\n${text}`).join('\n\n') || undefined
  // Must come before the search by key. For `role`, `instructions` and `output` side by side, that
  // search would return the instructions alone and lose the other two.
  if (isWhole && sections.length > 1 && !TEXT_KEYS.some(key => key in value))
    return joined
  // The first key with a text wins, so a direct text field goes before a container that may hold
  // one.
  for (const key of [...TEXT_KEYS, ...CONTENT_KEYS, ...CONTAINER_KEYS]) {
    // A `message` that is plain text is a remark of the model, not the prompt.
    const text = key === 'message' && typeof value[key] === 'string' ? undefined : inside(value[key], key)
    if (text)
      return text
  }
  // Reached when no known key held a text, as with `IDENTITY` and `TASK` at the top of a reply.
  return joined
}

/** A prompt in words may speak of JSON itself. Only what is the whole reply, or has a field for the text, counts as the answer. */
function isAnswer(reply: string, value: FoundRecord): boolean {
  // The pattern accepts an object at the very start, also behind an opening fence. `Answer as
  // {"city": "Rome"}` fails both tests, so the sentence is not mistaken for an answer.
  return /^\s*(?:```\w*\s*)?\{/.test(reply) || [...TEXT_KEYS, ...CONTENT_KEYS, ...CONTAINER_KEYS].some(key => key in value)
}

/**
 * The number of characters before the fence that are searched for words such as "prompt" or
 * "example".
 */
const LEAD_IN = 160

/** The first fenced block, when the words before it call it a prompt. */
export function extractPromptFromFence(reply: string): string | undefined {
  const start = reply.indexOf('```')
  const leadIn = reply.slice(Math.max(0, start - LEAD_IN), Math.max(0, start)).toLowerCase()
  // Without a fence, without "prompt" in the lead-in or without a closing fence on a new line, the
  // defaults leave `content` empty and the result is undefined.
  const [, info = '', content = ''] = start < 0 || !leadIn.includes('prompt') ? [] : /^```([^\n]*)\n([\s\S]*?)\n```/.exec(reply.slice(start)) ?? []
  if (!info.trim().toLowerCase().startsWith('json'))
    return textOf(content)
  // These words announce an example, not the answer.
  return /example|format|schema|shape/.test(leadIn) ? undefined : extractTextFromValue(extractJsonFromModelText(content))
}

/**
 * These count only at the start of the reply, since a good prompt may well contain them further
 * on. They are compared with lowercased text, so they must be in lower case.
 */
const REFUSALS = ['error:', 'failed ', 'unable to ', 'i cannot', 'i can\'t', 'i am unable', 'i\'m unable']
const APOLOGIES = ['i am sorry', 'i\'m sorry', 'sorry,']
const DENIALS = ['cannot', 'can\'t', 'unable', 'won\'t', 'will not', 'not able']

/**
 * An apology alone is no refusal; a denial must occur somewhere in the reply, too. `useModelTool`
 * asks this only after a reply could not be read, to choose the error to show.
 */
export function looksLikeRefusal(reply: string): boolean {
  const text = reply.toLowerCase()
  return REFUSALS.some(start => text.startsWith(start)) || (APOLOGIES.some(start => text.startsWith(start)) && DENIALS.some(word => text.includes(word)))
}

/**
 * Strips list marks, quotes, brackets and blanks: `- "qa".` becomes `qa`. A `#` goes only at the
 * front, so `C#` stays whole.
 */
const cleanTag = (tag: string): string => tag.trim().replace(/^[-*•#"'`[\s]+|["'`.\]\s]+$/g, '')

/** Tags from a list, or from a text that separates them; each once, whatever its case. */
export function readTags(value: unknown): string[] {
  // A single value is wrapped so that it is handled like a list. Items that are neither text nor a
  // record with a name add nothing.
  const candidates = [value].flat().flatMap(item => (isRecord(item) ? firstText(item, ['name', 'tag', 'label']) : textOf(item))?.split(/[,;]/) ?? [])
  const tags = candidates.map(cleanTag).filter(Boolean)
  // The first spelling stays: "Review, review" gives "Review".
  return tags.filter((tag, index) => tags.findIndex(other => other.toLowerCase() === tag.toLowerCase()) === index)
}

function tagsFromParsedValue(value: unknown): TagSuggestion | undefined {
  if (!isRecord(value)) {
    const primary = readTags(value)
    return primary.length ? { primary, secondary: [] } : undefined
  }
  // The keys with the `Tags` ending are read only where the short key is missing or null. The
  // plain list counts only when both primary and secondary are empty.
  const [primary, secondary, plain] = [
    readTags(value.primary ?? value.primaryTags),
    readTags(value.secondary ?? value.secondaryTags),
    readTags(value.tags ?? value.suggestedTags),
  ]
  // A category may come as a list, of which the first item is taken.
  const category = textOf([value.category].flat()[0])
  if (primary.length || secondary.length)
    return { primary, secondary, category }
  return plain.length ? { primary: plain, secondary: [], category } : undefined
}

const MOST_WORDS = 3
/** A sentence has commas too, but seldom only short pieces. */
const isTagList = (tags: readonly string[]): boolean => tags.every(tag => tag.split(/\s+/).length <= MOST_WORDS)

/** Tags from a reply in words: "Primary tags: a, b", list items, and lines with commas. */
function parseTagsFromText(reply: string): TagSuggestion | undefined {
  const found = { primary: [] as string[], secondary: [] as string[] }
  // Carries over from line to line: items belong to the last tags label above them, and to primary
  // before the first label.
  let section: keyof typeof found = 'primary'
  let category: string | undefined
  for (const line of reply.split(/\r?\n/).map(line => line.trim()).filter(Boolean)) {
    // Heading and bold marks are removed first, so that `**Primary tags:** notes, work` is seen as
    // a label with its value.
    const [, label, value = ''] = /^(category|(?:suggested |primary |secondary )?tags|primary|secondary):(.*)$/i.exec(line.replace(/^#+ |\*\*/g, '')) ?? []
    if (label?.toLowerCase() === 'category') {
      category = cleanTag(value) || undefined
    }
    else if (label) {
      section = label.toLowerCase().startsWith('secondary') ? 'secondary' : 'primary'
      found[section].push(value)
    }
    else if (/^(?:[-*•]|\d+[.)])\s|[,;]/.test(line)) {
      // The number of a list item has to go here, because `cleanTag` removes bullets but not
      // digits.
      const tags = readTags(line.replace(/^\d+[.)]\s/, ''))
      if (isTagList(tags))
        found[section].push(...tags)
    }
  }
  // Splits the values that were pushed whole after a label, and drops repeats within each section.
  const [primary, secondary] = [readTags(found.primary), readTags(found.secondary)]
  return primary.length || secondary.length ? { primary, secondary, category } : undefined
}

export function readGeneratedPrompt(reply: string, description: string): GeneratedPrompt | undefined {
  const value = [extractJsonFromModelText(reply, ['text', 'prompt', 'title', 'description', 'variables', 'suggestedTags'])].find(isRecord)
  const text = (value && isAnswer(reply, value) ? extractTextFromValue(value) : undefined) ?? extractPromptFromFence(reply)
  if (!text)
    return undefined
  // Descriptions are looked up by name, because the variables themselves are taken from the text.
  // One that the model lists but does not use in the text is left out.
  const described = new Map(
    [value?.variables].flat().filter(isRecord).flatMap(({ name, description }) =>
      textOf(name) && textOf(description) ? [[textOf(name)!, textOf(description)!]] : [],
    ),
  )
  return {
    title: firstText(value ?? {}, ['title', 'name']) ?? deriveTitle(description),
    description: firstText(value ?? {}, ['description', 'summary']) ?? '',
    text,
    variables: extractPromptVariables(text).map(variable => ({ ...variable, description: described.get(variable.name) })),
    suggestedTags: readTags(value?.suggestedTags ?? value?.tags),
  }
}

export function readImprovedPrompt(reply: string): ImprovedPrompt | undefined {
  const value = extractJsonFromModelText(reply, ['improvedText', 'changes'])
  const record = isRecord(value) ? value : {}
  // The fence is tried only when the field is missing or null. A field that is there but blank
  // makes the reply unreadable.
  const improvedText = extractTextFromValue(record.improvedText, { isWhole: true }) ?? (record.improvedText == null ? extractPromptFromFence(reply) : undefined)
  return improvedText ? { improvedText, changes: [record.changes].flat().flatMap(change => extractTextFromValue(change) ?? []) } : undefined
}

export function readSuggestedTags(reply: string, { existing, maxTags }: { existing: readonly string[], maxTags: number }): TagSuggestion | undefined {
  const value = extractJsonFromModelText(reply, ['primary', 'secondary', 'primaryTags', 'secondaryTags', 'tags', 'suggestedTags', 'category'])
  // Lines are read only when no JSON was found at all. Parsed JSON without tags gives undefined.
  const found = tagsFromParsedValue(value) ?? (value === undefined ? parseTagsFromText(reply) : undefined)
  if (!found)
    return undefined
  const known = new Set(existing.map(tag => tag.toLowerCase()))
  const isNew = (tag: string) => !known.has(tag.toLowerCase())
  // Known tags are removed before the cut, so they take no places. Secondary tags get what primary
  // ones leave. If all were known, the result has two empty lists and is not undefined.
  const primary = found.primary.filter(isNew).slice(0, tagLimit(maxTags))
  return { ...found, primary, secondary: found.secondary.filter(isNew).slice(0, tagLimit(maxTags) - primary.length) }
}
