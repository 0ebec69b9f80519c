import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { EmbeddingModelReference } from '../embedding/generateEmbeddings.ts'
import type { ComposeRun } from './composeItem.ts'
import { DIMENSION_MISMATCH } from '../records/indexState.ts'
import { fetchKnowledgeStackById, updateKnowledgeStack } from '../records/knowledgeStacks.ts'
import { hasClassicStore } from '../records/nextGenMarker.ts'
import { askStore } from '../retrieval/askStore.ts'

/** Whether the model is told which texts are documents. Vectors of earlier stacks were made without that, and can only be compared with such vectors. */
export const hasMarkedTexts = (stack: KnowledgeStackRow): boolean => stack.vectorInfo ? stack.vectorInfo.hasMarkedTexts === true : !hasClassicStore(stack)

/** Whether old vectors serve again: not those of another model, nor when the user wants them made anew. */
export function reusesVectors(stack: KnowledgeStackRow, model: EmbeddingModelReference): boolean {
  const { embeddingModel, embeddingProviderId } = stack.vectorInfo ?? {}
  return embeddingModel === model.id && embeddingProviderId === model.providerId && !hasClassicStore(stack) && !stack.extras?.embedsAnew
}

/** Makes the store with the first vector, and holds all others to its length. */
export function createStoreMaker(stack: KnowledgeStackRow, workspaceSlug: string, model: EmbeddingModelReference): ComposeRun['ensureStore'] {
  const { id: knowledgeStackId, vectorInfo } = stack
  const path = hasClassicStore(stack) ? `data.vectors/${knowledgeStackId}` : `data.ks/dbs/${workspaceSlug}/${knowledgeStackId}.db`
  let dimensions = vectorInfo?.dimensions
  let store: Promise<void> | undefined

  async function makeStore(received: number): Promise<void> {
    await askStore('createDb', { knowledgeStackId, vectorDimensions: received })
    const current = await fetchKnowledgeStackById(knowledgeStackId)
    if (current && current.vectorInfo?.dimensions !== received) {
      await updateKnowledgeStack(knowledgeStackId, { vectorInfo: {
        totalChunks: 0,
        totalFiles: 0,
        embeddingModel: model.id,
        embeddingProviderId: model.providerId,
        hasMarkedTexts: hasMarkedTexts(stack),
        ...current.vectorInfo,
        source: 'desktop',
        path,
        dimensions: received,
      } })
    }
  }

  return async (received) => {
    if (!received)
      throw new Error('Failed to detect embedding dimensions')
    dimensions ??= received
    if (received !== dimensions) {
      throw new Error(
        `${DIMENSION_MISMATCH} Expected ${dimensions} dimensions but received ${received}. The embedding model output changed during compose or does not match the existing vector database.`,
      )
    }
    store ??= makeStore(received)
    await store.catch((error) => {
      store = undefined
      throw error
    })
  }
}
