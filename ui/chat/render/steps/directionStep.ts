import type { Element, Root } from 'hast'
import { toString } from 'hast-util-to-string'
import { visit } from 'unist-util-visit'
import { addClass } from '../elementClasses.ts'

const RIGHT_TO_LEFT = /(?=\p{L})[\p{sc=Arabic}\p{sc=Hebrew}\p{sc=Syriac}\p{sc=Thaana}]/u
const LEFT_TO_RIGHT = /(?=\p{L})[^\p{sc=Arabic}\p{sc=Hebrew}\p{sc=Syriac}\p{sc=Thaana}]/u
/** Of the result "2 – 1" an Arabic reader reads the 2 first, at the right. */
const NUMBERS_IN_TURN = /\d\s*[^\d\s.,]+\s*\d/

/** Whether a text surely runs the other way than its block. Of "Python: …" in an Arabic list nobody can say. */
function runsAgainst(isBlockRightToLeft: boolean, text: string): boolean {
  const [isRightToLeft, isLeftToRight] = [RIGHT_TO_LEFT.test(text), LEFT_TO_RIGHT.test(text)]
  return isBlockRightToLeft ? !isRightToLeft && (isLeftToRight || !NUMBERS_IN_TURN.test(text)) : isRightToLeft && !isLeftToRight
}

/** The boxes of tasks stay below each other. */
const isTask = ({ children }: Element) => children.some(child => child.type === 'element' && child.tagName === 'input')

/** Marks what is French in an Arabic list, table or quote, and the other way round: its signs would stand at the wrong end. */
function markOtherScript(block: Element): void {
  const text = toString(block)
  if (!RIGHT_TO_LEFT.test(text))
    return
  const isRightToLeft = RIGHT_TO_LEFT.test(/\p{L}/u.exec(text)![0])
  visit(block, 'element', (part) => {
    if (['li', 'p', 'td', 'th'].includes(part.tagName) && !isTask(part) && runsAgainst(isRightToLeft, toString(part)))
      addClass(part, 'one-script')
  })
}

/** Gives each block the direction of its own first words: replies quote and translate other scripts. */
export function directionStep() {
  return (tree: Root): void => {
    for (const block of tree.children) {
      if (block.type !== 'element' || block.tagName === 'pre')
        continue
      block.properties.dir = 'auto'
      markOtherScript(block)
    }
  }
}
