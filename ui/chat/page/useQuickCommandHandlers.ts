/*
 * Connects the quick commands of one split to the functions that change its messages. When a
 * command arrives from the bus, its handler looks for the target message at that moment, acts on
 * it and reports a failure to the user. Alongside, a computed context describes the split's
 * present state, by which callers judge whether a command fits. It has to be called in an active
 * effect scope, since the handlers are unsubscribed when that scope is disposed of.
 */
import type { useMessageActions } from '../messageActions/useMessageActions.ts'
import type { MessageCommandAction, QuickCommandContext } from '../quickCommands/quickCommand.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import { computed } from 'vue'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { logError } from '#ui/core/log/log.ts'
import { tellError } from '#ui/core/notices/toast.ts'
import { copyOrTell } from '#ui/core/system/clipboard.ts'
import { describeLostShields } from '../messageActions/deletedShields.ts'
import { askInNewSplit } from '../messages/actions/askInNewSplit.ts'
import { useDeletionQuestions } from '../messages/actions/deletionQuestions.ts'
import { portableMarkdown } from '../messages/content/messageTexts.ts'
import { isHiddenMessage, showAgain } from '../messages/useShownMessages.ts'
import { answerQuickCommands } from '../quickCommands/quickCommandBus.ts'
import { useSplit } from '../send/split.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { isUserPrompt } from '../tree/messageNode.ts'

/** Carries out the quick commands of a split on the latest message that they fit. */
export function useQuickCommandHandlers(
  splitId: string,
  { applyMessageAction }: ReturnType<typeof useMessageActions>,
  editMessage: (node: MessageNode) => void,
) {
  const { sending: split, shield, branches: { resendMessage, continueGeneration } } = useSplit(splitId)
  const session = useActiveTextConversationSession()
  const { askToDelete, askToDeleteWithDescendants } = useDeletionQuestions({ isAlwaysAsked: true })

  /** The nearest message of a role, from the end of the active branch upwards. `isTyped` passes over prompts by which the program asks a crew's members. */
  function findTarget(role?: string, isTyped = false): MessageNode | undefined {
    // In a chat without messages there is no leaf; the search is then skipped and the result is
    // undefined.
    const leaf = split.tree.recursivelyFindLeafNode()
    // The lineage ends with the leaf, so `findLast` meets the newest message first. System
    // messages never match. With a typed prompt, a reply and then a prompt of the program's own, a
    // search for typed user messages passes over the last two and returns the first.
    const node = leaf
      && split.tree.collectLineageMessageNodesInTree(leaf.id)
        .findLast(node => node.role !== 'system' && (!role || node.role === role) && (!isTyped || isUserPrompt(node)))
    // The node is looked up in the tree by its id, and a miss here or above comes out as undefined
    // alike.
    return (node && split.tree.findNodeInTree(node.id)) ?? undefined
  }

  const context = computed((): QuickCommandContext => {
    // No role is given, so this is the latest message that is not a system one. It can differ from
    // what a handler acts on: after a prompt and its reply the context says 'assistant', while
    // EDIT_USER still goes up to the prompt.
    const target = findTarget()
    return {
      chatSplitId: splitId,
      hasMessages: target !== undefined,
      targetMessageType: target?.role as QuickCommandContext['targetMessageType'],
      isGenerating: split.isBusy,
      isCrewSession: session.isCrewSession,
      mayAddSplit: session.mayAddSplit,
      hasNeighbours: session.visibleSplits.length > 1,
      isSaved: !session.activeConversation.isTransient,
      targetMessageIsHidden: target && isHiddenMessage(target),
    }
  })

  /** Tells the user if a command fails: nothing else does. */
  const onTarget = (act: (node: MessageNode) => unknown, role?: string, isTyped?: boolean) => async () => {
    // Searched on each run and not when the handlers are registered, so messages added or removed
    // since then count.
    const node = findTarget(role, isTyped)
    try {
      // The `await` has to stay inside the `try`: a promise that was merely returned would reject
      // past the `catch`. Without a target nothing is called and the command ends quietly.
      await (node && act(node))
    }
    catch (error) {
      // The error goes no further than this, so `emit` on the bus resolves even if the act failed.
      logError('Quick command failed', error)
      tellError((error as Error).message, 4000)
    }
  }
  // `satisfies` makes the compiler ask for a handler for each message action. The role given to
  // `onTarget` says where the search stops: REGENERATE looks for the user's message, because a new
  // reply comes from sending the prompt again, whereas CONTINUE needs the reply itself.
  answerQuickCommands(splitId, {
    COPY: onTarget(async node => copyOrTell(await portableMarkdown(node))),
    BOOKMARK: onTarget(node => applyMessageAction(node.extras?.isBookmarked ? 'REMOVE_BOOKMARK' : 'BOOKMARK', node)),
    REGENERATE: onTarget(node => resendMessage(node), USER_ROLE),
    CONTINUE: onTarget(messageInAction => continueGeneration({ messageInAction }), ASSISTANT_ROLE),
    SHIELD: onTarget(node => applyMessageAction(node.contextShieldInfo?.isEnabled ? 'REMOVE_CONTEXT_SHIELD' : 'APPLY_CONTEXT_SHIELD', node), ASSISTANT_ROLE),
    COMPRESS: onTarget(node => shield.shieldMessage(node, true), ASSISTANT_ROLE),
    RESEND: onTarget(node => resendMessage(node), USER_ROLE),
    EDIT_USER: onTarget(async (node) => {
      // A hidden prompt is first shown again, and the `await` lets that finish before the editor
      // is asked for.
      if (isHiddenMessage(node))
        await applyMessageAction(showAgain(node), node)
      editMessage(node)
    }, USER_ROLE, true),
    FOLD_TOGGLE: onTarget(node => applyMessageAction(split.tree.foldingMarkerMessageId ? 'UNFOLD' : 'FOLD_UP', node)),
    HIDE: onTarget(node => applyMessageAction('HIDE', node)),
    ISOLATE_TOGGLE: onTarget(node => applyMessageAction(node.visibility?.startsWith('isolatedContext') ? 'UNISOLATE_CONTEXT' : 'ISOLATE_CONTEXT', node)),
    DELETE: onTarget(node => askToDelete(() => applyMessageAction('DELETE_CURRENT_MESSAGE', node), describeLostShields(splitId, [node.id]))),
    DELETE_WITH_CHILDREN: onTarget(node => askToDeleteWithDescendants(() => applyMessageAction('DELETE_CURRENT_MESSAGE_AND_DESCENDANTS', node))),
    CLONE_TO_SPLIT: onTarget(node => applyMessageAction('CLONE_ANCESTORS_TO_NEW_SPLIT', node)),
    CLONE_TO_CONVERSATION: onTarget(node => applyMessageAction('CLONE_ANCESTORS_TO_NEW_CONVERSATION', node)),
    USE_AS_PROMPT_IN_SPLIT: onTarget(node => askInNewSplit(node, splitId), USER_ROLE, true),
  } satisfies Record<MessageCommandAction, () => unknown>)
  return { context }
}
