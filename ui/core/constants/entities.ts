/** Kinds of things that a bookmark can point at. */
export const BOOKMARKED_ENTITIES = {
  conversation: 'conversation',
  conversationTextMessage: 'conversationTextMessage',
  conversationTextChatSplit: 'conversationTextChatSplit',
} as const

/** Kinds of things in the full-text search table. */
export const SEARCH_ENTITIES = { CONVERSATION_TEXT_MESSAGES: 'conversationTextMessages' } as const

/** How an item is taken to another workspace. */
export const WORKSPACE_SYNC_OPTIONS = {
  COPY: { value: 'copy' },
  MOVE: { value: 'move' },
  SYNC: { value: 'sync' },
} as const
