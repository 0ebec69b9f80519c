import type { Root } from 'hast'
import { visit } from 'unist-util-visit'

/** Makes room for long numbers, such as those of paragraphs and years: prose.css has enough for two digits, and a text never leaves its area. */
export function numberRoomStep() {
  return (tree: Root): void => visit(tree, 'element', ({ tagName, properties, children }) => {
    if (tagName !== 'ol')
      return
    const first = Number(properties.start ?? 1)
    const items = children.filter(child => child.type === 'element')
    const highest = items.reduce((number, item, index) => Math.max(number, Number(item.properties.value ?? first + index)), 0)
    if (highest > 99)
      properties.style = `padding-inline-start: ${String(highest).length + 1.5}ch`
  })
}
