import type { ChatSplit } from '#ui/chat/session/chatSplit.ts'
import { computed, shallowReactive, watch } from 'vue'
import { useRoute } from 'vue-router'
import { z } from 'zod'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { useDraft } from '#ui/core/drafts.ts'
import { copyRecord, isSameContent, tryParseJson } from '#ui/core/json.ts'
import { SPLIT_CHOICES } from '#ui/data/schema/splitChoices.ts'
import { draftOwner, promptDraftKey } from './useStoredPrompt.ts'

/** The files wait with the text. */
const KEPT = ['modelInfo', 'systemPrompt', 'extras', ...SPLIT_CHOICES.filter(choice => choice !== 'attachments')] as const

const storedOptions = z.looseObject({
  origin: z.string(),
  modelInfo: z.looseObject({ id: z.string(), providerId: z.string() }).nullish(),
  systemPrompt: z.looseObject({ text: z.string() }).nullish(),
  userPersonaInfo: z.looseObject({ id: z.string() }).nullish(),
})

/** Without a waiting text every later new conversation begins with the usual choices. */
let isFirstSinceLoad = true

/** What is chosen for a new conversation outlasts a reload of the page, and waits with its text while one looks elsewhere. Its row keeps it once it is saved. */
export function useStoredOptions(splitId: string): void {
  const session = useActiveTextConversationSession()
  const { load, untilLoaded, wasChosen } = useSplitChoices(splitId)
  const draft = useDraft(() => 'options:new')
  const waitingText = useDraft(() => promptDraftKey('new'))
  const route = useRoute()
  /** What began it, but for its project. While another page shows, the conversation waits at its own. */
  const origin = computed<string>((before) => {
    const { project, ...wishes } = route.query
    return route.path === '/c/t/new' ? JSON.stringify(wishes) : before ?? ''
  })
  const findSplit = () => draftOwner(splitId) === 'new' ? session.availableSplits.find(({ id }) => id === splitId) : undefined

  const split = findSplit()
  const stored: Partial<z.infer<typeof storedOptions>> = storedOptions.safeParse(tryParseJson(draft.value)).data ?? {}
  const { origin: storedOrigin, userPersonaInfo, ...chosen } = split && (isFirstSinceLoad || waitingText.value) && stored.origin === origin.value ? stored : {}
  Object.assign(split ?? {}, chosen)
  if (userPersonaInfo !== undefined)
    void load('userPersonaInfo', userPersonaInfo)
  if (split && !isFirstSinceLoad && !waitingText.value)
    draft.value = undefined
  isFirstSinceLoad = false

  /** What nobody has chosen: the usual model, and what comes from the project. Next time it may be something else. */
  const given = shallowReactive<Partial<ChatSplit>>({})
  function noteGiven(keys: readonly (keyof ChatSplit)[]): void {
    const split = findSplit()
    for (const key of keys.filter(key => split?.[key] && !(key in chosen) && !(key in given)))
      Object.assign(given, { [key]: copyRecord(split![key]) })
  }
  void untilLoaded().then(() => noteGiven(KEPT.filter(key => key !== 'modelInfo')))
  watch(() => findSplit()?.modelInfo, () => noteGiven(['modelInfo']), { immediate: true, flush: 'sync' })

  watch(() => {
    const split = findSplit()
    const kept = KEPT.filter(key => split?.[key] && !isSameContent(split[key], given[key])).map(key => [key, split![key]])
    if (split && wasChosen('userPersonaInfo'))
      kept.push(['userPersonaInfo', split.userPersonaInfo ?? null])
    return kept.length > 0 ? JSON.stringify({ ...Object.fromEntries(kept), origin: origin.value }) : undefined
  }, (now, before) => {
    const isLeft = draftOwner(splitId) === undefined && waitingText.value
    if ((now ?? before) && !isLeft)
      draft.value = now
  })
}
