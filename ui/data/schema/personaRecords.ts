/** What the rows of personas keep in their structured columns. */

export interface FewShotPrompt { type: 'user' | 'assistant' | 'system', text: string }

export interface UserPersonaMemory {
  id: string
  type: 'note' | 'structured'
  title: string
  /** Goes into the prompt. */
  summary?: string | null
  /** Fetched only when it is needed. */
  detail?: string | null
  tags?: string[]
  priority?: string
  updatedAt?: string
  pairs?: { id: string, key: string, value: string }[]
  label?: string
  value?: string
  /** The message that it was taken from. */
  source?: { type: 'conversation', method: string, addedAt: string, conversationId: string, messageId: string, role: string }
}

export interface ShadowPersonaConfig {
  updateTrigger: 'everyMessage' | 'everyNMessages' | 'manual'
  messageInterval?: number
  contextMessagesPerSplit?: number
  maxTotalContext?: number
  synthesisMode?: 'auto' | 'combined' | 'per_split' | 'comparative'
  maxProcessingTimeMs?: number
  priority?: string
  maxVersionsToKeep?: number
  autoDeleteOldVersions?: boolean
}

/** The shadow persona of a conversation, in the conversation's own row. */
export interface ShadowPersonaSettings {
  shadowPersonaId: string
  isActive: boolean
  /** Split ids. */
  monitoredSplits: string[]
  messageCountSinceProcess?: number
  lastProcessedAt?: string
  isSidebarOpen?: boolean
}

export interface ShadowPersonaContextSnapshot {
  messageCountAtQueue: number
  monitoredSplits: string[]
  triggerMessageIds: string[]
  triggerType: 'manual' | 'auto'
  queuedAt: string
  lastProcessedAt?: string
}

export interface ShadowPersonaConversationSnapshot {
  isTransient: boolean
  streamingChatSplitIds?: string[]
  lastMessageId?: string
  conversationTitle?: string
}
