import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { RegistryModel } from '#ui/models/providers/languageModelProvider.ts'
import type { ChatSplit } from '../session/chatSplit.ts'
import { computedAsync } from '@vueuse/core'
import { computed, shallowRef, watch } from 'vue'
import { useRoute } from 'vue-router'
import { z } from 'zod'
import { kindOfFlags } from '#ui/core/conversations/conversationKinds.ts'
import { copyRecord, isSameContent, tryParseJson } from '#ui/core/json.ts'
import { answerOf } from '#ui/core/room.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'
import { SPLIT_CHOICES } from '#ui/data/schema/splitChoices.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { useSplitPrompt } from '../session/splitState.ts'
import { isSameModel } from '../split/callSettings.ts'
import { firstChosen } from '../split/findChosenModel.ts'
import { useGivenOptions } from '../split/givenOptions.ts'
import { nextToAnswer } from '../split/modelForTask.ts'
import { defineScopedStore } from '../split/scopedStore.ts'
import { useSplitChoices } from '../split/splitChoices.ts'
import { draftOwner, promptDraftKey } from '../split/useStoredPrompt.ts'

/** Attached files are stored with the prompt's text. */
const KEPT = ['modelInfo', 'systemPrompt', 'extras', ...SPLIT_CHOICES.filter(choice => choice !== 'attachments')] as const

const storedModel = z.looseObject({ id: z.string(), providerId: z.string() }).nullish()
const storedOptions = z.looseObject({
  origin: z.string().optional(),
  /** Earlier versions stored the page's address in place of `origin`, and the model for the waiting prompt as `reader`. */
  address: z.string().optional(),
  reader: storedModel,
  modelInfo: storedModel,
  systemPrompt: z.looseObject({ text: z.string() }).nullish(),
  userPersonaInfo: z.looseObject({ id: z.string() }).nullish(),
})

/** Without a waiting prompt, only the first new conversation after a load gets the stored choices. */
let isFirstSinceLoad = true

/** Keeps the choices for a new conversation over a reload, and with its waiting prompt while the user is elsewhere. Once it is saved, its row has them. */
export const useStoredOptions = defineScopedStore((splitId) => {
  const session = useActiveTextConversationSession()
  const { load, untilLoaded, wasChosen } = useSplitChoices(splitId)
  const draft = useDraft(() => 'options:new')
  const [waitingText, waitingFiles] = [useDraft(() => promptDraftKey('new')), useDraft(() => 'files:new')]
  const isWaiting = () => Boolean(waitingText.value || waitingFiles.value)
  const route = useRoute()
  /** The query that began the conversation, without the project. The address may already be that of the next conversation. */
  const origin = computed<string>((before) => {
    const { project, ...wishes } = route.query
    return before || (route.path === '/c/t/new' ? JSON.stringify(wishes) : '')
  })
  const findSplit = () => draftOwner(splitId) === 'new' ? session.availableSplits.find(({ id }) => id === splitId) : undefined

  const split = findSplit()
  const stored: Partial<z.infer<typeof storedOptions>> = storedOptions.safeParse(tryParseJson(draft.value)).data ?? {}
  /** What a studio gave to the chat that it began, which has an address of its own: it counts as the user's choice. */
  const handedOver: readonly string[] = split && !origin.value ? SPLIT_CHOICES.filter(key => split[key]) : []
  // A plain chat that a studio begins gets its address a moment later.
  const begunWith = origin.value || (kindOfFlags(session.activeConversation)?.flag ? '' : '{}')
  const isOfThis = stored.origin === begunWith || stored.address === route.fullPath
  const { origin: storedOrigin, address, reader, userPersonaInfo, ...chosen } = split && (isFirstSinceLoad || isWaiting()) && isOfThis ? stored : {}
  const lastReader = stored.reader ?? stored.modelInfo
  // A waiting prompt must not go to a model that it was not written for: neither in another conversation,
  // nor when its persona is gone. A vapor conversation gets the prompt without other choices.
  const taker = split
    ?? (session.activeConversation.isVapor && useSplitPrompt(splitId).value ? session.availableSplits.find(({ id }) => id === splitId) : undefined)
  if (taker && isWaiting() && lastReader && !taker.modelInfo)
    chosen.modelInfo = lastReader
  for (const key of handedOver)
    delete (chosen as Record<string, unknown>)[key]
  /** What the chat has before the user chooses anything in it. */
  const begunAs: Record<string, unknown> = {
    ...chosen,
    userPersonaInfo,
    ...Object.fromEntries(handedOver.map(key => [key, copyRecord(split![key as 'rtdInfo'])])),
  }
  Object.assign(taker ?? {}, chosen)
  if (userPersonaInfo !== undefined)
    void load('userPersonaInfo', userPersonaInfo)
  if (split && !isFirstSinceLoad && !isWaiting())
    draft.value = undefined
  isFirstSinceLoad = false
  // The prompt of a plain new conversation waits without any options, where all are the usual ones.
  const isFromElsewhere = handedOver.length > 0 || (!isOfThis && Boolean(draft.value || origin.value !== '{}'))
  const waitedElsewhere = split && isWaiting() && isFromElsewhere ? { options: draft.value, text: waitingText.value, files: waitingFiles.value } : undefined

  const given = useGivenOptions(splitId)
  function noteGiven(keys: readonly (keyof ChatSplit)[]): void {
    const split = findSplit()
    for (const key of keys.filter(key => split?.[key] && !(key in chosen) && !(key in given) && !handedOver.includes(key)))
      Object.assign(given, { [key]: copyRecord(split![key]) })
  }
  // Whoever gives a user persona notes it: one that was chosen meanwhile is the user's.
  void untilLoaded().then(() => noteGiven(KEPT.filter(key => key !== 'modelInfo' && key !== 'userPersonaInfo')))
  /** The model of new conversations when this one began. */
  const usualModel = shallowRef<RegistryModel>()
  watch(() => findSplit()?.modelInfo, (modelInfo) => {
    noteGiven(['modelInfo'])
    if (modelInfo)
      usualModel.value ??= useLanguageModelsRegistryStore().activeModel
  }, { immediate: true, flush: 'sync' })
  /** The model that is to get the waiting prompt, in whichever split that was written. */
  const nextReader = computedAsync(async () => {
    const split = session.visibleSplits.find(({ id, attachments }) => useSplitPrompt(id).value || attachments?.length) ?? findSplit()
    const modelInfo = split?.modelInfo
    const crew = split?.crewInfo && await answerOf('activeCrew')?.(split.id)
    // The split's model answers for members without a model of their own, and must stay the split's.
    if (crew && crew.personas.some(({ persona }) => !firstChosen(persona.partialModelInfo)))
      return modelInfo
    return split?.personaInfo || split?.crewInfo ? await nextToAnswer(split.id) : modelInfo
  })

  /** Whether the user has chosen nothing here, where a preset may bring another model: then the waiting prompt keeps its own choices. */
  function isOnlySeen(split: ChatSplit): boolean {
    // Below a preset's text the waiting prompt is stored without the blanks around it.
    const hasSameDraft = waitingText.value?.trim() === waitedElsewhere?.text?.trim() && waitingFiles.value === waitedElsewhere?.files
    const isUntouched = (key: typeof KEPT[number]) => key === 'modelInfo'
      ? isSameModel(split.modelInfo, chosen.modelInfo ?? given.modelInfo)
      : (key === 'userPersonaInfo' && !handedOver.length) || isSameContent(split[key] ?? null, begunAs[key] ?? given[key] ?? null)
    return hasSameDraft && KEPT.every(isUntouched)
  }

  watch(() => {
    const split = findSplit()
    const kept: Record<string, unknown> = Object.fromEntries(
      KEPT.filter(key => split?.[key] && !isSameContent(split[key], given[key])).map(key => [key, split![key]]),
    )
    if (split && waitedElsewhere && (isOfThis || stored.origin !== origin.value) && isOnlySeen(split))
      return waitedElsewhere.options
    if (split && wasChosen('userPersonaInfo') && !('userPersonaInfo' in given))
      kept.userPersonaInfo = split.userPersonaInfo ?? null
    if (split && isWaiting() && nextReader.value && !isSameModel(nextReader.value, kept.modelInfo as ModelInfo | undefined ?? usualModel.value))
      kept.modelInfo = nextReader.value
    // Whoever has a user persona without a choice gets the default of the day, but the prompt still belongs to this conversation.
    return Object.keys(kept).length > 0 || (split && 'userPersonaInfo' in given) ? JSON.stringify({ ...kept, origin: origin.value }) : undefined
  }, (now, before) => {
    const isLeft = draftOwner(splitId) === undefined && isWaiting()
    if ((now ?? before) && !isLeft)
      draft.value = now
  })
  return {}
})
