import { ref, watch } from 'vue'
import { tryParseJson } from '#ui/core/json.ts'
import { useMessageTree } from '../tree/useMessageTree.ts'

const STORAGE_KEY = 'chatNavigation'
/** After this time the jump is given up: the message may have been deleted. */
const LONGEST_WAIT_MS = 15_000

/** A message to jump to. It waits in the session's storage until its conversation is open. */
export interface ChatNavigation {
  chatMessageToScrollTo: string
  chatSplitId?: string
  /** What was searched for, to be marked in the message. */
  text?: string
}

/** Counts the jumps that were asked for, so that a split that is open already notices them. */
export const navigationRequests = ref(0)
let waiting: { text: string, since: number } | undefined

/** The split that shows the message, now or later, takes the jump from here. */
export function setChatNavigation(navigation: ChatNavigation): void {
  waiting = undefined
  sessionStorage.setItem(STORAGE_KEY, JSON.stringify(navigation))
  navigationRequests.value++
}

/** Goes to a message of a split that is open, whatever branch it lies on. */
export function navigateToMessage(chatSplitId: string, messageId: string): void {
  setChatNavigation({ chatMessageToScrollTo: messageId, chatSplitId })
}

/** Forgets a jump that is done: otherwise it would choose the branch anew at each opening. */
export const clearChatNavigation = (): void => sessionStorage.removeItem(STORAGE_KEY)

/** The jump that is still to come, or only one that leads into this split. */
export function pendingChatNavigation(splitId?: string): ChatNavigation | undefined {
  const text = sessionStorage.getItem(STORAGE_KEY)
  const stored = tryParseJson(text) as ChatNavigation | null
  if (!text || !stored?.chatMessageToScrollTo || (splitId && stored.chatSplitId && stored.chatSplitId !== splitId))
    return undefined
  if (waiting?.text !== text)
    waiting = { text, since: Date.now() }
  if (Date.now() - waiting.since < LONGEST_WAIT_MS)
    return stored
  clearChatNavigation()
  return undefined
}

/** Has a split show the branch on which a message lies that somebody jumps to. */
export function followJumps(splitId: string): void {
  watch(navigationRequests, () => {
    const target = pendingChatNavigation()
    if (target && (target.chatSplitId ?? splitId) === splitId)
      useMessageTree(splitId).followMessage(target.chatMessageToScrollTo)
  }, { flush: 'sync' })
}
