import type { EditableTurnstile } from './turnstileDraft.ts'
import { computed, watch } from 'vue'
import { z } from 'zod'
import { tryParseJson } from '#ui/core/json.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'

const storedText = z.looseObject({ name: z.string(), entries: z.looseObject({}).array() })

/** Keeps what is written and not saved beyond a reload. What waits from before is restored first. */
export function keepUnsavedTurnstile(id: () => string | undefined, unsavedText: () => string | undefined, restore: (unsaved: EditableTurnstile) => void): void {
  const key = computed(() => `turnstile:${id() ?? 'new'}`)
  const { data: unsaved } = storedText.safeParse(tryParseJson(useDraft(() => key.value).value))
  if (unsaved)
    restore(unsaved as unknown as EditableTurnstile)
  watch([key, unsavedText], ([now, text], [before]) => {
    // The key changes when a new turnstile is saved.
    if (now !== before)
      useDraft(() => before).value = undefined
    useDraft(() => now).value = text
  })
}
