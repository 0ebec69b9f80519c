/*
 * Mounts a small Vue app around the reply renderer and puts functions on the global object for
 * tests to call. Finished and growing replies pass through the same streaming renderer, whose
 * fragments reach the page through the vStreamingHtml directive.
 */
import type { CitationSource } from '#ui/chat/render/markdownOptions.ts'
import { createPinia } from 'pinia'
import { createApp, h, shallowRef, withDirectives } from 'vue'
import { useRendererStore } from '#ui/chat/render/rendererStore.ts'
import { vStreamingHtml } from '#ui/chat/render/streamingHtml.ts'
import { useStreamingRenderer } from '#ui/chat/render/streamingRenderer.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import '#ui/kit/theme/main.css'

const pinia = createPinia()
const renderer = useRendererStore(pinia)
const settings = useSettingsStore(pinia)
const isStreaming = shallowRef(false)
/**
 * Set in `setup`, which `mount` runs at once, so it is there before the functions below can be
 * called.
 */
let streaming!: ReturnType<typeof useStreamingRenderer>

createApp({
  setup() {
    streaming = useStreamingRenderer({
      renderFunction: (markdown, isStreaming) => renderer.renderMarkdownAsHtml(markdown, false, { isStreaming }),
    })
    return () => h('main', { class: 'p-8' }, [
      h('h1', 'The program'),
      withDirectives(h('div', { class: 'prose' }), [[vStreamingHtml, { html: streaming.renderedFragments.value, isStreaming: isStreaming.value }]]),
    ])
  },
}).use(pinia).mount('#app')

const page = {
  renderer,
  /** Shows a finished reply, its code open. */
  async show(markdown: string, modules = settings.renderingModules.filter(module => module !== 'codeCollapse')) {
    // The choice outlasts the call: a later one without `modules` starts from this list.
    settings.renderingModules = modules
    isStreaming.value = false
    await streaming.finalize(markdown)
  },
  update(markdown: string) {
    isStreaming.value = true
    streaming.processIncrementalUpdate(markdown)
  },
  renderWithSources: (markdown: string, sources: CitationSource[]) => renderer.renderMarkdownAsHtmlWithSources(markdown, sources),
}

/** What tests and measurements do in the page. */
export type RenderingPage = typeof page
// Comes last, so `show` on the global object also tells that the app is mounted.
Object.assign(globalThis, page)
