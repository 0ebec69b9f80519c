import type { MessageExtras } from '#ui/data/schema/messageExtras.ts'
import { useLanguageModelInfoStore } from '#ui/chat/split/languageModelInfoStore.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { ASSISTANT_ROLE } from '#ui/core/constants/messages.ts'
import { Result } from '#ui/core/result.ts'
import { fetchChatSplitMessages } from '#ui/data/conversations/messages.ts'

/** Lets go of a speaker that is gone. The model that spoke for it goes on: what that was told may be meant for no other. */
export async function goOnWithout(splitId: string, speaker: 'personaInfo' | 'crewInfo'): Promise<void> {
  const messages = (await Result.from(() => fetchChatSplitMessages(splitId))).unwrap(rows => rows, () => [])
  const reply = messages.findLast(({ role, extras }) => role === ASSISTANT_ROLE && !extras?.sentAsAssistant)
  const spokeFor = (reply?.extras as MessageExtras | null | undefined)?.personaContext
  // A persona that only commented has left the answers to the split's own.
  if (reply?.modelInfo && spokeFor && (speaker === 'crewInfo' || !spokeFor.runAsAutoResponder))
    await useLanguageModelInfoStore(splitId).loadLanguageModelInfo(reply.modelInfo)
  await useSplitChoices(splitId).load(speaker, null)
}
