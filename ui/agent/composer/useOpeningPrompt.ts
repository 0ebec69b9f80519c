import type { Ref } from 'vue'
import { onMounted, watch } from 'vue'
import { joinOpeningPrompt } from '#ui/chat/page/openingPrompt.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { attendedSplit } from '#ui/chat/session/attendedSplit.ts'
import { useSplitPrompt } from '#ui/chat/session/splitState.ts'

/** The text with which a split opens. Answers the command in it, such as a skill that is to be tried. */
export function useOpeningPrompt(splitId: string, isSending: Ref<boolean>): string | undefined {
  const session = useActiveTextConversationSession()
  const prompt = useSplitPrompt(splitId)
  const renderingProps = session.availableSplits.find(({ id }) => id === splitId)?.renderingProps
  const command = renderingProps?.initialSlashCommand

  onMounted(() => {
    const opening = [command && `/${command} `, session.promptHolds.get(splitId)].filter(Boolean).join('')
    prompt.value = joinOpeningPrompt(opening, prompt.value)
    session.promptHolds.delete(splitId)
    if (renderingProps)
      renderingProps.initialSlashCommand = undefined
  })

  // Two agents are often asked the same: a new split takes over what is being written in the one that has the user's attention, and not yet sent.
  watch(() => session.availableSplits.at(-1)?.id, (added, last) => {
    if (added && last === session.availableSplits.at(-2)?.id && attendedSplit()?.id === splitId && prompt.value && !isSending.value)
      session.promptHolds.set(added, prompt.value)
  }, { flush: 'sync' })

  return command
}
