import { prepareDiagrams } from '../render/renderBesidePage.ts'
import { useRendererStore } from '../render/rendererStore.ts'
import { whenIdle } from './whenIdle.ts'

// Lets the user print and copy also the messages that are not drawn, as they read.

/** For a text that will stand in an element `.undrawn-text`. The worker cannot draw its first diagram while the page stands still. */
export function prepareToRender(markdown: string): void {
  if (markdown.includes('mermaid'))
    whenIdle(prepareDiagrams)
}

/** The markdown of such texts, while their HTML stands in the page. */
const written = new Map<Element, string>()

/** Neither printing nor copying waits for a promise. */
function render(isMeant: (text: Element) => boolean): void {
  const texts = [...document.querySelectorAll('.undrawn-text')].filter(text => !written.has(text) && isMeant(text))
  if (texts.length === 0)
    return
  const html = useRendererStore().renderTextsAtOnce(texts.map(text => ({ markdown: text.textContent, isPrompt: text.matches('.is-prompt') })))
  texts.forEach((text, index) => {
    written.set(text, text.textContent)
    text.innerHTML = html[index]!
    text.classList.add('prose')
  })
}

/** Else the Tab key would find links that nobody sees. */
function putBack(): void {
  for (const [text, markdown] of written) {
    text.textContent = markdown
    text.classList.remove('prose')
  }
  written.clear()
}

addEventListener('beforeprint', () => render(text => text.checkVisibility()))
addEventListener('afterprint', putBack)
// Before anything else hears of the copy. What is selected within one such text is copied as it stands.
addEventListener('copy', () => {
  const range = getSelection()?.rangeCount ? getSelection()!.getRangeAt(0) : undefined
  render(text => range !== undefined && range.intersectsNode(text) && !text.contains(range.commonAncestorContainer))
  setTimeout(putBack)
}, { capture: true })
