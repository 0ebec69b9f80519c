import type { Element, ElementContent, Root, Text } from 'hast'
import type { Code, List, ListItem, Root as MarkdownRoot } from 'mdast'
import type { Options } from 'rehype-remark'
import type { Options as WritingOptions } from 'remark-stringify'
import { toHtml } from 'hast-util-to-html'
import { toString } from 'hast-util-to-string'
import rehypeParse from 'rehype-parse'
import rehypeRemark from 'rehype-remark'
import remarkGfm from 'remark-gfm'
import remarkMath from 'remark-math'
import remarkStringify from 'remark-stringify'
import { unified } from 'unified'
import { SKIP, visit } from 'unist-util-visit'
import { changeOutsideCode } from './codeRanges.ts'
import { hasClass } from './elementClasses.ts'
import { displaysApart, readFormulas, readPageFormulas } from './htmlFormulas.ts'
import { BACKSLASH, withoutNeedlessMarks } from './needlessMarks.ts'
import { writeLetters } from './unspacedText.ts'

/** What the page adds to a text. */
const ADDED = ['shiki-pre-topbar', 'vorn-code-collapsed-bar']

function withoutAdditions() {
  return (tree: Root): void => visit(tree, 'element', (node, index, parent) => {
    // Such an address holds all the bytes of a picture: only its description is kept.
    if (parent && index !== undefined && node.tagName === 'img' && /^(?:data|blob):/.test(String(node.properties.src)))
      parent.children[index] = { type: 'text', value: String(node.properties.alt ?? '') }
    if (!parent || index === undefined || !ADDED.some(name => hasClass(node, name)))
      return
    parent.children.splice(index, 1)
    return [SKIP, index]
  })
}

/** Completes the addresses of a page that names a base. The package does so too, but fails at a base such as "/". */
function completeAddresses() {
  return (tree: Root): void => {
    let base: string | undefined
    visit(tree, 'element', ({ tagName, properties }) => {
      if (tagName === 'base') {
        base ??= properties.href?.toString()
        delete properties.href
      }
      for (const name of base === undefined ? [] : ['href', 'src']) {
        if (properties[name] !== undefined)
          properties[name] = URL.parse(String(properties[name]), base)?.href ?? properties[name]
      }
    })
  }
}

/** "Ann <ann@a.example>" has its brackets already: the writer puts some around each link that shows its address. */
function bracketsOnce() {
  return (tree: Root): void => visit(tree, 'element', (node, index, parent) => {
    const [before, after] = [parent?.children[index! - 1], parent?.children[index! + 1]]
    const isInBrackets = before?.type === 'text' && before.value.endsWith('<') && after?.type === 'text' && after.value.startsWith('>')
    if (isInBrackets && node.properties.href === `mailto:${toString(node)}`)
      parent!.children[index!] = { type: 'text', value: toString(node) }
  })
}

type Handle = NonNullable<Options['handlers']>[string]

const span: Handle = (state, node: Element) => {
  const { formula } = node.properties
  return formula === undefined
    ? state.all(node)
    : { type: hasClass(node, 'katex-display') ? 'math' : 'inlineMath', value: String(formula).replaceAll('\\', BACKSLASH) } as never
}

const EMPHASIS = ['strong', 'b', 'em', 'i', 'del', 's']

/** Takes what matches away from a text. */
function takeOff(node: ElementContent | undefined, pattern: RegExp): Text[] {
  const value = node?.type === 'text' && pattern.exec(node.value)?.[0]
  if (!value)
    return []
  node.value = node.value.replace(pattern, '')
  return [{ type: 'text', value }]
}

/** Moves the blanks at the ends of bold text outside: within, markdown could only write them as codes. */
function blanksOutside() {
  return (tree: Root): void => {
    const found: [Element, Root | Element][] = []
    visit(tree, 'element', (node, _, parent) => void (parent && EMPHASIS.includes(node.tagName) && found.push([node, parent])))
    // Inner elements first: their blanks may have to leave the outer ones, too.
    for (const [node, { children }] of found.reverse()) {
      const after = takeOff(node.children.at(-1), /(?<![ \n])[ \n]+$/)
      const before = takeOff(node.children[0], /^[ \n]+/)
      const isBlank = node.children.every(child => child.type === 'text' && !child.value)
      children.splice(children.indexOf(node), 1, ...before, ...isBlank ? [] : [node], ...after)
    }
  }
}

/** A picture that is not loaded yet is a button. */
const button: Handle = (state, node: Element) => hasClass(node, 'remote-picture')
  ? { type: 'image', url: String(node.properties.dataPicture), alt: String(node.properties.dataAlt ?? '') }
  : state.all({ ...node, children: node.children as ElementContent[] })

/** Keeps tags for which markdown has no sign. The name `span` tells the package that no paragraph ends there. */
const asMarkup: Handle = (state, node: Element) => {
  const tag = (value: string) => ({ type: 'html' as const, value, data: { hName: 'span' } })
  return [tag(`<${node.tagName}>`), ...state.all(node), tag(`</${node.tagName}>`)]
}

/** An edited document keeps the readings of its words as markup; a page or mail keeps only their text. */
const reading: Handle = (state, node: Element, parent) => node.properties.dataMarkup === undefined ? state.all(node) : asMarkup(state, node, parent)

/** An edited document keeps underlined words as markup, too; those of a page or mail become emphasis. Links are underlined anyway. */
const u: Handle = (state, node: Element, parent) => {
  if (node.properties.dataMarkup === undefined)
    return state.handlers.em!(state, node, parent)
  return (parent as Element | undefined)?.tagName === 'a' ? state.all(node) : asMarkup(state, node, parent)
}

/** A soft break only ends a line of the markdown. */
const br: Handle = (_, node: Element) => node.properties.dataSoft === undefined ? { type: 'break' } : { type: 'text', value: '\n' }

/** Writes code as the handler of <listing> does, with the words that stood behind its language. */
const pre: Handle = (state, node: Element, parent) => ({
  ...state.handlers.listing!(state, node, parent) as Code,
  meta: node.properties.dataMeta?.toString(),
  data: { isIndented: node.properties.dataIndented !== undefined } as Code['data'],
})

/** A folded section is markup around markdown. */
const details: Handle = (state, node: Element) => {
  const summary = node.children.find((child): child is Element => child.type === 'element' && child.tagName === 'summary')
  // Thoughts and tool calls of a model are shown as <details>, too, but were not written so.
  if (!summary || hasClass(node, 'collapsing-tag-details'))
    return state.toFlow(state.all(node))
  const title = toHtml(summary.children).replace(/\s+/g, ' ').trim()
  const content = state.toFlow(state.all({ ...node, children: node.children.filter(child => child !== summary) }))
  return [{ type: 'html', value: `<details>\n<summary>${title}</summary>` }, ...content, { type: 'html', value: '</details>' }]
}

/** In markdown the lines of a list stand close together: an item has paragraphs only where it has several. */
function tightItems() {
  return (tree: Root): void => visit(tree, 'element', (item) => {
    if (item.tagName !== 'li')
      return
    const elements = (parent: Element) => parent.children.filter(child => child.type === 'element')
    // A task has its text in a <div>.
    const holder = elements(item).find(({ tagName }) => tagName === 'div') ?? item
    const [line, ...others] = elements(holder)
    if (line?.tagName === 'p' && !others.some(({ tagName }) => tagName === 'p'))
      holder.children.splice(holder.children.indexOf(line), 1, ...line.children)
  })
}

const IS_APART = /^(?:p|div|[ou]l|li|h[1-6])$/

/** What stands on each line of a cell. */
function linesOf({ tagName, properties, children }: Element): ElementContent[][] {
  const lines: ElementContent[][] = [[]]
  let number = Number(properties.start ?? 1)
  for (const node of children) {
    if (node.type !== 'element' || !IS_APART.test(node.tagName)) {
      lines.at(-1)!.push(node)
      continue
    }
    const own = linesOf(node)
    if (node.tagName === 'li')
      own[0]?.unshift({ type: 'text', value: tagName === 'ol' ? `${number++}. ` : '- ' })
    lines.push(...own, [])
  }
  return lines.filter(line => line.some(node => node.type === 'element' || (node.type === 'text' && node.value.trim())))
}

/** The package writes the paragraphs and items of a cell without anything between them, but for those of a table within another, which holds the whole text of some pages. */
function breakCells() {
  return (tree: Root): void => visit(tree, 'element', (cell) => {
    if (cell.tagName !== 'td' && cell.tagName !== 'th')
      return
    cell.children = linesOf(cell).flatMap((line, index) => index > 0 ? [{ type: 'element', tagName: 'br', properties: {}, children: [] }, ...line] : line)
    return SKIP
  })
}

/** Writes a list item as the handler of <dd> does. */
const li: Handle = (state, node: Element, parent) => {
  const item = state.handlers.dd!(state, node, parent) as ListItem
  // No blank line between a paragraph and the lists below it.
  const isShort = item.children.every(({ type }, index) => type === (index === 0 ? 'paragraph' : 'list'))
  const number = Number.parseInt(String(node.properties.value))
  return { ...item, spread: item.spread && !isShort, data: { number: number >= 0 ? number : undefined } as ListItem['data'] }
}

/** Items may have numbers of their own, while the writer counts on from the first. */
function numbersStep() {
  return (tree: MarkdownRoot): void => visit(tree, 'list', ({ ordered, start, children }: List) => {
    let number = (start ?? 1) - 1
    for (const [index, item] of ordered ? children.entries() : []) {
      number = (item.data as { number?: number } | undefined)?.number ?? number + 1
      if (number !== (start ?? 1) + index)
        Object.assign(item, { type: 'numberedItem', number })
    }
  })
}

/** A row of a table is one line of the text. */
function cellLinesStep() {
  return (tree: MarkdownRoot): void => visit(tree, 'tableCell', cell => visit(cell, 'break', node => void Object.assign(node, { type: 'html', value: '<br>' })))
}

/** An editor has indents as no-break blanks, as the page does, and markdown as plain ones. A play stays indented where that is possible: behind a list it would become a part of it. */
function indentsStep() {
  return ({ children }: MarkdownRoot): void => {
    for (const [index, block] of children.entries()) {
      if (block.type === 'paragraph')
        visit(block, 'text', text => void (text.value = text.value.replace(/(?<=\n)\u{A0}{2,}/gu, blanks => ' '.repeat(blanks.length))))
      else if (block.type === 'code' && (block.data as { isIndented?: boolean }).isIndented && /^(?:paragraph|heading)$/.test(children[index - 1]?.type ?? ''))
        Object.assign(block, { type: 'indentedCode' })
    }
  }
}

/** The writer makes a code of the first blank of a line. */
const writeIndents = (markdown: string) => markdown.replace(/(?<=\n)&#x20;/g, ' ')

type Write = NonNullable<NonNullable<WritingOptions['handlers']>['listItem']>

/** The writer adds an item's place to the first number; a copy has the place -1. */
const numberedItem: Write = (node: ListItem & { number: number }, parent, state, info) =>
  state.handlers.listItem({ ...node, type: 'listItem' }, { ...parent as List, start: node.number + 1 }, state, info)

const indentedCode: Write = (node: Code, parent, state, info) => {
  state.options.fences = false
  const written = state.handlers.code({ ...node, type: 'code' }, parent, state, info)
  state.options.fences = true
  return written
}

// Without the extensions a table or a formula in an edited message could not be written, and so not saved.
function reader() {
  return unified()
    .use(rehypeParse, { fragment: true })
    .use(withoutAdditions)
    .use(completeAddresses)
    .use(bracketsOnce)
    .use(readFormulas)
    .use(readPageFormulas)
    .use(displaysApart)
    .use(blanksOutside)
    .use(tightItems)
    .use(breakCells)
    .use(rehypeRemark, { handlers: { span, button, li, pre, br, details, sub: asMarkup, sup: asMarkup, u, ruby: reading, rt: reading, rp: reading } })
    .use(numbersStep)
    .use(cellLinesStep)
    // One changed word must not move all the other rows.
    .use(remarkGfm, { tablePipeAlign: false })
    .use(remarkMath)
}

// The signs that models use themselves.
const SIGNS: WritingOptions = { bullet: '-', rule: '-' }

const markdownWriter = reader()
  .use(indentsStep)
  .use(remarkStringify, { ...SIGNS, handlers: { numberedItem, indentedCode } as WritingOptions['handlers'] })
  .freeze()

/** Puts signs such as "**" around words. The usual writer also makes codes of the letters beside them. */
function between(sign: string): Write {
  const write: Write = (node, _, state, info) => sign + state.containerPhrasing(node, info) + sign
  // Without `peek`, the writer writes words twice to see their first sign, and bold words within bold words twice as often at each depth.
  return Object.assign(write, { peek: () => sign[0] })
}

const plainWriting = {
  numberedItem,
  root: (node, _, state, info) => {
    // The writer would put marks before signs in addresses.
    state.unsafe = []
    return state.containerFlow(node, info)
  },
  // A type such as "string | null" would take two cells.
  text: ({ value }, _, state) => state.stack.includes('tableCell') ? value.replaceAll('|', '\\|') : value,
  break: () => '\n',
  emphasis: between('*'),
  strong: between('**'),
  delete: between('~~'),
} as Record<string, Write>

const textWriter = reader().use(remarkStringify, { ...SIGNS, handlers: plainWriting as WritingOptions['handlers'] }).freeze()

const TABLE_LINE = /^[> ]*\|(?: :?-:? \|)+$/gm
const writeTableLines = (markdown: string) => markdown.replace(TABLE_LINE, line => line.replaceAll('-', '---'))
const writeBackslashes = (markdown: string) => markdown.replaceAll(BACKSLASH, '\\')

/** For somebody who edits the text and sees it rendered again. */
export function convertHtmlToMarkdown(html: string): string {
  const write = (text: string) => writeTableLines(withoutNeedlessMarks(writeLetters(writeIndents(text))))
  return writeBackslashes(changeOutsideCode(String(markdownWriter.processSync(html)), write))
}

/** For models and searches: all words and addresses stand as they are read, without marks before signs. */
export function convertHtmlToText(html: string): string {
  return writeBackslashes(writeTableLines(String(textWriter.processSync(html))))
}
