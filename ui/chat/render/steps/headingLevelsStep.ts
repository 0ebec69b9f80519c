import type { Root } from 'hast'
import { visit } from 'unist-util-visit'

/** The page and each message have headings of their own: by those, a screen reader steps from reply to reply. */
const LEVELS_ABOVE = 2
const LOWEST_LEVEL = 6

export function headingLevelsStep() {
  return (tree: Root): void => {
    visit(tree, 'element', ({ tagName, properties }) => {
      const level = /^h([1-6])$/.exec(tagName)?.[1]
      if (level)
        properties.ariaLevel = Math.min(Number(level) + LEVELS_ABOVE, LOWEST_LEVEL)
    })
  }
}
