import type { Element, Root } from 'hast'
import type { VFile } from 'vfile'
import { toString } from 'hast-util-to-string'
import { visit } from 'unist-util-visit'
import { hasRightToLeft, runsAgainst, runsFromRight } from '#ui/core/texts/textDirection.ts'
import { addClass } from '../elementClasses.ts'

/** The boxes of tasks stay below each other. */
const isTask = ({ children }: Element) => children.some(child => child.type === 'element' && child.tagName === 'input')

/** Marks what is French in an Arabic list, table or quote, and the other way round: its signs would stand at the wrong end. */
function markOtherScript(block: Element, isTextFromRight: boolean): void {
  const text = toString(block)
  if (!hasRightToLeft(text))
    return
  const isBlockFromRight = runsFromRight(text, isTextFromRight)
  block.properties.dir = isBlockFromRight ? 'rtl' : 'ltr'
  visit(block, 'element', (part) => {
    if (['li', 'p', 'td', 'th'].includes(part.tagName) && !isTask(part) && runsAgainst(isBlockFromRight, toString(part)))
      addClass(part, 'one-script')
  })
}

/** Gives each block its direction: replies quote and translate other scripts. */
export function directionStep() {
  return (tree: Root, file: VFile): void => {
    for (const block of tree.children) {
      if (block.type !== 'element' || block.tagName === 'pre')
        continue
      block.properties.dir = 'auto'
      markOtherScript(block, file.data.render!.isFromRight === true)
    }
  }
}
