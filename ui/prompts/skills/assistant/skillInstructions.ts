/*
 * Turns the chosen options and the open draft into the texts sent to a model: fixed system
 * prompts, and one user message for each tool. An option's key picks its sentence from a table
 * such as `STYLES`, and the option types take their allowed values from those same tables. Each
 * message is a list of pieces that `paragraphs` joins, leaving out those that are switched off.
 * Writing and improving share `SKILL_RULES`, whose output format is the head and body that
 * `readSkillReply` looks for.
 */
import type { SkillDraft } from '../page/useSkillEditor.ts'
import { buildSkillMdContent } from '#shared/skills/skillMd.ts'

/**
 * `checklistItems`, `exampleCount` and `maxTags` have an effect only while the flag before each is
 * true.
 */
export interface GeneratorOptions {
  description: string
  style: keyof typeof STYLES
  includeChecklist: boolean
  checklistItems: number
  includeExamples: boolean
  exampleCount: number
  includeTags: boolean
  maxTags: number
}
export interface ImproverOptions { focus: keyof typeof FOCUS, strength: keyof typeof STRENGTH, customInstructions: string }
export interface ActivationOptions { precision: keyof typeof PRECISION, customInstructions: string }

/** What every tool has to know; a reply in the form of the file itself can be read while it grows. */
const SKILL_RULES = `A skill is a file of instructions that a coding agent loads when a task calls for it. Until then the agent sees only name and description.

## The description
- It decides whether the skill is used. Say what the skill does and begin with when to use it: "Use when …".
- Name the words, files and situations that users mention when they need it.
- At most 1024 characters, usually one or two sentences.

## The instructions
- Write for an agent that is capable but knows nothing of this task's conventions. Leave out what it would do anyway.
- Steps in their order, each of which can be checked. Commands and paths exactly as they are.
- Say what to do when something is missing, and what needs a yes from the user first.

## Output format
Answer with the complete file and nothing else, in this form:
---
name: lowercase-words-with-hyphens
description: one line
tags: first, second
---

# Title

Instructions in Markdown`

/**
 * The form of the answer stands in the system prompt, so the user messages need to mention it only
 * where they depart from it.
 */
export const SKILL_WRITER_SYSTEM_PROMPT = `You write skills for coding agents.\n\n${SKILL_RULES}`
export const SKILL_IMPROVER_SYSTEM_PROMPT = `You improve skills for coding agents. Keep their purpose, their language, and every command, path and fact.\n\n${SKILL_RULES}`
/**
 * Goes without `SKILL_RULES`, because their demand for a complete file would contradict the JSON
 * asked for here.
 */
export const SKILL_TAGGER_SYSTEM_PROMPT = `You choose tags by which people find their skills again. Tag what a skill is for, with established words that one would search for, in kebab case.

Answer with valid JSON only: { "primary": ["core purpose"], "secondary": ["nuance"] }`

const STYLES = {
  structured: 'Use the headings "When to use", "Steps" and "Result".',
  concise: 'Keep it under 25 lines: only what an agent would get wrong without it.',
  detailed: 'Give the reasons behind the steps, the special cases, and the limits.',
}
const FOCUS = {
  activation: 'Make sure that agents load the skill when they should and only then: sharpen the description, and move what helps to decide into it.',
  clarity: 'Leave one meaning for each instruction: concrete words, one step at a time, nothing twice.',
  structure: 'Put the parts into the order in which they are needed, under headings, with lists for steps.',
  examples: 'Add short, realistic examples where the form of the result is hard to describe.',
  safety: 'Add limits, checks before and after risky steps, and when to stop and ask the user.',
}
const STRENGTH = {
  light: 'Touch only what is wrong or unclear.',
  medium: 'Rewrite sentences where that helps, and keep the order of the parts.',
  strong: 'Write it anew where that makes it better.',
}
const PRECISION = {
  broad: 'The skill should be used whenever it might help, also when the user does not name it.',
  balanced: 'The skill should be used for its task and close relatives.',
  strict: 'The skill should be used only when the task is clearly meant. Say when not to use it.',
}

/**
 * Drops false as well as the empty string, so a missing piece leaves no gap: 'a', false, '', 'b'
 * becomes "a", one blank line, "b".
 */
const paragraphs = (...pieces: (string | false)[]): string => pieces.filter(Boolean).join('\n\n')
/**
 * Blank input such as "  " gives '', which `paragraphs` then drops together with its label.
 */
const further = (instructions: string) => instructions.trim() && `Additional instructions: ${instructions.trim()}`
/**
 * The head of the file calls the id `name`, hence the renaming; description, instructions and tags
 * pass through unchanged.
 */
const fileOf = ({ skillId, ...text }: SkillDraft): string => `The skill:\n\n${buildSkillMdContent({ name: skillId, ...text })}`

export function generatorMessage(
  { description, style, includeChecklist, checklistItems, includeExamples, exampleCount, includeTags, maxTags }: GeneratorOptions,
): string {
  // A checklist that is off is simply not mentioned, but examples and tags are refused in words:
  // the format in the system prompt shows a line with tags, which a model would otherwise fill in.
  // With 2 examples and at most 3 tags, the last pieces are "Include 2 short examples." and "Give
  // at most 3 tags."
  return paragraphs(
    `Write a skill for: ${description.trim()}`,
    STYLES[style],
    includeChecklist && `End with a checklist of ${checklistItems} items by which the agent checks its result.`,
    includeExamples ? `Include ${exampleCount} short examples.` : 'Include no examples.',
    includeTags ? `Give at most ${maxTags} tags.` : 'Leave out the line with the tags.',
  )
}

export function improverMessage(draft: SkillDraft, { focus, strength, customInstructions }: ImproverOptions): string {
  return paragraphs('Improve this skill.', FOCUS[focus], STRENGTH[strength], further(customInstructions), fileOf(draft))
}

/**
 * Goes out with the improver's system prompt, which asks for the complete file, so the first piece
 * has to narrow that to the head. A reply that follows it is read as a skill with empty
 * instructions.
 */
export function activationMessage(draft: SkillDraft, { precision, customInstructions }: ActivationOptions): string {
  return paragraphs(
    'Rewrite only the description of this skill. Answer with the head of the file alone, without instructions.',
    PRECISION[precision],
    further(customInstructions),
    fileOf(draft),
  )
}

export function taggerMessage(draft: SkillDraft, { maxTags, customInstructions }: { maxTags: number, customInstructions: string }): string {
  // The comparison `> 0` in the next piece matters: it yields false, which `paragraphs` accepts,
  // where a bare length would yield the number 0.
  return paragraphs(
    `Suggest exactly ${maxTags} tags in all.`,
    draft.tags.length > 0 && `It has these already, suggest others: ${draft.tags.join(', ')}`,
    further(customInstructions),
    fileOf(draft),
  )
}
