import type { Element, ElementContent, Root } from 'hast'
import { toString } from 'hast-util-to-string'
import { SKIP, visit } from 'unist-util-visit'
import { hasClass } from './elementClasses.ts'

/** The source of a formula, which stands beside its drawing. */
function formulaOf(node: Element): string {
  let formula = ''
  visit(node, 'element', (part) => {
    if (part.tagName === 'annotation')
      formula = toString(part)
  })
  return formula
}

/** Reads the formulas that this program has drawn, before line breaks become blanks: a comment in a formula ends with its line. */
export function readFormulas() {
  return (tree: Root): void => visit(tree, 'element', (node) => {
    if (node.tagName !== 'span' || !['katex', 'katex-display'].some(name => hasClass(node, name)))
      return
    node.properties.formula = formulaOf(node)
    return SKIP
  })
}

/** Formulas may stand in tables, which need them in one line. A comment would hide the rest of that line. */
const joinLines = (formula: string): string => formula.replace(/(?<!\\)%.*\n\s*/g, '').replace(/\s+/g, ' ').trim()

/** The TeX source that a web page keeps with a formula, or "". */
function sourceOf(math: Element): string {
  let source = ''
  visit(math, 'element', (part) => {
    if (part.tagName === 'annotation' && /tex$/i.test(String(part.properties.encoding)))
      source = toString(part)
  })
  return joinLines(source || String(math.properties.alttext ?? ''))
}

/** Reads the formulas of web pages. A formula without a source stays left out: the bare text of 10² is "102". */
export function readPageFormulas() {
  return (tree: Root): void => {
    let formula = ''
    visit(tree, 'element', (node, index, parent) => {
      if (node.tagName === 'math') {
        formula = sourceOf(node)
        if (formula)
          Object.assign(node, { tagName: 'span', properties: { formula }, children: [{ type: 'text', value: formula }] })
        return SKIP
      }
      if (node.tagName !== 'img' || !formula)
        return
      // Wikipedia also has a picture of each formula.
      const isSame = joinLines(String(node.properties.alt)) === formula
      formula = ''
      if (isSame) {
        parent!.children.splice(index!, 1)
        return [SKIP, index!]
      }
    })
  }
}

const isBreak = (node: ElementContent): boolean => node.type === 'element' && node.tagName === 'br'
const isBlank = (node: ElementContent): boolean => isBreak(node) || (node.type === 'text' && !/[^ \t\n]/.test(node.value))
const isDisplay = (node: ElementContent): boolean => node.type === 'element' && hasClass(node, 'katex-display')

/** Two displayed formulas in one paragraph would become one. */
export function displaysApart() {
  return (tree: Root): void => visit(tree, 'element', (node, index, parent) => {
    if (node.tagName !== 'p' || !parent || index === undefined || !node.children.some(isDisplay))
      return
    const paragraphs: ElementContent[][] = [[]]
    for (const child of node.children)
      isDisplay(child) ? paragraphs.push([child], []) : paragraphs.at(-1)!.push(child)
    const next = paragraphs.filter(children => !children.every(isBlank)).map((children): Element => {
      while (isBlank(children[0]!))
        children.shift()
      while (isBlank(children.at(-1)!))
        children.pop()
      return { ...node, children }
    })
    parent.children.splice(index, 1, ...next)
    return [SKIP, index + next.length]
  })
}
