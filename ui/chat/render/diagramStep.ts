/*
 * Turns the mermaid code blocks of a hast tree into figures. It first collects the blocks and then
 * draws them one after another, because the visitor of `visit` cannot wait for a drawing. Settings
 * come from `data.render`, and failures are added to `data.brokenDiagrams`.
 */
import type { Element, Parents, Root } from 'hast'
import type { VFile } from 'vfile'
import { toString } from 'hast-util-to-string'
import { visit } from 'unist-util-visit'
import { element } from './codeBlockParts.ts'
import { codeOfPre } from './codeBlocks.ts'
import { addClass, hasClass } from './elementClasses.ts'
import { renderingText } from './renderingTexts.ts'

/** Draws diagrams. One that cannot be read shows its text, marked as broken; the others are drawn all the same. */
export function diagramStep() {
  return async (tree: Root, { data }: VFile): Promise<void> => {
    const { isStreaming, isDark, fontFamily } = data.render!
    if (isStreaming)
      return
    const found: { pre: Element, parent: Parents }[] = []
    visit(tree, 'element', (pre, _, parent) => {
      const code = pre.tagName === 'pre' && codeOfPre(pre)
      if (parent && code && (hasClass(code, 'language-mermaid') || hasClass(code, 'mermaid') || hasClass(pre, 'mermaid')))
        found.push({ pre, parent })
    })
    if (found.length === 0)
      return

    // Loaded only here, so that a text without diagrams does not load the drawing library.
    const { drawDiagram } = await import('./drawDiagram.ts')
    for (const { pre, parent } of found) {
      const diagram = toString(pre)
      try {
        const name = renderingText('diagram')
        // When drawing throws, nothing is assigned: the `pre` is still in the tree, and the
        // `catch` can mark it.
        parent.children[parent.children.indexOf(pre)] = element('div', { className: ['diagram'], role: 'figure', ariaLabel: name }, await drawDiagram(diagram, { isDark, fontFamily }))
      }
      catch (error) {
        // Without such a list the reason is dropped, and the badge is added all the same.
        data.brokenDiagrams?.push({ diagram, reason: error instanceof Error ? error.message : String(error) })
        addClass(pre, 'relative')
        pre.children.push(element('span', { className: ['mermaid-error-badge'] }, renderingText('diagramError')))
      }
    }
  }
}
