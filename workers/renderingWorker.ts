/*
 * Turns Markdown into HTML, HTML into Markdown and code into coloured lines. A posted list gets
 * one list of answers in the same order, where a failed request holds its error without stopping
 * the rest. Awaited texts get no message, only writes to the shared memory.
 */
import type { MarkdownRequest, RenderedMarkdown } from '#ui/chat/render/markdownOptions.ts'
import type { HighlightedCode, HighlightRequest } from './highlightCode.ts'
import { nestFences } from '#ui/chat/render/nestFences.ts'
import { plainTextHtml } from '#ui/chat/render/plainText.ts'

export type RenderingRequest = { kind: 'markdown', request: MarkdownRequest } | { kind: 'html', request: string } | { kind: 'code', request: HighlightRequest }
type Result = RenderedMarkdown | HighlightedCode | string
export type RenderingAnswer = { result: Result } | { error: string }

/** Texts for which the page stands still. It reads the HTML from the shared memory: a number that counts what is done, then each text and a zero. */
export interface AwaitedTexts { requests: MarkdownRequest[], memory: SharedArrayBuffer }

const render = async (request: MarkdownRequest): Promise<RenderedMarkdown> => (await import('#ui/chat/render/renderMarkdown.ts')).renderMarkdown(request)

/** Loads only the code that a request needs. */
async function work({ kind, request }: RenderingRequest): Promise<Result> {
  switch (kind) {
    case 'markdown': return render(request)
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

async function writeTexts({ requests, memory }: AwaitedTexts): Promise<void> {
  const encoder = new TextEncoder()
  for (const request of requests) {
    // A text that fails to render is written as plain text, so it still counts as done.
    const { html } = await render({ ...request, markdown: nestFences(request.markdown, false) }).catch(() => ({ html: plainTextHtml(request.markdown) }))
    // A zero inside the HTML would pass for the end of the text.
    const bytes = encoder.encode(html.replaceAll('\0', ''))
    const end = memory.byteLength
    // Grown memory is zeroed, so the extra byte ends the text: from 4 bytes, a text of 5 grows it
    // to 10 and byte 9 stays zero.
    memory.grow(end + bytes.length + 1)
    new Uint8Array(memory).set(bytes, end)
    // Counted only once the bytes are in place, so that a new count means a whole text.
    Atomics.add(new Int32Array(memory, 0, 1), 0, 1)
  }
}

globalThis.addEventListener('message', async ({ data }: MessageEvent<RenderingRequest[] | AwaitedTexts>) => {
  if (!Array.isArray(data))
    return writeTexts(data)
  const answers: RenderingAnswer[] = []
  for (const request of data)
    answers.push(await answer(request))
  globalThis.postMessage(answers)
})
