import { t } from '#ui/core/i18n/i18n.ts'
import { knowledgeStackQueryDefaults } from '../retrieval/querySettings.ts'

/** What the reranking service offers. The value is the model's name there. */
export const rerankModelOptions = [
  { label: 'None', value: 'none', description: '' },
  { label: 'jina-reranker-v3', value: 'jina-reranker-v3', description: 'Listwise multilingual (131K ctx)' },
  { label: 'jina-reranker-m0', value: 'jina-reranker-m0', description: 'Multimodal multilingual (10K ctx)' },
  { label: 'jina-colbert-v2', value: 'jina-colbert-v2', description: 'Multilingual ColBERT (8K ctx)' },
  { label: 'jina-reranker-v2-base-multilingual', value: 'jina-reranker-v2-base-multilingual', description: 'Multilingual + code + functions (8K ctx)' },
  { label: 'jina-reranker-v1-tiny-en', value: 'jina-reranker-v1-tiny-en', description: 'Fastest EN (8K ctx)' },
  { label: 'jina-reranker-v1-turbo-en', value: 'jina-reranker-v1-turbo-en', description: 'Fast EN balance (8K ctx)' },
  { label: 'jina-reranker-v1-base-en', value: 'jina-reranker-v1-base-en', description: 'Accurate EN (8K ctx)' },
  { label: 'jina-colbert-v1-en', value: 'jina-colbert-v1-en', description: 'ColBERT EN (8K ctx)' },
]

export interface NumberChoice { label: string, value: number }

const { numberOfChunks, similarityThreshold, fullContentContextLimit } = knowledgeStackQueryDefaults
const plain = (values: Record<string, number>): NumberChoice[] => Object.values(values).map(value => ({ label: String(value), value }))

/** Stacks from elsewhere may hold numbers that are not offered here. */
export function withCurrent(choices: NumberChoice[], value: number): NumberChoice[] {
  return choices.some(choice => choice.value === value) ? choices : [...choices, { label: String(value), value }].toSorted((a, b) => a.value - b.value)
}

export const chunkCountChoices = (): NumberChoice[] => plain(numberOfChunks)
export const documentCountChoices = (): NumberChoice[] => plain(fullContentContextLimit).map(choice => choice.value === 0 ? { ...choice, label: t('none') } : choice)
export const thresholdChoices = (): NumberChoice[] => Object.entries(similarityThreshold).map(([level, value]) => ({ label: `${t(`knowledgeStack.querySettings.similarityThreshold.${level}`)}, ${value}`, value }))
export const searchTypeChoices = () => (['hybrid', 'semantic', 'keyword'] as const).map(value => ({ label: t(`knowledgeStack.querySettings.searchTypes.${value}`), value }))
export const retrievalModeChoices = () => (['push', 'mcp_server'] as const).map(value => ({ label: t(`knowledgeStack.querySettings.modes.${value}`), value }))
