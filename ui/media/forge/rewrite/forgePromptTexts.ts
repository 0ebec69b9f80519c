/*
 * Builds the prompts that ask a model to rewrite a text. An id leads to a task, which takes a
 * phrase for the text, and to a name for the result; each of the two prompts puts these into its
 * own frame. The types come from the lists of ids, so a rewrite added there needs an entry in
 * TASKS to compile.
 */
import { USE_TAGS } from '#ui/models/oneShot/taggedAnswer.ts'

export const FORGE_REWRITES = ['simplify', 'fixSpellingAndGrammar', 'makeShorter', 'makeLonger', 'tldr', 'emojify'] as const
export const FORGE_TONES = [
  'academic',
  'business',
  'casual',
  'childFriendly',
  'conversational',
  'emotional',
  'humorous',
  'informative',
  'inspirational',
  'professional',
  'narrative',
  'objective',
  'persuasive',
  'poetic',
] as const

export type ForgePromptId = typeof FORGE_REWRITES[number] | `changeTone.${typeof FORGE_TONES[number]}`

/** What is to be done to a text, and how its result is called. */
const TASKS: Record<typeof FORGE_REWRITES[number], [task: (text: string) => string, result: string]> = {
  simplify: [text => `Simplify ${text}`, 'simplified text'],
  fixSpellingAndGrammar: [text => `Fix the spelling and grammar of ${text}`, 'corrected text'],
  makeShorter: [text => `Make ${text} shorter`, 'shortened text'],
  makeLonger: [text => `Make ${text} longer`, 'lengthened text'],
  tldr: [text => `Write a TL;DR for ${text}`, 'TL;DR'],
  emojify: [text => `Emojify ${text}`, 'emojified text'],
}

function taskOf(id: ForgePromptId): [task: (text: string) => string, result: string] {
  if (id in TASKS)
    return TASKS[id as keyof typeof TASKS]
  // The id "changeTone.childFriendly" becomes "child-friendly", as words in the prompt.
  const tone = id.replace('changeTone.', '').replace(/[A-Z]/g, letter => `-${letter.toLowerCase()}`)
  return [text => `Change the tone of ${text} to ${tone}`, `${tone} text`]
}

const only = (result: string) => `Do not include anything else but only the ${result}. Do not explain anything.`

export function selectionPrompt(id: ForgePromptId, selected: string): string {
  const [task, result] = taskOf(id)
  return `${task('the following selected content')} using the context from the previous messages. ${only(result)} ${USE_TAGS}\nSelected text:\n${selected}`
}

/**
 * Does not ask for tags, unlike the prompt for a selection: rewriteDocument adds that request to
 * the prompt it gets.
 */
export function documentPrompt(id: ForgePromptId): string {
  const [task, result] = taskOf(id)
  return `${task('the previous messages')}. ${only(result)}`
}
