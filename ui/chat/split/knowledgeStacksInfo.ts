import type { KnowledgeStacksInfo } from '#ui/data/schema/selections.ts'
import { answerOf } from '#ui/core/room.ts'

/** Low: only what has hardly anything in common with the question is left out. */
const DEFAULT_SIMILARITY_THRESHOLD = 0.1

/** How a chat searches its stacks unless the user says otherwise. */
export const CUSTOM_QUERY_DEFAULTS = {
  numberOfChunks: 15,
  similarityThreshold: DEFAULT_SIMILARITY_THRESHOLD,
  searchType: 'semantic',
  synthesizePrompt: false,
  enablePiiScrubbing: false,
  keepsPersonalData: false,
  fullContentContextLimit: 0,
  mode: 'push',
  rerankModel: 'none',
} as const satisfies Partial<KnowledgeStacksInfo>

export const QUERY_FIELDS = [
  'promptPrefix',
  'numberOfChunks',
  'similarityThreshold',
  'searchType',
  'synthesizePrompt',
  'enablePiiScrubbing',
  'keepsPersonalData',
  'fullContentContextLimit',
  'mode',
  'rerankModel',
] as const

export type SplitQuerySettings = Partial<Omit<KnowledgeStacksInfo, 'knowledgeStackIds'>>

export function hasKnowledgeStackQuerySettings(settings: SplitQuerySettings | null | undefined): boolean {
  return QUERY_FIELDS.some(field => settings?.[field] !== undefined)
}

/** "inherit" searches as the last chosen stack says, "custom" as the chat says. */
export function resolveKnowledgeStacksQuerySettingsMode(info: KnowledgeStacksInfo | null | undefined): 'inherit' | 'custom' {
  return info?.querySettingsMode ?? (hasKnowledgeStackQuerySettings(info) ? 'custom' : 'inherit')
}

/** Whether any of these choices wants personal data removed. Once they are joined, settings of one would let out what the stacks of another want scrubbed. */
export async function isScrubbingWanted(choices: readonly (KnowledgeStacksInfo | null | undefined)[]): Promise<boolean> {
  const settings = await Promise.all(choices.map(info => info && answerOf('findStackSettings')?.(info)))
  return settings.some(found => found?.enablePiiScrubbing)
}

/** Fields in a fixed order, ready for comparison as text. */
export function comparableKnowledgeStacksInfo(info: KnowledgeStacksInfo | null | undefined): unknown[] | null {
  return info ? [info.knowledgeStackIds, info.querySettingsMode, ...QUERY_FIELDS.map(field => info[field])] : null
}
