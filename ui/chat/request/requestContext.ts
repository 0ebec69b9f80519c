import type { ModelMessage, Tool } from 'ai'
import type { EnvironmentVariable } from '#ui/data/environments/environmentConfig.ts'
import type { PersonaContext } from '#ui/data/schema/messageExtras.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { ConversationTextProjectRow } from '#ui/data/schema/schema.ts'
import type { AttachmentReference, DynamicAttachmentSelection, KnowledgeStacksInfo, LiveContextsInfo, RtdInfo, SystemPrompt, ToolsetsInfo } from '#ui/data/schema/selections.ts'
import type { CitationSource } from '../render/markdownOptions.ts'
import type { LanguageModelInfo } from '../split/languageModelInfoStore.ts'
import type { MessageNode } from '../tree/messageNode.ts'

/** What was found for a reply while its request was gathered, or later by a tool that the model called. */
export interface ResponseBag {
  rtd?: { status?: string, rtdId?: string, errorMessage?: string }
  knowledgeStacks?: {
    knowledgeStackIds?: string[]
    chunksRetrieved?: number
    knowledgeStackChunksId?: string
    structuredQueryMetadata?: Record<string, unknown>
  }
  liveContexts?: { liveContextResultsIds?: string[] }
  tools?: { sessionId?: string, featuresUsed?: UsedTool[] }
  /** Pictures and videos that a tool has read for the model. They hang under the reply. */
  attachments?: { readIds?: string[] }
  /** What the reply can cite by number, in the order in which the model was given it. */
  sources?: CitationSource[]
}

/** A call that a tool server has answered, in the order of the calls. */
export interface UsedTool { name: string, toolId?: string, toolsetId?: string, toolsetName?: string, callTimestamp?: number, output?: unknown }

export interface UserPersonaContext {
  id?: string
  name?: string
  description?: string
  avatarImageDataUrl?: string | null
  avatarIconName?: string | null
  memoryMetadata?: { id: string, title?: string, summary?: string, tags?: string[], priority?: string | number, updatedAt?: string, confidence?: number }[]
  retrievalToolName?: string
}

export interface CrewContext { crewId: string, personaId: string, executionMode?: 'sequential' | 'parallel', contextMode?: 'independent' | 'contextual' }

export interface FewShotPrompt { type: string, text: string }

export interface ProjectContext {
  projectAttachments?: AttachmentReference[]
  attachmentsPath?: string
  includeProjectContext?: boolean
  instructions?: string
  projectName?: string
  projectDescription?: string | null
  projectLineageNames?: string[]
}

/** What a caller may give to a send: who speaks, and choices that come beside or before those of the split. */
export interface ExtraContext {
  promptContext?: { systemPrompt?: SystemPrompt, existingSystemPromptText?: string }
  projectContext?: ProjectContext
  rtdContext?: { rtdInfo?: RtdInfo | null }
  toolsContext?: { toolsetsInfo?: ToolsetsInfo | null, tools?: Record<string, Tool> }
  liveContextsContext?: { liveContextsInfo?: LiveContextsInfo | null }
  knowledgeStacksContext?: { knowledgeStacksInfo?: KnowledgeStacksInfo | null }
  attachmentsContext?: { attachments?: AttachmentReference[], dynamicSelection?: DynamicAttachmentSelection }
  userPersonaContext?: UserPersonaContext
  /** How many messages of the conversation to send. */
  contextMessageWindowCount?: number
  personaFewShotPrompts?: FewShotPrompt[]
  personaContext?: PersonaContext
  crewContext?: CrewContext
  /** The conversation is new and gets its name from the reply. */
  beginsConversation?: boolean
}

/** The same with what was gathered from the split, its project and the workspace. */
export interface CollectedContext extends ExtraContext {
  promptContext: NonNullable<ExtraContext['promptContext']>
  rtdContext: { rtdInfo?: RtdInfo | null, jinaApiKey?: string, modelInfo: ModelInfo }
  knowledgeStacksContext: { knowledgeStacksInfo?: KnowledgeStacksInfo | null, modelInfo: ModelInfo }
  attachmentsContext: NonNullable<ExtraContext['attachmentsContext']> & { attachmentsPath: string, mode: 'push' | 'pull' | 'dynamic' }
  /** Memory id to its text. */
  userPersonaDetailsById?: Record<string, string>
  combinedEnvVars: EnvironmentVariable[]
}

/** The same with the reply that is to be written, and the model that writes it. */
export interface ReplyContext extends CollectedContext {
  streamingNode: MessageNode
  /** The prompt above the reply. */
  parentUserNode?: MessageNode
  splitLanguageModelInfoMetadata: LanguageModelInfo
  modelContextMessageWindowCount?: number
  responseBag?: ResponseBag
}

/** What the request middlewares hand on, one after the other. */
export interface MiddlewareContext {
  /** The messages that are answered, the oldest first; user and assistant messages only. */
  lineageMessageNodes: MessageNode[]
  messages: ModelMessage[]
  extraContext: ReplyContext
  /** The projects above the conversation, from the root down. */
  conversationLineage: Pick<ConversationTextProjectRow, 'name' | 'description'>[]
  modelUsageSourceMetadata: { chatSplitId: string, conversationId: string }
  /** The message whose context shield begins the context. */
  inflectionNode?: MessageNode
  /** Aborted when the user stops the reply. */
  signal: AbortSignal
  /** Notes what was found, also later, while a tool runs. The growing reply shows it at once. */
  report: (found: ResponseBag) => void
}

export type RequestMiddleware = (context: MiddlewareContext) => Promise<MiddlewareContext> | MiddlewareContext
