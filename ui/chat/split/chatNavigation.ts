import { tryParseJson } from '#ui/core/json.ts'

const STORAGE_KEY = 'chatNavigation'
/** A message that is folded away, hidden or deleted never shows; the jump to it is given up. */
const LONGEST_WAIT_MS = 15_000

/** A message to jump to, left by whoever opens its conversation. */
export interface ChatNavigation {
  chatMessageToScrollTo: string
  chatSplitId?: string
  skipFlash?: boolean
  skipTreeReload?: boolean
}

export function setChatNavigation(navigation: ChatNavigation): void {
  sessionStorage.setItem(STORAGE_KEY, JSON.stringify({ ...navigation, requestedAt: Date.now() }))
}

export function pendingChatNavigation(): ChatNavigation | undefined {
  const stored = tryParseJson(sessionStorage.getItem(STORAGE_KEY)) as ChatNavigation & { requestedAt: number } | null
  return stored?.chatMessageToScrollTo && Date.now() - stored.requestedAt < LONGEST_WAIT_MS ? stored : undefined
}

/** Once the jump is done. Left in place it would choose the branch anew at each opening. */
export const clearChatNavigation = (): void => sessionStorage.removeItem(STORAGE_KEY)
