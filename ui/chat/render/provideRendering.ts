import type { App } from 'vue'
import { SYMBOLS } from '#ui/core/symbols.ts'

const store = async () => (await import('./rendererStore.ts')).useRendererStore()

/** Offers the renderer to every screen, also to those that know nothing of the chat. */
export function provideRendering(app: App): void {
  app.provide(SYMBOLS.RENDER_MARKDOWN_TO_HTML, async (...text) => (await store()).renderMarkdownAsHtml(...text))
  app.provide(SYMBOLS.RENDER_MARKDOWN_TO_HTML_WITH_SOURCES, async (markdown, sources) => (await store()).renderMarkdownAsHtmlWithSources(markdown, sources as []))
  app.provide(SYMBOLS.RENDER_HTML_TO_MARKDOWN, async html => (await store()).renderHtmlAsMarkdown(html))
}
