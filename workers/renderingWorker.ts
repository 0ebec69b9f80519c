import type { MarkdownRequest, RenderedMarkdown } from '#ui/chat/render/markdownOptions.ts'
import type { HighlightedCode, HighlightRequest } from './highlightCode.ts'

export type RenderingRequest = { kind: 'markdown', request: MarkdownRequest } | { kind: 'html', request: string } | { kind: 'code', request: HighlightRequest }
type Result = RenderedMarkdown | HighlightedCode | string
export type RenderingAnswer = { result: Result } | { error: string }

/** Loads only the code that a request needs. */
async function work({ kind, request }: RenderingRequest): Promise<Result> {
  switch (kind) {
    case 'markdown': return (await import('#ui/chat/render/renderMarkdown.ts')).renderMarkdown(request)
    case 'html': return (await import('#ui/chat/render/htmlToMarkdown.ts')).convertHtmlToMarkdown(request)
    case 'code': return (await import('./highlightCode.ts')).highlightCode(request)
  }
}

async function answer(request: RenderingRequest): Promise<RenderingAnswer> {
  try {
    return { result: await work(request) }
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
