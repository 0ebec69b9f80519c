import type { Element, ElementContent, Root } from 'hast'
import type { Options } from 'rehype-remark'
import { toString } from 'hast-util-to-string'
import rehypeParse from 'rehype-parse'
import rehypeRemark from 'rehype-remark'
import remarkGfm from 'remark-gfm'
import remarkMath from 'remark-math'
import remarkStringify from 'remark-stringify'
import { unified } from 'unified'
import { SKIP, visit } from 'unist-util-visit'
import { hasClass } from './elementClasses.ts'

/** What the page adds to a text. */
const ADDED = ['shiki-pre-topbar', 'vorn-code-collapsed-bar']

function withoutAdditions() {
  return (tree: Root): void => visit(tree, 'element', (node, index, parent) => {
    if (!parent || index === undefined || !ADDED.some(name => hasClass(node, name)))
      return
    parent.children.splice(index, 1)
    return [SKIP, index]
  })
}

/** The source of a formula, which stands beside its drawing. */
function formulaOf(node: Element): string {
  let formula = ''
  visit(node, 'element', (part) => {
    if (part.tagName === 'annotation')
      formula = toString(part)
  })
  return formula
}

type Handle = NonNullable<Options['handlers']>[string]

const span: Handle = (state, node: Element) => {
  if (hasClass(node, 'katex-display'))
    return { type: 'math', value: formulaOf(node) } as never
  return hasClass(node, 'katex') ? { type: 'inlineMath', value: formulaOf(node) } as never : state.all(node)
}

/** A picture that was not asked for yet. */
const button: Handle = (state, node: Element) => hasClass(node, 'remote-picture')
  ? { type: 'image', url: String(node.properties.dataPicture), alt: String(node.properties.dataAlt ?? '') }
  : state.all({ ...node, children: node.children as ElementContent[] })

/** Markdown has no sign for them. */
const asMarkup: Handle = (state, node: Element) => [{ type: 'html', value: `<${node.tagName}>` }, ...state.all(node), { type: 'html', value: `</${node.tagName}>` }] as never

// Without the extensions a table or a formula in an edited message could not be written, and so not saved.
const converter = unified()
  .use(rehypeParse, { fragment: true })
  .use(withoutAdditions)
  .use(rehypeRemark, { handlers: { span, button, sub: asMarkup, sup: asMarkup } })
  .use(remarkGfm)
  .use(remarkMath)
  .use(remarkStringify)
  .freeze()

export const convertHtmlToMarkdown = (html: string): string => String(converter.processSync(html))
