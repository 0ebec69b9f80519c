/*
 * Builds the label and value pairs offered for a stack's query settings. The numbers come from
 * `knowledgeStackQueryDefaults`, so a changed default shows up here too. Labels are translated
 * when a function is called, not when the module loads, so they follow the current language.
 */
import { t } from '#ui/core/i18n/i18n.ts'
import { formatNotes, formatNumber } from '#ui/core/i18n/languageFormats.ts'
import { knowledgeStackQueryDefaults } from '../retrieval/querySettings.ts'

/** What the reranking service offers, by its names there. */
const RERANK_MODELS = [
  'jina-reranker-v3',
  'jina-reranker-m0',
  'jina-colbert-v2',
  'jina-reranker-v2-base-multilingual',
  'jina-reranker-v1-tiny-en',
  'jina-reranker-v1-turbo-en',
  'jina-reranker-v1-base-en',
  'jina-colbert-v1-en',
]
/**
 * No model is the value `none`, not an empty one. A model added to the list also needs a text
 * under `rerankNotes`.
 */
export function rerankModelChoices() {
  return [
    { label: t('knowledgeStack.querySettings.noModel'), value: 'none', description: '' },
    ...RERANK_MODELS.map(value => ({ label: value, value, description: t(`knowledgeStack.querySettings.rerankNotes.${value}`) })),
  ]
}

export interface NumberChoice { label: string, value: number }

const { numberOfChunks, similarityThreshold, fullContentContextLimit } = knowledgeStackQueryDefaults
/**
 * Drops the names of the levels and keeps their order.
 */
const plain = (values: Record<string, number>): NumberChoice[] => Object.values(values).map(value => ({ label: String(value), value }))

/** Stacks from elsewhere may hold numbers that are not offered here. */
export function withCurrent(choices: NumberChoice[], value: number): NumberChoice[] {
  // Choices 5, 10 and 20 with a current 12 become 5, 10, 12, 20; with a current 10 the same array
  // comes back.
  return choices.some(choice => choice.value === value) ? choices : [...choices, { label: formatNumber(value), value }].toSorted((a, b) => a.value - b.value)
}

export const chunkCountChoices = (): NumberChoice[] => plain(numberOfChunks)
export function documentCountChoices(): NumberChoice[] {
  // Zero stays the value; only its label becomes words.
  return plain(fullContentContextLimit).map(choice => choice.value === 0 ? { ...choice, label: t('knowledgeStack.querySettings.noDocuments') } : choice)
}
export function thresholdChoices(): NumberChoice[] {
  // The level's key is part of the translation key, so a new level needs a text as well.
  return Object.entries(similarityThreshold).map(([level, value]) => ({
    label: formatNotes([t(`knowledgeStack.querySettings.similarityThreshold.${level}`), formatNumber(value)]),
    value,
  }))
}
export function searchTypeChoices() {
  return (['hybrid', 'semantic', 'keyword'] as const).map(value => ({ label: t(`knowledgeStack.querySettings.searchTypes.${value}`), value }))
}
export const retrievalModeChoices = () => (['push', 'mcp_server'] as const).map(value => ({ label: t(`knowledgeStack.querySettings.modes.${value}`), value }))
