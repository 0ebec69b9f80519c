/*
 * Turns markdown into HTML for the page and falls back to the text as it was written when
 * rendering fails. A request gathers the markdown with the modules, labels and code theme it
 * depends on; serialized, that request is also the key under which finished HTML is kept.
 * Streaming text and texts rendered at once pass that memory by. The kept HTML and the reported
 * diagrams belong to the module, not to the store.
 */
import type { BrokenDiagram, CitationSource, CodeBlockHighlight, MarkdownRequest, RenderMarkdownOptions } from './markdownOptions.ts'
import type { RenderingTexts } from './renderingTexts.ts'
import { toHtml } from 'hast-util-to-html'
import { defineStore } from 'pinia'
import { computed, watch } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { logDebug, logError, logWarn } from '#ui/core/log/log.ts'
import { withoutPiledSigns } from '#ui/core/texts/withoutPiledSigns.ts'
import { useNotificationLogger } from '#ui/data/notifications/notificationLogger.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { useAppearanceStore } from '#ui/kit/appearance/appearanceStore.ts'
import { element } from './codeBlockParts.ts'
import { buildPre } from './codeBlocks.ts'
import { plainTextHtml } from './plainText.ts'
import { highlightCode, releaseHighlighter, renderAtOnce, renderBesidePage } from './renderBesidePage.ts'
import { listenToRenderedMarkdown } from './renderedMarkdownActions.ts'
import { RENDERING_TEXTS, setRenderingTexts } from './renderingTexts.ts'
import './renderedMarkdown.css'

/** Placeholders stay: the renderer fills them. */
function readTexts() {
  return Object.fromEntries(
    RENDERING_TEXTS.map(name => [name, t(`rendering.${name}`, { language: '{language}', number: '{number}', host: '{host}' })]),
  ) as RenderingTexts
}

/** Broken diagrams are reported once: a conversation is shown again and again. */
const reported = new Set<string>()

/**
 * Goes by the diagram's text: the same diagram in two conversations is reported once, an edited
 * one again.
 */
function report({ diagram, reason }: BrokenDiagram): void {
  if (reported.has(diagram))
    return
  reported.add(diagram)
  logError('useMarkdownRenderer: Mermaid rendering failed, skipping diagram', reason)
  void useNotificationLogger().exposeError({ message: t('rendering.diagramFailed'), metadata: { reason } })
}

/** The HTML rendered last, so that going back to a conversation shows it at once. */
const kept = new Map<string, string>()
const KEPT_LENGTH = 8_000_000
let keptLength = 0

/**
 * Expects a key that is not kept yet, since a second call would count its length again. A Map is
 * walked in order of insertion and reading moves nothing, so what was stored first goes first.
 * With 7,900,000 characters held, a new 300,000 makes 8,200,000, and entries go until the sum is
 * at most 8,000,000. A single entry above the limit empties the map, itself included.
 */
function keep(key: string, html: string): void {
  kept.set(key, html)
  keptLength += key.length + html.length
  for (const [oldest, { length }] of kept) {
    if (keptLength <= KEPT_LENGTH)
      return
    kept.delete(oldest)
    keptLength -= oldest.length + length
  }
}

/** The one way from markdown to what the page shows. Its HTML is safe to insert as it is. */
export const useRendererStore = defineStore('rendererStore', () => {
  const settings = useSettingsStore()
  const appearance = useAppearanceStore()
  const modules = computed(() => [...settings.renderingModules])
  const codeTheme = computed(() => appearance.appearance.activeCodeTheme)
  const texts = computed(readTexts)
  const has = (module: string) => modules.value.includes(module)

  // Runs when the answer changes, not at the start: the highlighter is released once the module is
  // switched off.
  watch(() => has('code'), hasCode => hasCode || releaseHighlighter())
  if (typeof document !== 'undefined')
    listenToRenderedMarkdown(document)

  /** Makes what the first message and the first block of code would otherwise wait for. */
  async function init(): Promise<void> {
    logDebug('useMarkdownRenderer: preparing', { codeTheme: codeTheme.value, modules: modules.value })
    await renderMarkdownAsHtml('# One\n\n- *word* `code`\n\n| a | b |\n|---|---|\n| c | d |')
    if (has('markdown') && has('code'))
      await highlightCode({ code: '', language: '', theme: codeTheme.value })
  }

  /** Labels are measured before they stand on the page, so "inherit" would not do. */
  const diagramLook = () => ({
    isDark: appearance.activeThemeColor === 'dark',
    fontFamily: typeof document === 'undefined' ? undefined : getComputedStyle(document.body).fontFamily,
  })

  const render = async (request: MarkdownRequest): Promise<string> => withoutPiledSigns(await renderWhole(request))

  async function renderWhole(request: MarkdownRequest): Promise<string> {
    try {
      const { html, brokenDiagrams } = await renderBesidePage(request)
      brokenDiagrams.forEach(report)
      // The quote is left open to match longer names too, such as "katex-display". The styles are
      // awaited so that no formula stands unstyled; a failed load ends in the catch below.
      if (html.includes('class="katex'))
        await import('katex/dist/katex.min.css')
      return html
    }
    catch (error) {
      logWarn('useMarkdownRenderer: a text stays as it was written', error)
      return plainTextHtml(request.markdown)
    }
  }

  // Options are spread first, so the fields after them win. Sources pass through JSON, which
  // leaves plain data without Vue's proxies. The look of diagrams goes in only for a finished text
  // with "mermaid" in it: it becomes part of the key, and other texts would lose their kept HTML
  // whenever it changes.
  function buildRequest(markdown: string, sources: readonly CitationSource[], isDollarText: boolean, options: RenderMarkdownOptions): MarkdownRequest {
    return {
      ...options,
      markdown,
      modules: modules.value,
      isDollarText,
      texts: texts.value,
      codeTheme: codeTheme.value,
      sources: has('citations') ? JSON.parse(JSON.stringify(sources)) as CitationSource[] : [],
      ...markdown.includes('mermaid') && !options.isStreaming && diagramLook(),
    }
  }

  async function renderMarkdownAsHtmlWithSources(
    markdown: string,
    sources: readonly CitationSource[],
    escapeDollarSigns = false,
    options: RenderMarkdownOptions = {},
  ): Promise<string> {
    if (!markdown)
      return ''
    if (!has('markdown'))
      return plainTextHtml(markdown)
    const request = buildRequest(markdown, sources, escapeDollarSigns, options)
    // Each state of a growing text is soon outdated and would push finished texts out of the kept
    // ones.
    if (options.isStreaming)
      return render(request)
    // Covers the whole request, so another language, theme or set of modules gives another key,
    // and old entries need no clearing.
    const key = JSON.stringify(request)
    const html = kept.get(key) ?? await render(request)
    // Another call may have stored the same key during the await.
    if (!kept.has(key))
      keep(key, html)
    return html
  }

  /** For events that do not wait, such as copying: the page stands still meanwhile. What takes too long stays as it was written. */
  function renderTextsAtOnce(texts: readonly { markdown: string, isPrompt: boolean }[]): string[] {
    // Results are matched to the texts by position. The empty list makes each text fall back to
    // plain text below.
    const html = has('markdown')
      ? renderAtOnce(texts.map(({ markdown, isPrompt }) => buildRequest(markdown, [], false, { isPrompt, disableCodeHighlight: true, isMathMl: true })))
      : []
    return texts.map(({ markdown }, index) => withoutPiledSigns(html[index] ?? plainTextHtml(markdown)))
  }

  const renderMarkdownAsHtml = (markdown: string, escapeDollarSigns = false, options: RenderMarkdownOptions = {}): Promise<string> =>
    renderMarkdownAsHtmlWithSources(markdown, [], escapeDollarSigns, options)

  const renderHtmlAsMarkdown = async (html: string): Promise<string> => html ? (await import('./htmlToMarkdown.ts')).convertHtmlToMarkdown(html) : ''

  /** One block for a view that highlights what comes into sight. Without a theme, or a highlighter, the code is only escaped. */
  async function highlightCodeBlockHtml({ code, lang = '' }: { code: string, lang?: string }): Promise<CodeBlockHighlight> {
    // No request brings the labels here, so they are set before the block is built.
    setRenderingTexts(texts.value)
    if (has('code')) {
      try {
        const highlighted = await highlightCode({ code, language: lang, theme: codeTheme.value, isWritten: true })
        // Raw nodes in the tree are written as markup with allowDangerousHtml; otherwise they
        // would be escaped and shown as text. The language is tidied for the block alone, " TS "
        // to "ts" and "" to "text".
        return { html: toHtml(buildPre({ code, language: lang.trim().toLowerCase() || 'text', highlighted }), { allowDangerousHtml: true }), isFallback: false }
      }
      catch (error) {
        logWarn('useMarkdownRenderer: code could not be highlighted', { language: lang, error })
      }
    }
    const content = element('div', { dataCodeContent: 'true' }, code)
    return {
      html: toHtml(element('pre', { className: ['shiki'] }, element('code', { className: lang ? [`language-${lang}`] : [] }, content))),
      isFallback: true,
    }
  }

  return { init, renderMarkdownAsHtml, renderMarkdownAsHtmlWithSources, renderTextsAtOnce, renderHtmlAsMarkdown, highlightCodeBlockHtml }
})
