import type { Root } from 'mdast'
import type { VFile } from 'vfile'
import { visit } from 'unist-util-visit'

/** A scheme, a slash, a "#" or a full stop between letters. */
const ADDRESS = /^[a-z][a-z\d+.-]*:.|[/#]|\p{L}\.\p{L}/iu

/** "[Anna]: Yes" has the form of a link's target, which is not shown. Where it holds no address, it is a line of its own. */
export function definitionsStep() {
  return (tree: Root, file: VFile): void => visit(tree, 'definition', (node, index, parent) => {
    if (!parent || index === undefined || ADDRESS.test(node.url))
      return
    const value = String(file.value).slice(node.position!.start.offset, node.position!.end.offset)
    parent.children[index] = { type: 'paragraph', children: [{ type: 'text', value }] }
  })
}
