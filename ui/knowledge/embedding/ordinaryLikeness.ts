import type { EmbeddingModelReference } from './generateEmbeddings.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { generateEmbeddings } from './generateEmbeddings.ts'

/** Sentences that have nothing in common. */
const SENTENCES = [
  'The orchestra rehearses a symphony on Thursday evening.',
  'Photosynthesis turns sunlight into sugar.',
  'Our landlord has raised the rent for the garage.',
  'The goalkeeper was shown a red card.',
]

/** The most that is answered: for a model that finds everything alike, the smallest difference would otherwise count as all. */
const HIGHEST = 0.95

const known = new Map<string, Promise<number>>()

function cosineOf(first: number[], second: number[]): number {
  const product = (one: number[], other: number[]) => one.reduce((sum, number, place) => sum + number * other[place]!, 0)
  return product(first, second) / Math.sqrt(product(first, first) * product(second, second))
}

async function measure(model: EmbeddingModelReference, hasMarkedTexts: boolean): Promise<number> {
  const vectors = await generateEmbeddings(SENTENCES, model, { hasMarkedTexts })
  const cosines = vectors.flatMap((vector, index) => vectors.slice(index + 1).map(other => cosineOf(vector, other)))
  const mean = cosines.reduce((sum, cosine) => sum + cosine, 0) / cosines.length
  return Math.min(HIGHEST, Math.max(0, mean || 0))
}

/** How alike a model finds texts on unrelated things: hardly for some, by 0.7 for others. It is asked once; a failure counts 0, and the next search asks again. */
export function findOrdinaryLikeness(model: EmbeddingModelReference, hasMarkedTexts: boolean): Promise<number> {
  const key = `${model.providerId} ${model.id} ${hasMarkedTexts}`
  const found = known.get(key) ?? measure(model, hasMarkedTexts).catch((error) => {
    known.delete(key)
    logWarn('[ks2] similarities may look too high: the model could not be measured', { model: model.id, error })
    return 0
  })
  known.set(key, found)
  return found
}
