/*
 * Replaces the Mermaid code blocks of a finished text with drawn figures. The blocks are collected
 * first and then drawn one after another, as the walk through the tree cannot wait for a drawing.
 * A block that fails stays in its place with a badge, and its reason goes to the list in the
 * file's data, if there is one.
 */
import type { Element, Parents, Root } from 'hast'
import type { VFile } from 'vfile'
import { toString } from 'hast-util-to-string'
import { visit } from 'unist-util-visit'
import { element } from '../codeBlockParts.ts'
import { codeOfPre } from '../codeBlocks.ts'
import { addClass, hasClass } from '../elementClasses.ts'
import { renderingText } from '../renderingTexts.ts'

const FENCE = /^\s*(`{3,}|~{3,})/

/** A reply that was stopped may end within its diagram. */
function isCutOff({ position }: Element, text: string): boolean {
  const source = text.slice(position?.start.offset, position?.end.offset)
  const fence = FENCE.exec(source)?.[1]
  // The opening fence is cut off first, or a lone "```" would count as its own end. "```mermaid"
  // followed by "graph TD" and nothing more is cut off.
  return fence !== undefined && !source.slice(fence.length).trimEnd().endsWith(fence)
}

/** Draws diagrams. One that cannot be read shows its text, marked as broken; the others are drawn all the same. */
export function diagramStep() {
  return async (tree: Root, file: VFile): Promise<void> => {
    const { data } = file
    const { isStreaming, isDark, fontFamily } = data.render!
    if (isStreaming)
      return
    const found: { pre: Element, parent: Parents }[] = []
    visit(tree, 'element', (pre, _, parent) => {
      const code = pre.tagName === 'pre' && codeOfPre(pre)
      if (parent && code && (hasClass(code, 'language-mermaid') || hasClass(code, 'mermaid') || hasClass(pre, 'mermaid')))
        found.push({ pre, parent })
    })
    // Texts without diagrams never load the drawing code.
    if (found.length === 0)
      return

    const { drawDiagram } = await import('../drawDiagram.ts')
    for (const { pre, parent } of found) {
      // Read before the badge is added, whose label would otherwise become part of the reported
      // text.
      const diagram = toString(pre)
      try {
        const name = renderingText('diagram')
        parent.children[parent.children.indexOf(pre)] = element('div', {
          'className': ['diagram'],
          'role': 'figure',
          'ariaLabel': name,
          'aria-description': diagram,
        }, await drawDiagram(diagram, { isDark, fontFamily }))
      }
      catch (error) {
        // A diagram that merely stopped early keeps its code, with neither badge nor report.
        if (isCutOff(pre, String(file)))
          continue
        data.brokenDiagrams?.push({ diagram, reason: error instanceof Error ? error.message : String(error) })
        addClass(pre, 'relative')
        pre.children.push(element('span', { className: ['mermaid-error-badge'] }, renderingText('diagramError')))
      }
    }
  }
}
