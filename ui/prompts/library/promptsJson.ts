import type { NewPrompt } from '#ui/data/prompts/prompts.ts'
import type { PromptsLibraryPromptRow } from '#ui/data/schema/schema.ts'
import { z } from 'zod'
import { generateId } from '#ui/core/generateId.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { databaseTime } from '#ui/data/exchange/databaseTime.ts'
import { fetchPromptVersions } from '#ui/data/prompts/promptVersions.ts'
import { fetchPromptTagsMap } from '#ui/data/tags/tags.ts'
import { deriveTitle } from './deriveTitle.ts'

const colorIcon = z.object({ name: z.string().optional(), color: z.string().optional() })

/** Only what makes up a prompt: ids, times and above all the active version stay with the original. */
const copiedPrompt = z.object({
  title: z.string(),
  text: z.string(),
  isBookmarked: z.boolean().nullish().transform(value => value ?? false),
  extras: z.looseObject({ colorIcon: colorIcon.optional().catch(undefined) }).nullish(),
})
/** A file also has the prompt's versions. The values last typed for variables stay with the user, and so do test runs. */
const exportedPrompt = copiedPrompt.extend({
  tags: z.array(z.string().trim().min(1)).catch([]),
  versions: z.array(z.object({
    versionNumber: z.number().int().positive(),
    title: z.string(),
    text: z.string(),
    variables: z.unknown().optional(),
    changelog: z.string().nullish(),
    createdAt: databaseTime,
  })).default([]),
  activeVersionNumber: z.number().nullish(),
})
export type ExportedPrompt = z.infer<typeof exportedPrompt>
const records = z.array(z.record(z.string(), z.unknown())).min(1)

/** Nothing when the text is no list of records. One that lacks title or text throws, and none is taken. */
export function readPromptsJson(text: string): ExportedPrompt[] | undefined {
  const read = records.safeParse(tryParseJson(text))
  return read.success
    ? exportedPrompt.array().parse(read.data).map(prompt => ({ ...prompt, title: prompt.title.trim() || deriveTitle(prompt.text) }))
    : undefined
}

/** The rows of an imported prompt. */
export function toNewPrompt({ tags, versions: read, activeVersionNumber, ...prompt }: ExportedPrompt) {
  const id = generateId()
  const versions = read.map(({ createdAt, ...version }) => ({ ...version, ...createdAt && { createdAt }, id: generateId(), promptId: id }))
  const activeVersionId = versions.find(({ versionNumber }) => versionNumber === activeVersionNumber)?.id
  return { prompt: { ...prompt, id, activeVersionId } satisfies NewPrompt, tags, versions }
}

export function writePromptsJson(prompts: readonly PromptsLibraryPromptRow[]): string {
  return JSON.stringify(prompts.map(prompt => copiedPrompt.parse(prompt)), null, 2)
}

/** For a file, with tags and versions. */
export async function writePromptsFile(prompts: readonly PromptsLibraryPromptRow[]): Promise<string> {
  const tags = (await fetchPromptTagsMap()).unwrap()
  const exported = await Promise.all(prompts.map(async (prompt) => {
    const versions = (await fetchPromptVersions(prompt.id)).unwrap()
    return exportedPrompt.parse({
      ...prompt,
      tags: tags.get(prompt.id),
      versions,
      activeVersionNumber: versions.find(({ id }) => id === prompt.activeVersionId)?.versionNumber,
    })
  }))
  return JSON.stringify(exported, null, 2)
}
