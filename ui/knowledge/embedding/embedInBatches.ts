import { logWarn } from '#ui/core/log/log.ts'

/** What services answer to too many texts. With "physical batch", a server means one text that is too long. */
const TOO_MANY = /^(?!.*physical batch).*(?:\bbatch|too many (?:inputs|texts|items)|number of (?:inputs|texts|items)|array too long|tokens per request)/is

/** How many texts a model takes at once, for models that have refused more. */
const limits = new Map<string, number>()

/** Asks for fewer vectors at once when a service finds the texts too many. */
export async function embedInBatches(model: string, texts: string[], embed: (batch: string[]) => Promise<number[][]>): Promise<number[][]> {
  const vectors: number[][] = []
  for (let start = 0; start < texts.length;) {
    const batch = texts.slice(start, start + (limits.get(model) ?? texts.length))
    try {
      vectors.push(...await embed(batch))
      start += batch.length
    }
    catch (error) {
      if (batch.length === 1 || !TOO_MANY.test((error as Error).message))
        throw error
      const limit = Math.ceil(batch.length / 2)
      logWarn('[ks2] too many texts for one request', { model, count: batch.length, limit, error })
      limits.set(model, Math.min(limit, limits.get(model) ?? limit))
    }
  }
  return vectors
}
