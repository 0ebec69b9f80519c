import type { CitationSource, CodeBlockHighlight, RenderMarkdownOptions } from './markdownOptions.ts'
import { defineStore } from 'pinia'
import { computed, watch } from 'vue'
import { useAppearanceStore } from '#ui/core/appearance/appearanceStore.ts'
import { escapeHtml } from '#ui/core/escapeHtml.ts'
import { logDebug } from '#ui/core/log/log.ts'
import { useSettingsStore } from '#ui/core/settings/settingsStore.ts'
import { highlightCodeBlock } from './codeBlocks.ts'
import { highlightCode, releaseHighlighter } from './codeHighlighter.ts'
import { convertHtmlToMarkdown } from './htmlToMarkdown.ts'
import { createMarkdownProcessor } from './markdownProcessor.ts'
import { normalizeMathDelimiters } from './normalizeMathDelimiters.ts'
import { normalizeWindowsLinkTargets } from './normalizeWindowsLinkTargets.ts'
import { listenToRenderedMarkdown } from './renderedMarkdownActions.ts'
import './renderedMarkdown.css'

/** A model that repeats "1. 1. 1." nests lists without end; 20 KB of that took 15 s to read. */
const DEEP_NESTING = /^((?:[ \t]*(?:>|(?:[*+-]|\d{1,9}[.)])[ \t])){40})/gm
const ZERO_WIDTH_SPACE = '\u200B'

/** The one way from markdown to what the page shows. Its HTML is safe to insert as it is. */
export const useRendererStore = defineStore('rendererStore', () => {
  const settings = useSettingsStore()
  const appearance = useAppearanceStore()
  const modules = computed(() => settings.renderingModules)
  const codeTheme = computed(() => appearance.appearance.activeCodeTheme)
  const processor = computed(() => createMarkdownProcessor(new Set(modules.value)))
  const has = (module: string) => modules.value.includes(module)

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

  function prepareText(markdown: string, escapeDollarSigns: boolean): string {
    const text = normalizeWindowsLinkTargets(markdown).replace(DEEP_NESTING, `$1${ZERO_WIDTH_SPACE}`)
    return has('math') ? normalizeMathDelimiters(text, escapeDollarSigns) : text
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
      return escapeHtml(markdown)
    const file = await processor.value.process({
      value: prepareText(markdown, escapeDollarSigns),
      data: { render: { ...options, codeTheme: codeTheme.value, sources: has('citations') ? sources : [] } },
    })
    return String(file)
  }

  const renderMarkdownAsHtml = (markdown: string, escapeDollarSigns = false, options: RenderMarkdownOptions = {}): Promise<string> =>
    renderMarkdownAsHtmlWithSources(markdown, [], escapeDollarSigns, options)

  const renderHtmlAsMarkdown = async (html: string): Promise<string> => html ? convertHtmlToMarkdown(html) : ''

  const highlightCodeBlockHtml = ({ code, lang }: { code: string, lang?: string }): Promise<CodeBlockHighlight> =>
    highlightCodeBlock({ code, lang, theme: has('code') ? codeTheme.value : undefined })

  return { init, renderMarkdownAsHtml, renderMarkdownAsHtmlWithSources, renderHtmlAsMarkdown, highlightCodeBlockHtml }
})
