import type { Element, Parents, Root } from 'hast'
import type { VFile } from 'vfile'
import { toString } from 'hast-util-to-string'
import { visit } from 'unist-util-visit'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { useNotificationLogger } from '#ui/core/log/notificationLogger.ts'
import { element } from './codeBlockParts.ts'
import { codeOfPre } from './codeBlocks.ts'
import { addClass, hasClass } from './elementClasses.ts'

/** Each once: a conversation is shown again and again. */
const reported = new Set<string>()

function reportFailure(diagram: string, error: unknown, filePath: unknown): void {
  if (reported.has(diagram))
    return
  reported.add(diagram)
  logError('useMarkdownRenderer: Mermaid rendering failed, skipping diagram', error)
  const details = error instanceof Error ? { reason: error.message, stack: error.stack, errorName: error.name } : { reason: error ? String(error) : 'Unknown Mermaid render error' }
  void useNotificationLogger().exposeError({ message: t('rendering.diagramFailed'), metadata: { filePath, ...details } })
}

/** Draws diagrams. One that cannot be read shows its text, marked as broken; the others are drawn all the same. */
export function diagramStep() {
  return async (tree: Root, file: VFile): Promise<void> => {
    if (file.data.render!.isStreaming)
      return
    const found: { pre: Element, parent: Parents }[] = []
    visit(tree, 'element', (pre, _, parent) => {
      const code = pre.tagName === 'pre' && codeOfPre(pre)
      if (parent && code && (hasClass(code, 'language-mermaid') || hasClass(code, 'mermaid') || hasClass(pre, 'mermaid')))
        found.push({ pre, parent })
    })
    if (found.length === 0)
      return

    const { drawDiagram } = await import('./drawDiagram.ts')
    for (const { pre, parent } of found) {
      const diagram = toString(pre)
      try {
        const drawing = { type: 'raw', value: await drawDiagram(diagram) } as never
        parent.children[parent.children.indexOf(pre)] = element('div', { className: ['diagram'] }, drawing)
      }
      catch (error) {
        reportFailure(diagram, error, file.path)
        addClass(pre, 'relative')
        pre.children.push(element('span', { className: ['mermaid-error-badge'] }, t('rendering.diagramError')))
      }
    }
  }
}
