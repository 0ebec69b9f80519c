import { ref } from 'vue'
import { logDebug, logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { additions } from '#ui/core/room.ts'
import { findConversationTextChatSplitWithMessagesById } from '#ui/data/conversations/chatSplits.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { pendingChatNavigation } from '../session/chatNavigation.ts'
import { useChatSplitOptions } from '../split/chatSplitOptions.ts'
import { useSplitChoices } from '../split/splitChoices.ts'
import { useMessageTree } from '../tree/useMessageTree.ts'

/** Lets each room restore what it has in the split's row; a room that fails leaves the others alone. A kind of conversation with a body of its own calls this itself. */
export async function openInRooms(splitId: string): Promise<void> {
  const opened = await Promise.all(additions('openSplit').map(open => Result.from(() => open(splitId))))
  opened.forEach(outcome => outcome.isErr && logError('A room could not open a split', outcome.error))
}

/** Brings a split's options and messages from its row; `isWanted` tells whether it still stands in the open conversation, or has something to send. */
export function useSplitLoading(chatSplitId: string, isWanted: () => boolean) {
  const session = useActiveTextConversationSession()
  const options = useChatSplitOptions(chatSplitId)
  const choices = useSplitChoices(chatSplitId)
  const tree = useMessageTree(chatSplitId)
  const isInitializing = ref(false)
  const isUnreadable = ref(false)
  let initialization: Promise<void> | undefined
  let isLoaded = false

  async function loadTree(reason: string): Promise<void> {
    logDebug('Initializing chat split', reason)
    const { projectId } = session.activeConversation
    const initialAttrs = session.availableSplits.find(({ id }) => id === chatSplitId)
    await choices.untilLoaded()
    // Rooms may read much: the messages show before they are ready.
    const opened = isLoaded || openInRooms(chatSplitId)
    const [loaded, found] = await Promise.all([
      options.loadChatSplit({ projectId, initialAttrs }),
      findConversationTextChatSplitWithMessagesById(chatSplitId),
    ])
    if (!isWanted())
      return
    isUnreadable.value = loaded.isErr || found.isErr
    if (loaded.isErr)
      return logError('Failed to load chat split', loaded.error)
    if (found.isErr)
      return logError('Failed to load the messages of a chat split', found.error)
    const { modelInfo, systemPrompt } = loaded.value
    tree.loadMessageTree(
      { modelInfo, systemPrompt, conversationTextChatSplit: found.value },
      { activeMessageId: pendingChatNavigation()?.chatMessageToScrollTo },
    )
    await Promise.all([opened, options.ensureModel()])
    isLoaded = true
  }

  /** Loads the split's options and messages once; with `force` again. */
  async function initializeChatSplit(reason: string, force = false): Promise<void> {
    if (initialization) {
      await initialization
      if (!force)
        return
    }
    if (isLoaded && !force && !pendingChatNavigation()) {
      logDebug('Chat split already initialized', reason)
      return
    }
    isInitializing.value = true
    const running = initialization = loadTree(reason).finally(() => {
      isInitializing.value = false
      if (initialization === running)
        initialization = undefined
    })
    await running
  }

  return {
    isInitializing,
    /** There may be messages: the last attempt to read them failed. */
    isUnreadable,
    initializeChatSplit,
  }
}
