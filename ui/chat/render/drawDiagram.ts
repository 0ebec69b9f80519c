import type { MermaidConfig } from 'mermaid'
import mermaid from 'mermaid'

const settings: MermaidConfig = {
  startOnLoad: false,
  securityLevel: 'strict',
  suppressErrorRendering: true,
  // A diagram's text may not bring styles of its own: they would reach beyond it.
  secure: ['secure', 'securityLevel', 'startOnLoad', 'maxTextSize', 'maxEdges', 'suppressErrorRendering', 'themeCSS', 'themeVariables', 'fontFamily', 'altFontFamily', 'dompurifyConfig'],
}

let count = 0

/** Keeps the rules for this one picture, so that nothing in it can dress the page. */
function confineStyles(svg: string, id: string): string {
  const holder = document.createElement('template')
  holder.innerHTML = svg
  for (const style of holder.content.querySelectorAll('style')) {
    const sheet = new CSSStyleSheet()
    sheet.replaceSync(style.textContent)
    const isOwn = (rule: CSSRule) => rule instanceof CSSKeyframesRule
      || (rule instanceof CSSStyleRule && rule.selectorText.split(',').every(selector => selector.trim().startsWith(`#${id}`)))
    style.textContent = [...sheet.cssRules].filter(isOwn).map(rule => rule.cssText).join('\n')
  }
  return holder.innerHTML
}

/** Drawing takes long, and a conversation is shown again and again. The last ones drawn stay. */
const drawn = new Map<string, string>()
const KEPT = 100

/** A diagram as SVG text. Throws when its text cannot be read. */
export async function drawDiagram(text: string): Promise<string> {
  const theme = document.documentElement.classList.contains('dark') ? 'dark' : 'default'
  // Labels are measured before they stand on the page, so "inherit" would not do.
  const { fontFamily } = getComputedStyle(document.body)
  const key = `${theme} ${fontFamily} ${text}`
  let picture = drawn.get(key)
  if (picture === undefined) {
    mermaid.initialize({ ...settings, theme, fontFamily })
    const id = `diagram-${++count}`
    picture = confineStyles((await mermaid.render(id, text)).svg, id)
  }
  drawn.delete(key)
  drawn.set(key, picture)
  if (drawn.size > KEPT)
    drawn.delete(drawn.keys().next().value!)
  return picture
}
