import type { EmbeddingModelReference, EmbeddingOptions } from './generateEmbeddings.ts'
import { generateEmbeddings } from './generateEmbeddings.ts'
import { isTooLongForModel } from './isTooLongForModel.ts'

const SHORTEST = 200

/** Leaves out the middle of a question that is too long for the model: what is asked stands before or after a pasted text. */
export async function embedQuery(query: string, model: EmbeddingModelReference, options: EmbeddingOptions): Promise<number[]> {
  for (let text = query; ;) {
    try {
      return await generateEmbeddings(text, model, options)
    }
    catch (error) {
      if (options.signal?.aborted || text.length <= SHORTEST || !isTooLongForModel(error))
        throw error
      const part = Math.floor(text.length / 4)
      text = `${text.slice(0, part)}\n${text.slice(-part)}`.toWellFormed()
    }
  }
}
