/*
 * Replaces blocks of code in the HTML tree by a container with two children: a bar for the
 * collapsed state and a newly built pre. The step first collects the blocks in a synchronous walk
 * and then rebuilds them one after another, because highlighting has to be awaited and the walk
 * cannot wait. A block is built from the text of its code, its language and the marks left on the
 * code element. Where highlighting is unwanted or fails, the same frame is built around plain
 * text.
 */
import type { Element, ElementContent, Root } from 'hast'
import type { VFile } from 'vfile'
import type { HighlightedCode } from '#workers/highlightCode.ts'
import type { RenderContext } from './markdownOptions.ts'
import { toString } from 'hast-util-to-string'
import { visitParents } from 'unist-util-visit-parents'
import { logWarn } from '#ui/core/log/log.ts'
import { buildCodeCollapsedBar, buildCodeTopBar, element } from './codeBlockParts.ts'
import { classesOf, hasClass } from './elementClasses.ts'
import { lazyHighlightDefaults } from './lazyHighlightDefaults.ts'

const LANGUAGE = 'language-'

/**
 * Looks at direct children only. A pre without a code element gives undefined, and the step leaves
 * it alone.
 */
export function codeOfPre(pre: Element): Element | undefined {
  return pre.children.find((child): child is Element => child.type === 'element' && child.tagName === 'code')
}

/** The language as the text named it, or "". */
function languageOfCode(code: Element): string {
  // "language-ts" gives "ts"; a bare "language-" counts as no language.
  return classesOf(code).find(name => name.startsWith(LANGUAGE) && name.length > LANGUAGE.length)?.slice(LANGUAGE.length) ?? ''
}

/** Runs in a worker: the page does not wait. */
async function tryHighlight(code: string, language: string, theme: string): Promise<HighlightedCode | undefined> {
  try {
    // Loaded within the try, so that a failed import is treated like failed highlighting: it is
    // logged, and the undefined result leaves the code plain.
    const { highlightCode } = await import('#workers/highlightCode.ts')
    return await highlightCode({ code, language, theme })
  }
  catch (error) {
    logWarn('useMarkdownRenderer: code could not be highlighted', { language, error })
  }
}

/**
 * An empty language means that none was named. Without a highlighted result the code is shown as
 * it is.
 */
interface CodeBlock { code: string, language: string, meta?: string, isIndented?: boolean, highlighted?: HighlightedCode, isCollapsed?: boolean }

/** The `pre` of a block: its bar, then the code in one element of its own. */
export function buildPre({ code, language, meta, isIndented, highlighted, isCollapsed }: CodeBlock): Element {
  // Plain code becomes a single text node, in the place where the highlighted lines would stand.
  const lines: ElementContent[] = highlighted?.lines ?? [{ type: 'text', value: code }]
  const content = element('div', {
    className: ['overflow-x-thin', 'scrollbar-thin', 'p-4'],
    dataCodeContent: 'true',
    style: isCollapsed ? 'display: none;' : undefined,
  }, ...lines)
  // Joins the highlighter's own style with the hiding one. Empty parts are dropped, and if nothing
  // remains, no style attribute is written.
  const style = [highlighted?.style, isCollapsed && 'display: none;'].filter(Boolean).join(';')
  return element(
    'pre',
    {
      className: highlighted?.className.split(' ') ?? ['shiki'],
      style: style || undefined,
      dataShikiProcessed: highlighted && '1',
      dataCollapsed: isCollapsed ? '1' : undefined,
      dataMeta: meta,
      dataIndented: isIndented,
    },
    buildCodeTopBar(language, meta),
    element('code', { className: language ? [LANGUAGE + language] : undefined }, content),
  )
}

/**
 * Recognises a failed diagram by the badge that stands directly in its pre.
 */
const hasError = (pre: Element) => pre.children.some(child => child.type === 'element' && hasClass(child, 'mermaid-error-badge'))

/** Gives every block of code its frame, bar and buttons, and its colours when they are wanted. */
export function codeBlocksStep({ isHighlighted, isCollapsed }: { isHighlighted: boolean, isCollapsed: boolean }) {
  return async (tree: Root, file: VFile): Promise<void> => {
    const { codeTheme, disableCodeHighlight, isStreaming, isCodeOpen } = file.data.render as RenderContext
    const found: { pre: Element, code: Element, frame: Element, siblings: ElementContent[] }[] = []
    visitParents(tree, 'element', (pre, ancestors) => {
      const code = pre.tagName === 'pre' && codeOfPre(pre)
      if (!code)
        return
      // A frame that the text brought along is replaced, not framed again.
      const parent = ancestors.at(-1) as Element
      // The parent can also be the root, which has no classes, hence the check of its type.
      const isFramed = parent.type === 'element' && hasClass(parent, 'vorn-code-container')
      const frame = isFramed ? parent : pre
      // The list that holds the node to be replaced: for a framed block that is the frame's, one
      // level further up.
      const siblings = (isFramed ? ancestors.at(-2) : parent)?.children as ElementContent[]
      // A frame is replaced once, even with two pre elements in it. At a second attempt it would
      // no longer be in the list, and indexOf would give -1.
      if (!found.some(other => other.frame === frame))
        found.push({ pre, code, frame, siblings })
    })

    for (const { pre, code, frame, siblings } of found) {
      // Removes one line break at the end, so "a\n\n" keeps its empty line as "a\n".
      const block: CodeBlock = { code: toString(code).replace(/\n$/, ''), language: languageOfCode(code), meta: code.properties.dataMeta?.toString(), isIndented: code.properties.dataIndented !== undefined }
      // While a message streams in, its code stays plain, as it would have to be highlighted again
      // with more text.
      const mayHighlight = isHighlighted && !disableCodeHighlight && !isStreaming
      if (mayHighlight && block.language && block.code.length <= lazyHighlightDefaults.maxBlockCharsHighlight)
        block.highlighted = await tryHighlight(block.code, block.language, codeTheme)
      // Code that is being written, has an error, or is only an indented text shows without opening the block.
      block.isCollapsed = isCollapsed && !isCodeOpen && !isStreaming && !hasError(pre) && !block.isIndented
      const next = buildPre(block)
      // The new pre is made from the code alone, so whatever else stood in the old one, such as
      // the error badge, is moved over behind the bar and the code.
      if (hasError(pre)) {
        next.properties.className = [...classesOf(next), 'relative']
        next.children.push(...pre.children.filter(child => child !== code))
      }
      // Looks up the place only now, after the waiting. One node takes the place of one, so the
      // neighbours keep their positions.
      siblings[siblings.indexOf(frame)] = element(
        'div',
        { className: ['vorn-code-container', 'relative', 'my-2'] },
        buildCodeCollapsedBar(block.language, block.isCollapsed, block.meta),
        next,
      )
    }
  }
}
