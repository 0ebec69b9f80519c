import type { ModelMessage, Tool } from 'ai'
import type { EnvironmentVariable } from '#ui/data/environments/environmentConfig.ts'
import type { PersonaContext } from '#ui/data/schema/messageExtras.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { ConversationTextProjectRow } from '#ui/data/schema/schema.ts'
import type { AttachmentReference, DynamicAttachmentSelection, KnowledgeStacksInfo, LiveContextsInfo, RtdInfo, SystemPrompt, ToolsetsInfo } from '#ui/data/schema/selections.ts'
import type { RegistryModel } from '#ui/models/providers/languageModelProvider.ts'
import type { CitationSource } from '../render/markdownOptions.ts'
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

/** Everything that travels with one send, from the composer's choices to what the model call needs. */
export interface ExtraContext {
  promptContext?: { systemPrompt?: SystemPrompt, existingSystemPromptText?: string }
  projectContext?: ProjectContext
  rtdContext?: { rtdInfo?: RtdInfo | null, jinaApiKey?: string, modelInfo?: ModelInfo }
  toolsContext?: { toolsetsInfo?: ToolsetsInfo | null, tools?: Record<string, Tool> }
  liveContextsContext?: { liveContextsInfo?: LiveContextsInfo | null }
  knowledgeStacksContext?: { knowledgeStacksInfo?: KnowledgeStacksInfo | null, modelInfo?: ModelInfo }
  attachmentsContext?: {
    attachments?: AttachmentReference[]
    attachmentsPath?: string
    mode?: 'push' | 'pull' | 'dynamic'
    dynamicSelection?: DynamicAttachmentSelection
  }
  userPersonaContext?: UserPersonaContext
  /** Memory id to its text. */
  userPersonaDetailsById?: Record<string, string>
  combinedEnvVars?: EnvironmentVariable[]
  /** How many messages of the conversation to send. */
  contextMessageWindowCount?: number
  personaFewShotPrompts?: FewShotPrompt[]
  personaContext?: PersonaContext
  crewContext?: CrewContext
  /** The conversation is new and gets its name from the reply. */
  beginsConversation?: boolean

  parentUserNode?: MessageNode
  streamingNode?: MessageNode
  responseBag?: ResponseBag
  modelContextMessageWindowCount?: number
  splitLanguageModelInfoMetadata?: { languageModel: RegistryModel | null, modelInfo: ModelInfo | null, descriptiveProviderId?: string }
}

/** What the request middlewares hand on, one after the other. */
export interface MiddlewareContext {
  /** The messages that are answered, the oldest first; user and assistant messages only. */
  lineageMessageNodes: MessageNode[]
  messages: ModelMessage[]
  extraContext: ExtraContext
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
