/*
 * Builds the user messages for three model tools: one writes a prompt, one improves it and one
 * tags it. A piece that does not apply becomes false, undefined or an empty string, and the shared
 * joiner drops it and puts a blank line between the rest. Nothing is kept between calls. The tag
 * limit is exported because the reading of replies cuts its lists to the same number that the
 * message asks for.
 */
import type { ImprovementFocus, ImprovementStrength, PromptStyle } from './toolInstructions.ts'
import { clamp } from '@vueuse/core'
import { IMPROVEMENT_FOCUS_INSTRUCTIONS, STRENGTHS, STYLE_LINES } from './toolInstructions.ts'

export interface GeneratorOptions {
  description: string
  category?: string
  style?: PromptStyle
  includeVariables: boolean
  maxVariables: number
  includeTags: boolean
  maxTags: number
}

export interface ImproverOptions {
  focus: ImprovementFocus
  strength: ImprovementStrength
  includeVariables: boolean
  maxVariables: number
  customInstructions: string
}

export interface TaggerOptions { maxTags: number, customInstructions: string }

const MOST_TAGS = 10
/**
 * Keeps the number between 1 and 10: 0 becomes 1, and 20 becomes 10.
 */
export const tagLimit = (maxTags: number): number => clamp(maxTags, 1, MOST_TAGS)

const paragraphs = (...pieces: (string | false | undefined)[]): string => pieces.filter(Boolean).join('\n\n')
/**
 * Blank instructions give an empty string, which `paragraphs` drops together with the label. The
 * trim serves only this check; the text itself goes in as typed.
 */
const further = (instructions: string) => instructions.trim() && `Additional instructions: ${instructions}`

export function generatorMessage({ description, category, style, includeVariables, maxVariables, includeTags, maxTags }: GeneratorOptions): string {
  const variables = includeVariables
    ? `Include up to ${maxVariables} variables using the {{variable}} syntax for dynamic/customizable parts.`
    : 'Do NOT include any variables. Write the prompt as static text without any {{variable}} placeholders.'
  const tags = includeTags
    ? `Suggest up to ${maxTags} relevant tags in the suggestedTags array.`
    : 'Do NOT suggest any tags. Return an empty suggestedTags array.'
  return paragraphs(
    `Create a prompt for: ${description}`,
    category && `Category: ${category}`,
    style && `Style preference: ${STYLE_LINES[style]}`,
    `${variables}\n${tags}`,
  )
}

export function improverMessage(text: string, { focus, strength, includeVariables, maxVariables, customInstructions }: ImproverOptions): string {
  return paragraphs(
    'Improve the following prompt:',
    `---\n${text}\n---`,
    `Improvement focus: ${focus.toUpperCase()}\n${IMPROVEMENT_FOCUS_INSTRUCTIONS[focus]}`,
    `Strength: ${strength.toUpperCase()}\n${STRENGTHS[strength].instruction}`,
    includeVariables && `Also add up to ${maxVariables} variables using {{variable}} syntax for dynamic/customizable parts where appropriate.`,
    further(customInstructions),
  )
}

export function taggerMessage(
  { title, text, tags }: { title: string, text: string, tags: readonly string[] },
  { maxTags, customInstructions }: TaggerOptions,
): string {
  // The check of the tags' length is needed because the label alone would be a non-empty piece and
  // would stay in the message for a prompt without tags.
  return paragraphs(
    'Analyze this prompt and suggest appropriate tags:',
    title && `Title: ${title}`,
    `Prompt:\n---\n${text}\n---`,
    tags.length > 0 && `Already has these tags (suggest different ones): ${tags.join(', ')}`,
    further(customInstructions),
    `Return exactly ${tagLimit(maxTags)} total tags across primary and secondary arrays.`,
  )
}
