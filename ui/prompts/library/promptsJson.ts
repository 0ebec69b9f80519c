import type { NewPrompt } from '#ui/data/prompts/prompts.ts'
import type { PromptsLibraryPromptRow } from '#ui/data/schema/schema.ts'
import { z } from 'zod'
import { tryParseJson } from '#ui/core/json.ts'
import { deriveTitle } from './deriveTitle.ts'

const colorIcon = z.object({ name: z.string().optional(), color: z.string().optional() })

/** Only what makes up a prompt: ids, times and above all the active version belong to the one that was copied. */
const copiedPrompt = z.object({
  title: z.string(),
  text: z.string(),
  isBookmarked: z.boolean().nullish().transform(value => value ?? false),
  extras: z.looseObject({ colorIcon: colorIcon.optional().catch(undefined) }).nullish(),
})
const records = z.array(z.record(z.string(), z.unknown())).min(1)

/** Nothing when the text is no list of records. One that lacks title or text throws, and none is taken. */
export function readPromptsJson(text: string): NewPrompt[] | undefined {
  const read = records.safeParse(tryParseJson(text))
  return read.success ? copiedPrompt.array().parse(read.data).map(prompt => ({ ...prompt, title: prompt.title.trim() || deriveTitle(prompt.text) })) : undefined
}

export const writePromptsJson = (prompts: readonly PromptsLibraryPromptRow[]): string => JSON.stringify(prompts.map(prompt => copiedPrompt.parse(prompt)), null, 2)
