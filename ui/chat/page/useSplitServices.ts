import type { useMessageActions } from '#ui/chat/messageActions/useMessageActions.ts'
import type { TurnstileStep } from '#ui/chat/send/turnstileSteps.ts'
import type { SplitSending } from '#ui/chat/send/useSplitSending.ts'
import { useEventBus } from '@vueuse/core'
import { onScopeDispose, provide } from 'vue'
import { useEditedBranches } from '#ui/chat/send/editedBranches.ts'
import { useTurnstileSteps } from '#ui/chat/send/turnstileSteps.ts'
import { usePersonaSends } from '#ui/chat/send/usePersonaSends.ts'
import { useChatSplitOptions } from '#ui/chat/split/chatSplitOptions.ts'
import { SPLIT_SERVICES } from '#ui/chat/split/splitServices.ts'
import { useSplitSync } from '#ui/chat/split/useSplitSync.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'

/** Gives the views inside a split what they need of it. */
export function useSplitServices(splitId: string, split: SplitSending, { streamSplitOneOffMessage, shieldMessage }: ReturnType<typeof useMessageActions>) {
  const options = useChatSplitOptions(splitId)
  const { isCurrentlySyncing } = useSplitSync(splitId)
  const promptBus = useEventBus(BUS_MESSAGES.APPLY_SYSTEM_PROMPT_BUS)
  const branches = useEditedBranches(split)
  const personas = split.personas = usePersonaSends(splitId, split, shieldMessage)
  const steps = useTurnstileSteps(splitId, { split, branches, personas, shieldMessage })

  onScopeDispose(promptBus.on(({ prompt, originId }) => {
    if (originId !== splitId && isCurrentlySyncing.value)
      options.updateCurrentSystemPrompt(prompt)
  }))

  provide(SPLIT_SERVICES.RESEND_MESSAGE, branches.resendMessage)
  provide(SPLIT_SERVICES.CONTINUE_GENERATION, branches.continueGeneration)
  provide(SPLIT_SERVICES.SAVE_USER_MESSAGE_AS_BRANCH, branches.saveUserMessageAsBranch)
  provide(SPLIT_SERVICES.SAVE_ASSISTANT_MESSAGE_AS_BRANCH, branches.saveAssistantMessageAsBranch)
  provide(SPLIT_SERVICES.TAKE_SNAPSHOT_OF_ASSISTANT_MESSAGE_ARGS, steps.takeSnapshotOfAssistantMessageArgs)
  provide(SPLIT_SERVICES.BACKFILL_AND_SEND_MESSAGE_TO_ASSISTANT, (step, lifecycle) => steps.backfillAndSendMessageToAssistant(step as TurnstileStep, lifecycle))
  provide(SPLIT_SERVICES.STREAM_ONE_OFF_MESSAGE, streamSplitOneOffMessage)
  provide(SPLIT_SERVICES.UPDATE_MESSAGE_ATTACHMENTS, split.tree.updateMessageAttachments)
  provide(SPLIT_SERVICES.UPDATE_MESSAGE_NODE, split.tree.updateMessageNode)
  provide(SPLIT_SERVICES.APPLY_SYSTEM_PROMPT_INFO, ({ prompt, syncWithSplits }) => {
    options.updateCurrentSystemPrompt(prompt)
    if (syncWithSplits)
      promptBus.emit({ prompt, originId: splitId })
  })
  return branches
}
