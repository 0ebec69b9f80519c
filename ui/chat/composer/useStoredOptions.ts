import { computed, watch } from 'vue'
import { useRoute } from 'vue-router'
import { z } from 'zod'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useDraft } from '#ui/core/drafts.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { SPLIT_CHOICES } from '#ui/data/schema/splitChoices.ts'
import { draftOwner } from './useStoredPrompt.ts'

/** The files wait with the text. */
const KEPT = ['modelInfo', 'systemPrompt', 'extras', ...SPLIT_CHOICES.filter(choice => choice !== 'attachments')] as const

const storedOptions = z.looseObject({
  address: z.string(),
  modelInfo: z.looseObject({ id: z.string(), providerId: z.string() }).nullish(),
  systemPrompt: z.looseObject({ text: z.string() }).nullish(),
})

/** Every later new conversation begins with the usual choices. */
let isFirstSinceLoad = true

/** What is chosen for a new conversation outlasts a reload of the page. Its row keeps them once it is saved. */
export function useStoredOptions(splitId: string): void {
  const session = useActiveTextConversationSession()
  const draft = useDraft(() => 'options:new')
  const route = useRoute()
  /** While another page shows, the conversation waits at its own. */
  const place = computed<string>(before => route.path.startsWith('/c/t/') ? route.fullPath : before ?? '')
  const findSplit = () => draftOwner(splitId) === 'new' ? session.availableSplits.find(({ id }) => id === splitId) : undefined

  const split = findSplit()
  const { address, ...kept } = storedOptions.safeParse(tryParseJson(draft.value)).data ?? {}
  if (split && isFirstSinceLoad && address === place.value)
    Object.assign(split, kept)
  isFirstSinceLoad = false

  watch(() => {
    const split = findSplit()
    const kept = KEPT.filter(key => split?.[key]).map(key => [key, split![key]])
    return kept.length > 0 ? JSON.stringify({ ...Object.fromEntries(kept), address: place.value }) : undefined
  }, (now, before) => {
    if (now ?? before)
      draft.value = now
  })
}
