import type { Root } from 'mdast'
import type { VFile } from 'vfile'
import { visit } from 'unist-util-visit'

/** HTML counts on from the first number. Where the numbers rise, each item keeps its own; many models write "1." before all. */
export function itemNumbersStep() {
  return (tree: Root, file: VFile): void => visit(tree, 'list', (list) => {
    const numbers = list.ordered ? list.children.map(({ position }) => Number.parseInt(String(file.value).slice(position!.start.offset, position!.start.offset! + 9))) : []
    const isRising = numbers.every((number, index) => index === 0 || number > numbers[index - 1]!)
    const isCounted = numbers.every((number, index) => number === numbers[0]! + index)
    if (isRising && !isCounted)
      list.children.forEach((item, index) => item.data = { ...item.data, hProperties: { value: String(numbers[index]) } })
  })
}
