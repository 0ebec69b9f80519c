import type { PromptEditor } from './usePromptEditor.ts'
import { computed, watch } from 'vue'
import { z } from 'zod'
import { tryParseJson } from '#ui/core/json.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'

const unsavedDraft = z.object({ title: z.string(), text: z.string(), tags: z.string().array().optional(), versionId: z.string().optional() })

/** What is typed and not saved outlives a reload: it is there again when the prompt opens, on the version it was typed for. */
export function useUnsavedText({ id, draft, version, versions, isLoaded, isDirty, showVersion }: PromptEditor): void {
  const key = computed(() => `prompt-text:${id.value ?? 'new'}`)
  const unsaved = computed(() => isDirty.value ? JSON.stringify({ ...draft, versionId: version.value?.id }) : undefined)

  function restore(): void {
    const { data: kept } = unsavedDraft.safeParse(tryParseJson(useDraft(() => key.value).value))
    if (!kept)
      return
    const typedFor = versions.value.find(({ id }) => id === kept.versionId)
    if (typedFor)
      showVersion(typedFor)
    Object.assign(draft, { title: kept.title, text: kept.text, tags: kept.tags ?? draft.tags })
  }

  watch([isLoaded, key, unsaved], ([isReady, now, text], [wasReady, before]) => {
    if (!isReady)
      return
    if (!wasReady)
      return restore()
    // The key changes when a new prompt is saved.
    if (now !== before)
      useDraft(() => before).value = undefined
    useDraft(() => now).value = text
  })
}
