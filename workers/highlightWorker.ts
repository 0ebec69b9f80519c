/*
 * Requests can overlap while highlighting is awaited, so answers may come back in another order;
 * each carries its request's id, with either the result or the error.
 */
import type { HighlightedCode, HighlightRequest } from './highlightCode.ts'
import { highlightCode } from './highlightCode.ts'

export interface HighlightAnswer {
  id: number
  highlighted?: HighlightedCode
  error?: string
}

globalThis.addEventListener('message', async ({ data: { id, request } }: MessageEvent<{ id: number, request: HighlightRequest }>) => {
  let answer: HighlightAnswer
  try {
    answer = { id, highlighted: await highlightCode(request) }
  }
  catch (error) {
    answer = { id, error: String(error) }
  }
  globalThis.postMessage(answer)
})
