import type { Root } from 'mdast'
import type { VFile } from 'vfile'
import { visit } from 'unist-util-visit'

/** A scheme, a slash, a "#" or a full stop between letters. */
const ADDRESS = /^[a-z][a-z\d+.-]*:.|[/#]|\p{L}\.\p{L}/iu
/** Nobody says this. "[Score]: 3/4" is said, unless a link asks for it. */
const WHOLE_ADDRESS = /^[a-z][a-z\d+.-]*:\/\/|^mailto:/i

/** "[Anna]: Yes" has the form of a link's target, which is not shown. Where it is none, it is a line of its own. */
export function definitionsStep() {
  return (tree: Root, file: VFile): void => {
    const linked = new Set<string>()
    visit(tree, ['linkReference', 'imageReference'], node => void ('identifier' in node && linked.add(node.identifier)))
    visit(tree, 'definition', (node, index, parent) => {
      if (!parent || index === undefined || WHOLE_ADDRESS.test(node.url) || (linked.has(node.identifier) && ADDRESS.test(node.url)))
        return
      const value = String(file.value).slice(node.position!.start.offset, node.position!.end.offset)
      parent.children[index] = { type: 'paragraph', children: [{ type: 'text', value }] }
    })
  }
}
