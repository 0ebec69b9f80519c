import type { Element, Root } from 'hast'
import type { MermaidConfig } from 'mermaid'
import mermaid from 'mermaid'
import rehypeParse from 'rehype-parse'
import { unified } from 'unified'
import { SKIP, visit } from 'unist-util-visit'
import { quoteLabels } from './quoteLabels.ts'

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

const parser = unified().use(rehypeParse, { fragment: true }).freeze()
let count = 0

/** A diagram as the page can show it. Throws when its text cannot be read. */
export async function drawDiagram(text: string, { isDark = false, fontFamily }: { isDark?: boolean, fontFamily?: string }): Promise<Element> {
  mermaid.initialize({ ...settings, theme: isDark ? 'dark' : 'default', fontFamily })
  const id = `diagram-${++count}`
  const { svg } = await mermaid.render(id, text).catch(error => mermaid.render(id, quoteLabels(text)).catch(() => {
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
  return drawing.children.find(node => node.type === 'element')!
}
