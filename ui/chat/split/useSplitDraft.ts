import type { Ref } from 'vue'
import { useDraft } from '#ui/core/typing/drafts.ts'

/** A draft of one split. The key is made here, so that no two splits share one by mistake. */
export const useSplitDraft = (splitId: string, name: string): Ref<string | undefined> => useDraft(() => `${name}:${splitId}`)
