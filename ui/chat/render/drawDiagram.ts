import type { Element, Root } from 'hast'
import type { MermaidConfig } from 'mermaid'
import mermaid from 'mermaid'
import rehypeParse from 'rehype-parse'
import { unified } from 'unified'
import { SKIP, visit } from 'unist-util-visit'
import { keepWords, markWords } from './diagramWords.ts'

const settings: MermaidConfig = {
  startOnLoad: false,
  securityLevel: 'strict',
  suppressErrorRendering: true,
  // A diagram's text may not bring styles of its own: they would reach beyond it.
  secure: [
    'secure',
    'securityLevel',
    'startOnLoad',
    'maxTextSize',
    'maxEdges',
    'suppressErrorRendering',
    'theme',
    'themeCSS',
    'themeVariables',
    'fontFamily',
    'altFontFamily',
    'dompurifyConfig',
  ],
}

/** All that drawings are made of. Pictures are not among them: they would be fetched from anywhere. */
const SHAPES = new Set(
  'svg g path rect circle ellipse line polyline polygon text tspan title desc defs marker clipPath linearGradient radialGradient stop pattern a animate animateTransform animateMotion'
    .split(' '),
)

/** Styles that would fetch something. With a backslash they can be written in many ways. */
const FETCHED = /\\|(?:url|src|image(?:-set)?)\((?!["']?#)/i

/** Areas in colours that models choose for a white page. */
const PALE_AREAS = /^[ \t]*(?:(?:rect|box)[ \t]+\S|excludes[ \t])|^[ \t]*subgraph\s[\s\S]*\bfill:/m

function addStyle({ properties }: Element, style: string): void {
  properties.style = [properties.style, style].filter(Boolean).join(';')
}

/** A wide drawing scrolls before its words are too small to read. */
function keepReadable(drawing: Element): void {
  const width = Number(String(drawing.properties.viewBox).split(' ')[2])
  const smallest = width * (String(drawing.properties.ariaRoleDescription) === 'gantt' ? 4 / 5 : 2 / 3)
  if (smallest > 0)
    addStyle(drawing, `min-width:${Math.round(smallest)}px`)
}

const parser = unified().use(rehypeParse, { fragment: true }).freeze()
let count = 0

/** A diagram as the page can show it. Throws when its text cannot be read. */
export async function drawDiagram(text: string, { isDark = false, fontFamily }: { isDark?: boolean, fontFamily?: string }): Promise<Element> {
  const isOnWhite = isDark && PALE_AREAS.test(text)
  mermaid.initialize({ ...settings, theme: isDark && !isOnWhite ? 'dark' : 'default', fontFamily })
  const id = `diagram-${++count}`
  const words = keepWords(text)
  const { svg } = await mermaid.render(id, words).catch(error => mermaid.render(id, markWords(words)).catch(() => {
    throw error
  }))
  const drawing: Root = parser.parse(svg)
  visit(drawing, 'element', (node, index, parent) => {
    for (const [name, value] of Object.entries(node.properties)) {
      if (FETCHED.test(String(value)))
        delete node.properties[name]
    }
    if (SHAPES.has(node.tagName) || !parent || index === undefined)
      return
    parent.children.splice(index, 1)
    return [SKIP, index]
  })
  const element = drawing.children.find(node => node.type === 'element')!
  keepReadable(element)
  if (isOnWhite)
    addStyle(element, 'background-color:#fff')
  return element
}
