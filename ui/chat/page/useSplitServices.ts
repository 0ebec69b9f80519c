/*
 * Hands the functions of one split to the components below it through `provide`, and passes system
 * prompts between splits over a shared bus. A prompt applied here is stored for this split first
 * and then, if wanted, announced with the split's id; other splits take it over while they are
 * syncing. It must run during a component's setup, as `provide` works only there.
 */
import type { TurnstileStep } from '../send/turnstileSteps.ts'
import { useEventBus } from '@vueuse/core'
import { onScopeDispose, provide } from 'vue'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { streamSplitOneOffMessage } from '../messageActions/streamSplitOneOffMessage.ts'
import { useSplit } from '../send/split.ts'
import { useChatSplitOptions } from '../split/chatSplitOptions.ts'
import { SPLIT_SERVICES } from '../split/splitServices.ts'
import { useSplitSync } from '../split/useSplitSync.ts'

/** Provides the services of a split to the views inside it. */
export function useSplitServices(splitId: string): void {
  const options = useChatSplitOptions(splitId)
  const { isCurrentlySyncing } = useSplitSync(splitId)
  const promptBus = useEventBus(BUS_MESSAGES.APPLY_SYSTEM_PROMPT_BUS)
  const { sending, branches, steps } = useSplit(splitId)

  // `on` returns the function that ends the subscription, so a split that is gone stops taking
  // prompts.
  onScopeDispose(promptBus.on(({ prompt, originId }) => {
    // A split also hears its own announcement and skips it by the id. The syncing state is read at
    // each event, so a change to it counts from the next prompt on.
    if (originId !== splitId && isCurrentlySyncing.value)
      options.updateCurrentSystemPrompt(prompt)
  }))

  provide(SPLIT_SERVICES.RESEND_MESSAGE, branches.resendMessage)
  provide(SPLIT_SERVICES.CONTINUE_GENERATION, branches.continueGeneration)
  provide(SPLIT_SERVICES.SAVE_USER_MESSAGE_AS_BRANCH, branches.saveUserMessageAsBranch)
  provide(SPLIT_SERVICES.SAVE_ASSISTANT_MESSAGE_AS_BRANCH, branches.saveAssistantMessageAsBranch)
  provide(SPLIT_SERVICES.TAKE_SNAPSHOT_OF_ASSISTANT_MESSAGE_ARGS, steps.takeSnapshotOfAssistantMessageArgs)
  provide(SPLIT_SERVICES.BACKFILL_AND_SEND_MESSAGE_TO_ASSISTANT, (step, lifecycle) => steps.backfillAndSendMessageToAssistant(step as TurnstileStep, lifecycle))
  provide(SPLIT_SERVICES.STREAM_ONE_OFF_MESSAGE, request => streamSplitOneOffMessage(sending, request))
  provide(SPLIT_SERVICES.UPDATE_MESSAGE_ATTACHMENTS, sending.tree.updateMessageAttachments)
  provide(SPLIT_SERVICES.UPDATE_MESSAGE_NODE, sending.tree.updateMessageNode)
  provide(SPLIT_SERVICES.APPLY_SYSTEM_PROMPT_INFO, ({ prompt, syncWithSplits }) => {
    // Stored directly, because the listener above ignores what this split emits. A split that
    // receives a prompt does not emit it again, so nothing circles between them.
    options.updateCurrentSystemPrompt(prompt)
    if (syncWithSplits)
      promptBus.emit({ prompt, originId: splitId })
  })
}
