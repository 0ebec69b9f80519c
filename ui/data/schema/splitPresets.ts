import type { ChatSplitExtras } from './chatSplitExtras.ts'
import type { ModelInfo } from './modelInfo.ts'
import type { ShadowPersonaSettings } from './personaRecords.ts'
import type { AttachmentReference, KnowledgeStacksInfo, LiveContextsInfo, PersonaInfo, RtdInfo, SystemPrompt, ToolsetsInfo, UserPersonaInfo } from './selections.ts'
import type { TurnstileEntry } from './turnstileEntries.ts'
import { sqliteTable, text } from 'drizzle-orm/sqlite-core'
import { id, json } from './columns.ts'

/** One split of a preset. */
export interface SplitPresetTemplate {
  id?: string
  /** The split that it was taken from; the shadow persona names splits by it. */
  sourceSplitId?: string
  modelInfo?: ModelInfo | null
  systemPrompt?: SystemPrompt | null
  userPrompt?: string
  selectableAttachments?: AttachmentReference[] | null
  toolsetsInfo?: ToolsetsInfo | null
  knowledgeStacksInfo?: KnowledgeStacksInfo | null
  rtdInfo?: RtdInfo | null
  liveContextsInfo?: LiveContextsInfo | null
  personaInfo?: PersonaInfo | null
  userPersonaInfo?: UserPersonaInfo | null
  /** Nobody was chosen, though there was a default user persona. Without it, none means the default one. */
  isUserNobody?: boolean
  crewInfo?: { id: string } | null
  /** What else the user has chosen for the split. */
  extras?: ChatSplitExtras | null
  /** Percent of the width. */
  splitSize?: number
  /** Without one the split is in sync. */
  syncState?: boolean
  syncEntities?: string[]
  turnstileEntries?: TurnstileEntry[]
  turnstileFallbackModelInfo?: ModelInfo | null
  turnstileUserInputVariables?: Record<string, string>
  conversationShadowPersonaSettings?: ShadowPersonaSettings | null
}

export const schemaSplitPresets = sqliteTable('splitPresets', {
  id: id(),
  name: text().notNull(),
  type: text().notNull().default('conversationText'),
  templates: json<SplitPresetTemplate[]>(() => []).notNull(),
})
export type SplitPresetRow = typeof schemaSplitPresets.$inferSelect
