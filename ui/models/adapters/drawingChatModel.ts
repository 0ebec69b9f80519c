/*
 * Adds the pictures that a chat model sends as base64 data URLs to its results as file parts.
 * picturesIn finds them in a whole answer or in one raw piece of a stream; doGenerate appends them
 * to the content, and doStream puts them in place of the raw pieces.
 */
import type { LanguageModelV4CallOptions, LanguageModelV4File, LanguageModelV4GenerateResult, LanguageModelV4StreamPart, LanguageModelV4StreamResult } from '@ai-sdk/provider'
import { OpenAICompatibleChatLanguageModel } from '@ai-sdk/openai-compatible'

interface Drawn { images?: { image_url?: { url?: string } }[] | null }
interface Answer { choices?: { delta?: Drawn, message?: Drawn }[] | null }

/** Gateways send the pictures of chat models in a field of their own, which the adapter passes over. */
function picturesIn(answer: unknown): LanguageModelV4File[] {
  // Pieces of a stream carry a delta, whole answers a message.
  return ((answer as Answer | null)?.choices ?? [])
    .flatMap(({ delta, message }) => (delta ?? message)?.images ?? [])
    .flatMap(({ image_url }) => {
      // From data:image/png;base64,AAAA come image/png and AAAA. An ordinary web address does not
      // match and yields no part.
      const [, mediaType, data] = /^data:([^;,]+);base64,(.*)$/s.exec(image_url?.url ?? '') ?? []
      return mediaType && data ? [{ type: 'file', mediaType, data: { type: 'data', data } }] : []
    })
}

/** A chat model that may draw. */
export class DrawingChatModel extends OpenAICompatibleChatLanguageModel {
  override async doGenerate(options: LanguageModelV4CallOptions): Promise<LanguageModelV4GenerateResult> {
    const result = await super.doGenerate(options)
    return { ...result, content: [...result.content, ...picturesIn(result.response?.body)] }
  }

  override async doStream(options: LanguageModelV4CallOptions): Promise<LanguageModelV4StreamResult> {
    // Raw chunks are requested whatever the caller's options say, because the pictures can be read
    // only from them.
    const { stream, ...result } = await super.doStream({ ...options, includeRawChunks: true })
    return {
      ...result,
      stream: stream.pipeThrough(new TransformStream<LanguageModelV4StreamPart, LanguageModelV4StreamPart>({
        transform(part, controller) {
          // A raw part is replaced by its pictures, often none, and does not reach the reader
          // itself; other parts pass unchanged and in order.
          const parts = part.type === 'raw' ? picturesIn(part.rawValue) : [part]
          parts.forEach(one => controller.enqueue(one))
        },
      })),
    }
  }
}
