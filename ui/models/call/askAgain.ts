import type { LanguageModelV4CallOptions, LanguageModelV4StreamResult } from '@ai-sdk/provider'
import type { LanguageModelMiddleware } from 'ai'
import { APICallError } from '@ai-sdk/provider'

interface Answer<T> {
  result: T
  /** What a server has said in place of its reply. */
  refusal?: string
  /** Cancels the rest of the reply. */
  drop?: () => void
}

const textOf = (error: unknown) => error instanceof Error ? error.message : JSON.stringify(error)

/** Some servers begin to answer before they refuse. */
async function readBeginning({ stream, ...others }: LanguageModelV4StreamResult): Promise<Answer<LanguageModelV4StreamResult>> {
  const [beginning, whole] = stream.tee()
  const reader = beginning.getReader()
  let part
  do
    part = (await reader.read()).value
  while (part && ['stream-start', 'response-metadata', 'raw'].includes(part.type))
  // Not awaited, since it settles only together with the other half of the stream.
  reader.cancel().catch(() => {})
  return {
    result: { ...others, stream: whole },
    refusal: part?.type === 'error' ? textOf(part.error) : undefined,
    drop: () => void whole.cancel().catch(() => {}),
  }
}

/** Asks a model again where its server says what is wrong with a call. For each call `begin` gives what mends it, if anything can. */
export function askAgainMiddleware(begin: (params: LanguageModelV4CallOptions) => (refusal: string) => LanguageModelV4CallOptions | undefined): LanguageModelMiddleware {
  async function ask<T>(given: LanguageModelV4CallOptions, call: (params: LanguageModelV4CallOptions) => Promise<Answer<T>>): Promise<T> {
    const mend = begin(given)
    for (let params: LanguageModelV4CallOptions | undefined = given; ;) {
      try {
        const { result, refusal, drop } = await call(params)
        params = refusal === undefined ? undefined : mend(refusal)
        if (!params)
          return result
        drop?.()
      }
      catch (error) {
        // Status 429 means too many requests: changing this one does not help.
        params = APICallError.isInstance(error) && error.statusCode !== 429 ? mend(error.responseBody ?? error.message) : undefined
        if (!params)
          throw error
      }
      given.abortSignal?.throwIfAborted()
    }
  }
  return {
    specificationVersion: 'v4',
    wrapGenerate: ({ model, params }) => ask(params, async asked => ({ result: await model.doGenerate(asked) })),
    wrapStream: ({ model, params }) => ask(params, async asked => readBeginning(await model.doStream(asked))),
  }
}
