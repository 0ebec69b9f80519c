/*
 * Holds the wording of the four persona tools: a fixed system prompt for each, and a function that
 * builds the matching user message from the options and, except for the generator, the persona.
 * The system prompts fix the JSON shape of the reply, so their keys have to agree with what the
 * readers of the replies look for. The messages are lists of optional paragraphs, in which an
 * empty piece vanishes without leaving a gap.
 */
import type { FewShotPrompt } from '#ui/data/schema/personaRecords.ts'
import type { PersonaDraft } from '../assistants/personaDraft.ts'
import type { TraitProfile } from './personaTraits.ts'
import { buildTraitProfileText } from './personaTraits.ts'

export interface GeneratorOptions {
  description: string
  includeTags: boolean
  tagCount: number
  includeFewShots: boolean
  fewShotPairCount: number
  traits: TraitProfile
}
export interface ImproverOptions { improvementNotes: string, traits: TraitProfile }
export interface TaggerOptions { tagCount: number, customInstructions: string }
/**
 * The mode does not reach the model: fewShotMessage reads just the count and the instructions.
 */
export interface FewShotOptions { pairCount: number, mode: 'add' | 'replace', customInstructions: string }

/**
 * Shared by the generator and the improver, so a change here alters both.
 */
const PERSONA_RULES = `A persona is a system prompt with which a language model answers in a chat.

## The system prompt
- Address the model as "you". Say first who it is and what it is there for.
- Describe what it does and how it speaks so that one could check it. Leave out what every model does anyway.
- Say what it never does, and what it does when something is missing or unclear.
- Write it in the language in which the persona was described.`

/**
 * The three names must match MODEL_FLAGS in personaReplies.ts, since sanitizeGeneratedExtras drops
 * every other key.
 */
const EXTRAS_RULES = `"extras" holds three switches. Leave each out unless the persona clearly needs it:
- "hideAndIsolateSystemPrompt": what it is told to say first stays hidden
- "isolateResponse": other personas do not read its answers
- "autoResponder": it answers after every reply of the chat by itself`

/**
 * One object per pair. readExamples turns it into two messages, the question before the answer.
 */
const EXAMPLE_SHAPE = '{ "user": "what a user asks", "assistant": "the persona\'s answer" }'

/**
 * The keys are those that readGeneratedPersona looks up. Renaming one here without the reader
 * loses that field, and without a system prompt the whole reply counts as unreadable.
 */
export const PERSONA_GENERATOR_SYSTEM_PROMPT = `You write personas for a chat program.

${PERSONA_RULES}

${EXTRAS_RULES}

## Output format
Answer with valid JSON only, in this shape:
{
  "name": "at most 40 characters",
  "description": "what the persona is for, in one short sentence",
  "systemPrompt": "the complete system prompt",
  "systemPromptMode": "append, prepend or replace: how it joins the chat's own system prompt, usually append",
  "extras": {},
  "fewShotPrompts": [${EXAMPLE_SHAPE}],
  "suggestedTags": ["tag"]
}`

/**
 * Asks for the complete prompt rather than for the changes, because the reader takes the text as
 * it is and merges nothing. A mode or description left out arrives as undefined, which tells a
 * caller that the model proposed none.
 */
export const PERSONA_IMPROVER_SYSTEM_PROMPT = `You improve personas of a chat program. Keep their purpose, their language and every fact, and change only what makes their answers better.

${PERSONA_RULES}

${EXTRAS_RULES}

## Output format
Answer with valid JSON only, in this shape:
{
  "systemPrompt": "the complete improved system prompt",
  "systemPromptMode": "append, prepend or replace; leave it out to keep it",
  "description": "only when the old one no longer fits",
  "extras": {}
}`

export const PERSONA_TAGGER_SYSTEM_PROMPT = `You choose tags by which people find their chat personas again. Tag what a persona is for, with established words that one would search for, in kebab case.

Answer with valid JSON only: { "primary": ["core purpose"], "secondary": ["nuance"] }`

/**
 * The ban on repeating works because fewShotMessage sends the existing examples along with the
 * persona.
 */
export const FEW_SHOT_SYSTEM_PROMPT = `You write example exchanges that show a language model how a persona answers.
- Each answer follows the persona's system prompt to the letter, in its tone and length.
- The questions are what its users would really ask, each of another kind; one of them is hard.
- Repeat none of the examples that exist.

Answer with valid JSON only: { "fewShotPrompts": [${EXAMPLE_SHAPE}] }`

/**
 * Drops each falsy piece before joining, so callers can write `condition && text` and need not
 * care about blank lines.
 */
const paragraphs = (...pieces: (string | false | null | undefined)[]): string => pieces.filter(Boolean).join('\n\n')
/**
 * Instructions of nothing but spaces give an empty text, which paragraphs then leaves out with the
 * label.
 */
const further = (instructions: string) => instructions.trim() && `Additional instructions: ${instructions.trim()}`

type DescribedPersona = Pick<PersonaDraft, 'name' | 'description' | 'systemPrompt' | 'fewShotPrompts'>

/**
 * The system prompt is written even when it is empty, while name, description and examples appear
 * if there are any. The dashes mark where the persona's own text begins and ends, as it may have
 * paragraphs and headings itself.
 */
export function formatPersonaForModel({ name, description, systemPrompt, fewShotPrompts }: DescribedPersona): string {
  // Numbers messages, not pairs: two pairs run from 1 to 4.
  const line = ({ type, text }: FewShotPrompt, index: number) => `${index + 1}. ${type.toUpperCase()}: ${text}`
  return paragraphs(
    name && `Name: ${name}`,
    description && `Description: ${description}`,
    `System Prompt:\n---\n${systemPrompt.text}\n---`,
    Boolean(fewShotPrompts?.length) && `Few Shots:\n${fewShotPrompts!.map(line).join('\n')}`,
  )
}

/**
 * Both switches also have a sentence for "off". The system prompt shows the two keys in its output
 * format in any case, so silence would invite the model to fill them.
 */
export function generatorMessage({ description, includeTags, tagCount, includeFewShots, fewShotPairCount, traits }: GeneratorOptions): string {
  return paragraphs(
    `Write a persona for: ${description}`,
    buildTraitProfileText(traits),
    includeFewShots ? `Write exactly ${fewShotPairCount} examples.` : 'Write no examples: "fewShotPrompts" stays empty.',
    includeTags ? `Suggest exactly ${tagCount} tags.` : 'Suggest no tags: "suggestedTags" stays empty.',
  )
}

/**
 * The trait profile comes last and disappears when no trait is chosen. Blank notes take their
 * heading with them, leaving a plain request to improve.
 */
export function improverMessage(persona: DescribedPersona, { improvementNotes, traits }: ImproverOptions): string {
  return paragraphs(
    'Improve this persona.',
    formatPersonaForModel(persona),
    improvementNotes.trim() && `Improvement goals:\n${improvementNotes.trim()}`,
    buildTraitProfileText(traits),
  )
}

/**
 * Existing tags are named so that the model spends the requested number on new ones. The count
 * covers primary and secondary tags together.
 */
export function taggerMessage(persona: DescribedPersona & { tags: readonly string[] }, { tagCount, customInstructions }: TaggerOptions): string {
  return paragraphs(
    `Suggest exactly ${tagCount} tags in all.`,
    formatPersonaForModel(persona),
    persona.tags.length > 0 && `It has these already, suggest others: ${persona.tags.join(', ')}`,
    further(customInstructions),
  )
}

export function fewShotMessage(persona: DescribedPersona, { pairCount, customInstructions }: FewShotOptions): string {
  return paragraphs(`Write exactly ${pairCount} new examples for this persona.`, formatPersonaForModel(persona), further(customInstructions))
}
