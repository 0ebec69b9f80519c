/*
 * Replaces the formulas that earlier markup left as `code` elements with typeset HTML. A walk over
 * the tree first collects them with their parents, then each is typeset and swapped in place, so
 * the tree doesn't change under the walk.
 */
import type { Element, Parents, Root } from 'hast'
import type { VFile } from 'vfile'
import { toString } from 'hast-util-to-string'
import { visitParents } from 'unist-util-visit-parents'
import { element } from '../codeBlockParts.ts'
import { hasClass } from '../elementClasses.ts'
import { renderingText } from '../renderingTexts.ts'
import { resolveStandIns } from '../standIns.ts'

/** Sets formulas. One that cannot be read stays as it was written, with a note. */
export function mathStep() {
  return async (tree: Root, file: VFile): Promise<void> => {
    const found: { code: Element, node: Element, parent: Parents }[] = []
    visitParents(tree, 'element', (code, ancestors) => {
      const parent = ancestors.at(-1)!
      if (code.tagName !== 'code')
        return
      const isInPre = parent.type === 'element' && parent.tagName === 'pre'
      // A fenced formula sits in a `pre`, so the `pre` is replaced and its own parent, two levels
      // above the code, is kept.
      if (isInPre && (hasClass(code, 'math-display') || hasClass(code, 'language-math')))
        found.push({ code, node: parent, parent: ancestors.at(-2)! })
      else if (hasClass(code, 'math-inline') || hasClass(code, 'math-display'))
        found.push({ code, node: code, parent })
    })
    if (found.length === 0)
      return

    // Loaded only once a formula is found, so messages without one never wait for it.
    const { typesetMath } = await import('../typesetMath.ts')
    for (const { code, node, parent } of found) {
      const formula = resolveStandIns(toString(code))
      const isDisplay = node !== code || hasClass(code, 'math-display')
      let next: Parents['children'][number]
      try {
        next = { type: 'raw', value: typesetMath(formula, isDisplay, file.data.render!.isMathMl) }
      }
      catch (error) {
        // The formula goes back in as the text of an element, not as raw HTML, so its signs are
        // shown and not parsed.
        const reason = error instanceof Error ? error.message : undefined
        next = element(
          isDisplay ? 'p' : 'span',
          { className: ['math-error'], title: reason },
          element('code', {}, formula),
          element('span', { className: ['math-error-note'] }, renderingText('formulaError')),
        )
      }
      parent.children[parent.children.indexOf(node)] = next
    }
  }
}
