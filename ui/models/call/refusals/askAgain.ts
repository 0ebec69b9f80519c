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

type CallOptions = LanguageModelV4CallOptions
export type Change = (params: CallOptions) => CallOptions | Promise<CallOptions>

/** One kind of refusal, and what helps. */
export interface Mend {
  /** What to change if the refusal speaks of this, and if there is anything to change in what was sent. */
  changeFor: (refusal: string, sent: CallOptions, status?: number) => Change | undefined
  /** How often one call may be mended so; once, if nothing is said. */
  tries?: number
  /** What is changed before anything is refused. */
  first?: Change
  /** The server has taken what was sent. */
  whenTaken?: () => void
}

/** Asks a model again where its server says what is wrong with a call. The first mend that knows the refusal helps, and what was changed stays so for the further steps of the reply. */
export function askAgainMiddleware(mends: readonly Mend[]): LanguageModelMiddleware {
  const changes = mends.map(({ first }) => first)
  async function ask<T>(given: CallOptions, call: (params: CallOptions) => Promise<Answer<T>>): Promise<T> {
    const triesLeft = mends.map(({ tries = 1 }) => tries)
    for (;;) {
      let params = given
      for (const change of changes)
        params = await change?.(params) ?? params
      given.abortSignal?.throwIfAborted()
      const isMended = (refusal: string, status?: number) => mends.some(({ changeFor }, index) => {
        const change = triesLeft[index]! > 0 ? changeFor(refusal, params, status) : undefined
        if (change) {
          changes[index] = change
          triesLeft[index]!--
        }
        return change !== undefined
      })
      try {
        const { result, refusal, drop } = await call(params)
        if (refusal === undefined)
          mends.forEach(({ whenTaken }) => whenTaken?.())
        if (refusal === undefined || !isMended(refusal))
          return result
        drop?.()
      }
      catch (error) {
        // Status 429 means too many requests: changing this one does not help.
        if (!APICallError.isInstance(error) || error.statusCode === 429 || !isMended(error.responseBody ?? error.message, error.statusCode))
          throw error
      }
    }
  }
  return {
    specificationVersion: 'v4',
    wrapGenerate: ({ model, params }) => ask(params, async asked => ({ result: await model.doGenerate(asked) })),
    wrapStream: ({ model, params }) => ask(params, async asked => readBeginning(await model.doStream(asked))),
  }
}
