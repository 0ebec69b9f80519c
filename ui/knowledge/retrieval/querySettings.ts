import type { KnowledgeStackQuerySettings } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStacksInfo } from '#ui/data/schema/selections.ts'
import { CUSTOM_QUERY_DEFAULTS, QUERY_FIELDS, resolveKnowledgeStacksQuerySettingsMode } from '#ui/chat/split/knowledgeStacksInfo.ts'
import { fetchKnowledgeStacksByIds } from '../records/knowledgeStacks.ts'

export type FilledQuerySettings = Required<Omit<KnowledgeStackQuerySettings, 'promptPrefix'>> & Pick<KnowledgeStackQuerySettings, 'promptPrefix'>

export type EffectiveStacksInfo = FilledQuerySettings & Required<Pick<KnowledgeStacksInfo, 'knowledgeStackIds' | 'querySettingsMode'>>

/** What the settings offer, by name. A store gives 30 chunks at most. */
export const knowledgeStackQueryDefaults = {
  numberOfChunks: { low: 5, medium: CUSTOM_QUERY_DEFAULTS.numberOfChunks, high: 30 },
  similarityThreshold: { low: 0.1, medium: 0.3, high: 0.5, highest: 0.7 },
  fullContentContextLimit: { disabled: 0, low: 1, medium: 2, high: 5 },
} as const

/** Stacks are searched by words and by meaning: a whole question seldom stands in one chunk word for word. */
const STACK_QUERY_DEFAULTS: FilledQuerySettings = { ...CUSTOM_QUERY_DEFAULTS, searchType: 'hybrid' }

export function fillQuerySettingsDefaults(settings?: KnowledgeStackQuerySettings | null): FilledQuerySettings {
  const given = QUERY_FIELDS.flatMap(field => settings?.[field] === undefined || settings[field] === null ? [] : [[field, settings[field]]])
  return { ...STACK_QUERY_DEFAULTS, ...Object.fromEntries(given) }
}

/**
 * How a chat searches now: as it says itself, or as the stack says that was picked last and still exists.
 * If one of the stacks wants its texts scrubbed, all are: the settings of another, or of the chat, must not let out its personal data.
 */
export async function resolveEffectiveKnowledgeStacksInfo(info?: KnowledgeStacksInfo | null): Promise<EffectiveStacksInfo> {
  const knowledgeStackIds = info?.knowledgeStackIds ?? []
  const querySettingsMode = resolveKnowledgeStacksQuerySettingsMode(info)
  const stacks = await fetchKnowledgeStacksByIds(knowledgeStackIds)
  const lenderId = knowledgeStackIds.findLast(id => stacks.some(stack => stack.id === id))
  const settings = fillQuerySettingsDefaults(querySettingsMode === 'custom' ? info : stacks.find(({ id }) => id === lenderId)?.querySettings)
  const isWanted = !settings.keepsPersonalData && stacks.some(({ querySettings }) => querySettings?.enablePiiScrubbing)
  return { ...settings, enablePiiScrubbing: settings.enablePiiScrubbing || isWanted, knowledgeStackIds, querySettingsMode }
}
