import type { ChatSplit } from '#ui/chat/session/chatSplit.ts'
import type { RegistryModel } from '#ui/models/providers/languageModelProvider.ts'
import { computedAsync } from '@vueuse/core'
import { computed, shallowReactive, shallowRef, watch } from 'vue'
import { useRoute } from 'vue-router'
import { z } from 'zod'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { draftOwner, promptDraftKey } from '#ui/chat/session/useStoredPrompt.ts'
import { isSameModel } from '#ui/chat/split/callSettings.ts'
import { nextToAnswer } from '#ui/chat/split/modelForTask.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { useDraft } from '#ui/core/drafts.ts'
import { copyRecord, isSameContent, tryParseJson } from '#ui/core/json.ts'
import { SPLIT_CHOICES } from '#ui/data/schema/splitChoices.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'

/** The files wait with the text. */
const KEPT = ['modelInfo', 'systemPrompt', 'extras', ...SPLIT_CHOICES.filter(choice => choice !== 'attachments')] as const

const storedModel = z.looseObject({ id: z.string(), providerId: z.string() }).nullish()
const storedOptions = z.looseObject({
  origin: z.string(),
  modelInfo: storedModel,
  /** Whoever was to get what waits, also where a persona or the project has chosen it. */
  reader: storedModel,
  systemPrompt: z.looseObject({ text: z.string() }).nullish(),
  userPersonaInfo: z.looseObject({ id: z.string() }).nullish(),
})

/** Without a waiting prompt every later new conversation begins with the usual choices. */
let isFirstSinceLoad = true

/** What is chosen for a new conversation outlasts a reload of the page, and waits with its prompt while one looks elsewhere. Its row keeps it once it is saved. */
export function useStoredOptions(splitId: string): void {
  const session = useActiveTextConversationSession()
  const { chosen: choices, load, untilLoaded, wasChosen } = useSplitChoices(splitId)
  const draft = useDraft(() => 'options:new')
  const [waitingText, waitingFiles] = [useDraft(() => promptDraftKey('new')), useDraft(() => 'files:new')]
  const isWaiting = () => Boolean(waitingText.value || waitingFiles.value)
  const route = useRoute()
  /** What began it, but for its project. While another page shows, the conversation waits at its own. */
  const origin = computed<string>((before) => {
    const { project, ...wishes } = route.query
    return route.path === '/c/t/new' ? JSON.stringify(wishes) : before ?? ''
  })
  const findSplit = () => draftOwner(splitId) === 'new' ? session.availableSplits.find(({ id }) => id === splitId) : undefined

  const split = findSplit()
  const stored: Partial<z.infer<typeof storedOptions>> = storedOptions.safeParse(tryParseJson(draft.value)).data ?? {}
  const { origin: storedOrigin, userPersonaInfo, reader, ...chosen } = split && (isFirstSinceLoad || isWaiting()) && stored.origin === origin.value ? stored : {}
  // In a conversation of another kind or project, too, it must not go to a model that it was not written for.
  if (split && isWaiting() && stored.reader && !split.modelInfo && !chosen.personaInfo && !chosen.crewInfo)
    chosen.modelInfo ??= stored.reader
  Object.assign(split ?? {}, chosen)
  if (userPersonaInfo !== undefined)
    void load('userPersonaInfo', userPersonaInfo)
  if (split && !isFirstSinceLoad && !isWaiting())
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
  /** That of new conversations when this one began. */
  const usualModel = shallowRef<RegistryModel>()
  watch(() => findSplit()?.modelInfo, (modelInfo) => {
    noteGiven(['modelInfo'])
    if (modelInfo)
      usualModel.value ??= useLanguageModelsRegistryStore().activeModel
  }, { immediate: true, flush: 'sync' })
  const nextReader = computedAsync(async () => choices.personaInfo || choices.crewInfo ? await nextToAnswer(splitId) : findSplit()?.modelInfo)

  watch(() => {
    const split = findSplit()
    const kept: Record<string, unknown> = Object.fromEntries(KEPT.filter(key => split?.[key] && !isSameContent(split[key], given[key])).map(key => [key, split![key]]))
    if (split && wasChosen('userPersonaInfo'))
      kept.userPersonaInfo = split.userPersonaInfo ?? null
    if (split && isWaiting() && nextReader.value && !isSameModel(nextReader.value, usualModel.value))
      kept.reader = nextReader.value
    return Object.keys(kept).length > 0 ? JSON.stringify({ ...kept, origin: origin.value }) : undefined
  }, (now, before) => {
    const isLeft = draftOwner(splitId) === undefined && isWaiting()
    if ((now ?? before) && !isLeft)
      draft.value = now
  })
}
