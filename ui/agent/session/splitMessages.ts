import type { SplitWithMessages } from '#ui/chat/tree/useMessageTree.ts'
import type { SplitPlans } from './splitPlans.ts'
import type { AgentModeTurnEvent } from './turnEvents.ts'
import { computed, onScopeDispose, ref, shallowReactive, watch } from 'vue'
import { messagesWithOpenCode } from '#ui/chat/messages/content/openCode.ts'
import { followJumps, pendingChatNavigation } from '#ui/chat/session/chatNavigation.ts'
import { activeDescendants } from '#ui/chat/tree/messageNode.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { useStreamingFlag } from '#ui/core/conversations/streamingFlag.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { logError } from '#ui/core/log/log.ts'
import { findConversationTextChatSplitWithMessagesById } from '#ui/data/conversations/chatSplits.ts'
import { textOfMessage } from '#ui/data/conversations/messageContent.ts'
import { fetchToolCallsOfMessages } from '#ui/data/conversations/messageSideRows.ts'
import { keepOnSplit } from './keepOnSplit.ts'
import { readStoredEvents, readToolCallRow, sortTurnEvents } from './storedTurn.ts'

/** The last message of the shown branch. It counts where the chat's own record of the branch is missing. */
function leafOfBranchState({ extras }: SplitWithMessages): string | undefined {
  return (!extras?.activeLineagePath && extras?.agentModeBranchState?.activeLeafMessageId) || undefined
}

/** What was said in a split, with all that its agents have done. */
export function createSplitMessages(splitId: string, plans: SplitPlans) {
  const tree = useMessageTree(splitId)
  const isStreaming = useStreamingFlag(splitId)
  const isUnreadable = ref(false)
  const turnEvents = shallowReactive(new Map<string, AgentModeTurnEvent[]>())
  let opening: Promise<void> | undefined

  const rollbackId = ref<string | null>(null)
  /** The messages below the reply from which the next prompt goes on. */
  const leftBehind = computed(() => {
    const root = rollbackId.value && tree.messageTree.value
    const branch = root ? activeDescendants(root, tree.activeLineagePath.value).map(({ id }) => id) : []
    return new Set(branch.slice(branch.indexOf(rollbackId.value!) + 1 || branch.length))
  })

  async function loadEvents({ messages }: SplitWithMessages): Promise<void> {
    const replies = messages.filter(({ role }) => role !== USER_ROLE)
    const rows = Map.groupBy(await fetchToolCallsOfMessages(replies.map(({ id }) => id)), ({ messageId }) => messageId)
    for (const reply of replies) {
      // As while the agent wrote it. Set here, since the list guesses a message's height before it draws the message.
      messagesWithOpenCode.add(reply.id)
      const events = sortTurnEvents([...readStoredEvents(reply.extras?.agentModeData), ...(rows.get(reply.id) ?? []).flatMap(readToolCallRow)])
      const text = events.some(({ type, content }) => type === 'assistant_output' && content.trim()) ? '' : textOfMessage(reply)
      // The next agent is told the reply's text, so the user must see it, too.
      turnEvents.set(
        reply.id,
        text ? [...events, { id: `${reply.id}-text`, type: 'assistant_output', content: text, timestamp: events.at(-1)?.timestamp ?? 0 }] : events,
      )
    }
  }

  async function load(): Promise<void> {
    try {
      const split = (await findConversationTextChatSplitWithMessagesById(splitId)).unwrap()
      if (split)
        await Promise.all([loadEvents(split), plans.load(split.extras?.agentModePlan)])
      const activeMessageId = pendingChatNavigation()?.chatMessageToScrollTo ?? (split && leafOfBranchState(split))
      tree.loadMessageTree({ conversationTextChatSplit: split }, { activeMessageId })
      isUnreadable.value = false
    }
    catch (error) {
      logError('Failed to load the messages of a chat split', error)
      isUnreadable.value = true
      opening = undefined
    }
  }

  /** Reads the messages once, and with `force` again, but not during a reply, which the database does not know yet. */
  async function open(force = false): Promise<void> {
    if (force && !isStreaming.value)
      opening = undefined
    await (opening ??= load())
  }

  watch(() => tree.recursivelyFindLeafNode()?.id, (activeLeafMessageId) => {
    if (activeLeafMessageId && activeLeafMessageId !== tree.messageTree.value?.id)
      void keepOnSplit(splitId, { extras: { agentModeBranchState: { activeLeafMessageId } } })
  })

  followJumps(splitId)
  onScopeDispose(onDeleted('attachment', tree.removeAttachmentIdsFromTree))

  return {
    tree,
    turnEvents,
    open,
    /** What the next prompt follows. */
    findEnd: () => leftBehind.value.size > 0 ? tree.findNodeInTree(rollbackId.value!) : tree.recursivelyFindLeafNode(),
    forgetRollback: () => void (rollbackId.value = null),
    members: {
      open,
      rollBackTo: (messageId: string | null) => void (rollbackId.value = messageId),
      isRolledBack: computed(() => leftBehind.value.size > 0),
      isLeftBehind: (messageId: string) => leftBehind.value.has(messageId),
      isUnreadable: computed(() => isUnreadable.value),
      turnEventsOf: (messageId: string) => turnEvents.get(messageId) ?? [],
    },
  }
}

export type SplitMessages = ReturnType<typeof createSplitMessages>
