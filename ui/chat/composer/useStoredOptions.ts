import { watch } from 'vue'
import { z } from 'zod'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useDraft } from '#ui/core/drafts.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { draftOwner } from './useStoredPrompt.ts'

const storedOptions = z.object({
  address: z.string(),
  modelInfo: z.looseObject({ id: z.string(), providerId: z.string() }).nullable(),
  systemPrompt: z.looseObject({ text: z.string() }).nullable(),
})

/** Every later new conversation begins with the usual choices. */
let isFirstSinceLoad = true

/** Model and system prompt of a new conversation outlast a reload of the page. Its row keeps them once it is saved. */
export function useStoredOptions(splitId: string): void {
  const session = useActiveTextConversationSession()
  const draft = useDraft(() => 'options:new')
  const findSplit = () => draftOwner(splitId) === 'new' ? session.availableSplits.find(({ id }) => id === splitId) : undefined

  const split = findSplit()
  const { address, ...kept } = storedOptions.safeParse(tryParseJson(draft.value)).data ?? {}
  if (split && isFirstSinceLoad && address === location.href)
    Object.assign(split, kept)
  isFirstSinceLoad = false

  watch(() => {
    const { modelInfo, systemPrompt } = findSplit() ?? {}
    return modelInfo || systemPrompt ? JSON.stringify({ address: location.href, modelInfo, systemPrompt }) : undefined
  }, (now, before) => {
    if (now ?? before)
      draft.value = now
  })
}
