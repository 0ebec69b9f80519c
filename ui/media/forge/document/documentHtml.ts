import type { RenderingTexts } from '#ui/chat/render/renderingTexts.ts'
import { plainTextHtml } from '#ui/chat/render/plainText.ts'
import { renderBesidePage } from '#ui/chat/render/renderBesidePage.ts'
import { logWarn } from '#ui/core/log/log.ts'

/** A document has all of these, whatever the reader has switched off for messages. */
const MODULES = ['gfm', 'math', 'links']

/** What a rendered message shows around its text stays out of documents. */
export function withoutMessageParts(html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  body.querySelectorAll('.shiki-pre-topbar, .vorn-code-collapsed-bar, .math-error-note').forEach(part => part.remove())
  body.querySelectorAll('pre > code').forEach(code => code.textContent = code.textContent)
  return body.innerHTML
}

/** Markdown as the editor takes it in. */
export async function markdownToDocument(markdown: string): Promise<string> {
  if (!markdown.trim())
    return ''
  try {
    const { html } = await renderBesidePage({ markdown, modules: MODULES, isDollarText: false, texts: {} as RenderingTexts, codeTheme: '', sources: [] })
    return withoutMessageParts(html)
  }
  catch (error) {
    logWarn('A document is opened as plain text', error)
    return plainTextHtml(markdown)
  }
}
