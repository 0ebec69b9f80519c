import type { MessageExtras } from '#ui/data/schema/messageExtras.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { useSplitPrompt } from '#ui/chat/session/splitState.ts'
import { isSameModel } from '#ui/chat/split/callSettings.ts'
import { firstChosen } from '#ui/chat/split/findChosenModel.ts'
import { useLanguageModelInfoStore } from '#ui/chat/split/languageModelInfoStore.ts'
import { nextToAnswer } from '#ui/chat/split/modelForTask.ts'
import { selectedAttachments, useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { ASSISTANT_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { Result } from '#ui/core/result.ts'
import { fetchChatSplitMessages } from '#ui/data/conversations/messages.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { inForce } from '../library/personaInForce.ts'
import { usePersonasStore } from '../library/personasStore.ts'

async function answerWith(splitId: string, modelInfo: ModelInfo): Promise<void> {
  const store = useLanguageModelInfoStore(splitId)
  await store.loadLanguageModelInfo(modelInfo)
  if (store.languageModelInfo.languageModel)
    return
  // After a reload, the provider has yet to tell what the model can do.
  await useLanguageModelsRegistryStore().ensureInferenceProvidersReady(modelInfo.providerId)
  if (isSameModel(store.languageModelInfo.modelInfo, modelInfo))
    await store.loadLanguageModelInfo(store.languageModelInfo.modelInfo)
}

/** Removes a deleted persona or crew. A model of its own goes on answering: what that was told may be meant for no other. */
export async function goOnWithout(splitId: string, speaker: 'personaInfo' | 'crewInfo'): Promise<void> {
  const { chosen, load } = useSplitChoices(splitId)
  // The list still has the persona that is being deleted.
  const { personas } = usePersonasStore()
  const hasPromptWaiting = useSplitPrompt(splitId).value || selectedAttachments(splitId).length > 0
  const next = hasPromptWaiting ? await nextToAnswer(splitId) : undefined
  const messages = (await Result.from(() => fetchChatSplitMessages(splitId))).unwrap(rows => rows, () => [])
  const reply = messages.findLast(({ role, extras }) => role === ASSISTANT_ROLE && !extras?.sentAsAssistant)
  const spokeFor = (reply?.extras as MessageExtras | null | undefined)?.personaContext
  const persona = personas.find(({ id }) => id === spokeFor?.id)
  const hadOwnModel = !persona || firstChosen(chosen.personaInfo?.modelInfoOverride as ModelInfo | undefined, (await inForce(persona)).partialModelInfo)
  // After a persona that only commented, the split's own model goes on.
  if (reply?.modelInfo && spokeFor && hadOwnModel && (speaker === 'crewInfo' || !spokeFor.runAsAutoResponder))
    await answerWith(splitId, reply.modelInfo)
  // The prompt that waits was written for the deleted speaker's model.
  if (next && !spokeFor)
    await answerWith(splitId, next)
  await load(speaker, null)
}
