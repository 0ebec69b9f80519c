/*
 * Turns the free text of a model's reply into typed personas and examples. JSON is first extracted
 * from the reply, then each field is checked by itself, so a bad mode or flag is lost without
 * spoiling the rest. A persona without a system prompt, or a list without a complete pair, gives
 * undefined instead of an empty result. The flags a model sets are kept apart from the user's own
 * extras until mergeExtras joins them.
 */
import type { FewShotPrompt } from '#ui/data/schema/personaRecords.ts'
import type { SystemPrompt } from '#ui/data/schema/selections.ts'
import { isRecord } from '#shared/isRecord.ts'
import { PROMPT_MODES } from '#ui/chat/split/splitOptions.ts'
import { copyRecord } from '#ui/core/json.ts'
import { normalizeTagList } from '#ui/kit/search/tagList.ts'
import { extractJsonFromModelText } from '#ui/models/oneShot/extractJson.ts'
import { extractTextFromValue, firstText, readTags } from '#ui/prompts/studio/assistant/toolReplies.ts'

/** What a model may switch on a persona. Whether examples are shown in conversations is the user's choice. */
const MODEL_FLAGS = ['hideAndIsolateSystemPrompt', 'isolateResponse', 'autoResponder'] as const
/**
 * The literal false makes the compiler refuse a result in which a model has switched on the
 * showing of examples.
 */
export type GeneratedExtras = Partial<Record<typeof MODEL_FLAGS[number], boolean>> & { showFewShotPromptsInConversation: false }

export interface ImprovedPersona { systemPrompt: string, systemPromptMode?: SystemPrompt['mode'], description?: string, extras: GeneratedExtras }
export interface GeneratedPersona extends ImprovedPersona { name: string, fewShotPrompts: FewShotPrompt[], suggestedTags: string[] }

/**
 * Accepts real booleans, false included, so a model can also switch a flag off. A flag it leaves
 * out stays absent, which mergeExtras needs to tell "off" from "not mentioned".
 */
export function sanitizeGeneratedExtras(value: unknown): GeneratedExtras {
  const flags = isRecord(value) ? MODEL_FLAGS.flatMap(flag => typeof value[flag] === 'boolean' ? [[flag, value[flag]]] : []) : []
  return { ...Object.fromEntries(flags), showFewShotPromptsInConversation: false }
}

type Extras = Record<string, unknown> | null

/** The persona's own extras with the flags that the model has set. */
export function mergeExtras(own: Extras, generated: GeneratedExtras): Extras {
  // Takes the fixed false out, as it would otherwise look like a choice to be merged.
  const { showFewShotPromptsInConversation: _, ...flags } = generated
  // Later spreads win: own extras, then the model's flags, then the user's setting. With
  // autoResponder true in the user's extras and just isolateResponse true from the model, both end
  // up true.
  return { ...copyRecord(own), ...flags, showFewShotPromptsInConversation: own?.showFewShotPromptsInConversation === true }
}

/** Pairs, however the model has written them down. What has no answer, or no question, is no example. */
export function readExamples(value: unknown): FewShotPrompt[] {
  // Wrapping and flattening lets a single object pass as a list of one. Entries that are not
  // records are skipped.
  const said = [value].flat().filter(isRecord).flatMap((item): FewShotPrompt[] => {
    const [user, assistant] = [firstText(item, ['user', 'question', 'input']), firstText(item, ['assistant', 'answer', 'output'])]
    if (user && assistant)
      return [{ type: 'user', text: user }, { type: 'assistant', text: assistant }]
    const text = firstText(item, ['text', 'content'])
    // The type goes before the role, and whatever is not 'user' counts as an answer.
    return text ? [{ type: (item.type ?? item.role) === 'user' ? 'user' : 'assistant', text }] : []
  })
  // Looks at the neighbours in the unfiltered list. Of user, user, assistant, assistant the middle
  // two stay: the first has no answer directly after it, the last no question directly before it.
  return said.filter(({ type }, index) => type === 'user' ? said[index + 1]?.type === 'assistant' : said[index - 1]?.type === 'user')
}

function readPersona(reply: string) {
  const value = extractJsonFromModelText(reply, [
    'systemPrompt',
    'prompt',
    'systemPromptMode',
    'name',
    'description',
    'extras',
    'fewShotPrompts',
    'suggestedTags',
  ])
  const record = isRecord(value) ? value : {}
  // The second name counts when the first is missing or null, not when it is an empty text.
  const systemPrompt = extractTextFromValue(record.systemPrompt ?? record.prompt, { isWhole: true })
  // Looking the mode up rather than casting it keeps invented values out; they become undefined.
  const mode = PROMPT_MODES.find(({ value }) => value === record.systemPromptMode)?.value as SystemPrompt['mode']
  // Without a system prompt nothing else is worth keeping, so a reply with just a name is refused
  // too.
  return systemPrompt
    ? {
        record,
        persona: { systemPrompt, systemPromptMode: mode, description: firstText(record, ['description']), extras: sanitizeGeneratedExtras(record.extras) },
      }
    : undefined
}

export const readImprovedPersona = (reply: string): ImprovedPersona | undefined => readPersona(reply)?.persona

export function readGeneratedPersona(reply: string): GeneratedPersona | undefined {
  // The empty object allows destructuring after a failed reading. Record and persona are set
  // together, which is why the assertions below hold.
  const { record, persona } = readPersona(reply) ?? {}
  return persona
    && {
      ...persona,
      name: firstText(record!, ['name', 'title']) ?? '',
      fewShotPrompts: readExamples(record!.fewShotPrompts),
      suggestedTags: normalizeTagList(readTags(record!.suggestedTags ?? record!.tags)),
    }
}

export function readFewShots(reply: string): FewShotPrompt[] | undefined {
  const value = extractJsonFromModelText(reply, ['fewShotPrompts', 'examples', 'user', 'assistant'])
  // Falls back to the object itself, so that a lone pair without a surrounding list is read as
  // well.
  const found = readExamples(isRecord(value) ? value.fewShotPrompts ?? value.examples ?? value : value)
  // An empty list would look like a success, so it is reported as undefined.
  return found.length > 0 ? found : undefined
}
