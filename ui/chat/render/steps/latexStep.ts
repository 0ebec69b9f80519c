import type { PhrasingContent, Root } from 'mdast'
import type { VFile } from 'vfile'
import { visit } from 'unist-util-visit'

/** What only LaTeX's texts have, as "\cite{" and the blank of "5\,km". Commands of formulas tell nothing: models also write them without signs around them. Without the limit, "\citecitecite…" of a model that repeats itself takes minutes. */
const LATEX = /\\(?:(?:[a-z]*cite[a-z]{0,12}|[a-z]*ref|label|footnote|caption|emph|text(?:bf|it|tt|sc)|(?:sub)*section|SI|qty)\*?[[{]|begin\{(?:table|tabular|figure|itemize|enumerate)\b)|\d\\,/

/** Forge writes "3\\,\\%", "\section\*{", "http\://" and "\`one'". LaTeX itself has hardly any of these: "\\[2pt]", "\\(a)", "\\}" and "\\\hline" end a row, "\`a" is "à". */
const MARKED = /\\\\(?:[^\s\p{L}\d\\[(}]|\\(?![a-z]))|(?<!\\)\\(?:[*<[]|:\/\/|`(?![aeiou{]))/iu
const withoutMarks = (word: string): string => MARKED.test(word) ? word.replace(/\\((?=\p{ASCII})[^a-z\d\s])/giu, '$1') : word

/** "&amp;", which LaTeX does not know. */
const CODE = /&#?\w+;/

/** What markdown takes for code. Of code about LaTeX, as in `\emph{''}`, nothing is taken for a quote. */
const QUOTE = /^``[^\s`][\s\S]*''/

const isEmphasis = (child: PhrasingContent) => child.type === 'strong' || child.type === 'emphasis' || child.type === 'delete'

/** Shows all signs of LaTeX that a model has written without a fence. Of "3\,\%" markdown leaves "3,%", and of "``one'' or ``two''" it makes code. */
export function latexStep() {
  return (tree: Root, file: VFile): void => visit(tree, (node) => {
    if (node.type !== 'paragraph' && node.type !== 'heading' && node.type !== 'tableCell')
      return
    const written = ({ position }: PhrasingContent) => String(file.value).slice(position?.start.offset, position?.end.offset)
    const isText = (child: PhrasingContent) => child.position && (child.type === 'text' || (child.type === 'inlineCode' && QUOTE.test(written(child))))
    // What a model has changed is often bold: "by **3\,\%**".
    const textOf = (children: PhrasingContent[]): string =>
      children.map(child => isText(child) ? written(child) : isEmphasis(child) ? textOf(child.children) : '').join('')
    const text = textOf(node.children)
    if (!LATEX.test(text) || CODE.test(text))
      return
    const show = (children: PhrasingContent[]): PhrasingContent[] => children.map((child) => {
      if (isEmphasis(child))
        return { ...child, children: show(child.children) }
      if (!isText(child))
        return child
      // Without the marks of the quote or item in which the lines stand. ">{\raggedright}" begins a column.
      const value = written(child).replace(/[ \t]?\n(?:[ \t]|>(?!\{))*/g, '\n').replace(/\S+/g, withoutMarks)
      return { type: 'text', value: node.type === 'tableCell' ? value.replaceAll('\\|', '|') : value, position: child.position }
    })
    node.children = show(node.children)
  })
}
