import type { Root } from 'hast'

/** Gives each block the direction of its own first words: replies quote and translate other scripts. */
export function directionStep() {
  return (tree: Root): void => {
    for (const block of tree.children) {
      if (block.type === 'element' && block.tagName !== 'pre')
        block.properties.dir = 'auto'
    }
  }
}
