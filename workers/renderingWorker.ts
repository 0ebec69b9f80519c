import type { MarkdownRequest, RenderedMarkdown } from '#ui/chat/render/markdownOptions.ts'
import type { HighlightedCode, HighlightRequest } from './highlightCode.ts'

export type RenderingRequest = { kind: 'markdown', request: MarkdownRequest } | { kind: 'code', request: HighlightRequest }
export type RenderingAnswer = { result: RenderedMarkdown | HighlightedCode } | { error: string }

/** Each worker does one of the two; what it does not need is not loaded. */
async function answer({ kind, request }: RenderingRequest): Promise<RenderingAnswer> {
  try {
    return { result: kind === 'markdown' ? await (await import('#ui/chat/render/renderMarkdown.ts')).renderMarkdown(request) : await (await import('./highlightCode.ts')).highlightCode(request) }
  }
  catch (error) {
    return { error: String(error) }
  }
}

globalThis.addEventListener('message', async ({ data }: MessageEvent<RenderingRequest[]>) => {
  const answers: RenderingAnswer[] = []
  for (const request of data)
    answers.push(await answer(request))
  globalThis.postMessage(answers)
})
