import type { Root } from 'mdast'
import type { VFile } from 'vfile'
import { visit } from 'unist-util-visit'

/** "2. 4. 2026": markdown takes the day for the number of an item. */
const DATE = /^\d{1,2}\. \d{1,2}\. \d{4}(?!\d)/

/** HTML counts on from the first number. Each item keeps its own, unless all are the same: many models write "1." before each. */
export function itemNumbersStep() {
  return (tree: Root, file: VFile): void => visit(tree, 'list', ({ ordered, children }) => {
    const items = ordered ? children.map(({ position }) => String(file.value).slice(position!.start.offset, position!.end.offset)) : []
    const numbers = items.map(item => Number.parseInt(item))
    const isRepeated = numbers.every(number => number === numbers[0]) && !items.every(item => DATE.test(item))
    const isCounted = numbers.every((number, index) => number === numbers[0]! + index)
    if (!isRepeated && !isCounted)
      children.forEach((item, index) => item.data = { ...item.data, hProperties: { value: String(numbers[index]) } })
  })
}
