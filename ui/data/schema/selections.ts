import type { ShortenedPrompt } from './messageRecords.ts'

/** What a chat, a project or a persona has chosen to take into its requests. */

export interface ColorIcon { name?: string, color?: string }

export type PromptMode = 'prepend' | 'replace' | 'append'
export interface SystemPrompt { text: string, mode?: PromptMode }

export interface AttachmentReference { id: string, isSelected?: boolean, [field: string]: unknown }

export interface DynamicAttachmentSelection { includeAllAttachments: boolean, folderIds: string[] }

export interface ToolsetsInfo { toolsetIds: string[] }

export interface LiveContextsInfo { liveContextIds: string[], mode?: 'pull' | 'push' }

export interface KnowledgeStacksInfo {
  knowledgeStackIds: string[]
  querySettingsMode?: 'inherit' | 'custom'
  promptPrefix?: string
  numberOfChunks?: number
  similarityThreshold?: number
  searchType?: 'keyword' | 'semantic' | 'hybrid'
  synthesizePrompt?: boolean
  enablePiiScrubbing?: boolean
  /** The user has switched the scrubbing off here although a chosen stack wants it. */
  keepsPersonalData?: boolean
  fullContentContextLimit?: number
  mode?: 'push' | 'mcp_server'
  rerankModel?: string
}

export interface RtdInfo {
  provider?: string | null
  searchProviderId?: string | null
  isEnabled?: boolean
  mode?: 'pull' | 'push'
  [field: string]: unknown
}

export interface RTDSource {
  id: string
  title: string
  url: string
  domain?: string
  snippet?: string
  isSelected?: boolean
  /** Only the address is left, so that another reply to the same prompt does not bring the page back. */
  isRemoved?: boolean
  /** Known from result pages only. */
  favicon?: string
  displayedLink?: string
  siteName?: string
}

export interface PersonaInfo {
  id: string
  contextMessagesCount?: number
  isAutoResponder?: boolean
  modelInfoOverride?: unknown
  [field: string]: unknown
}

export interface UserPersonaInfo { id: string, name?: string, avatarImageDataUrl?: string | null, avatarIconName?: string | null }

export interface ContextShieldInfo {
  isEnabled: boolean
  position?: string
  summarize?: boolean
  contextSummary?: string
  /** The summary rests on a part of the conversation, which was too long for the model. */
  shortened?: ShortenedPrompt | null
  isSummarizing?: boolean
}
