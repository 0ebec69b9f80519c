import type { Root, RootContent, Text } from 'mdast'
import type { VFile } from 'vfile'
import { visit } from 'unist-util-visit'

/** A scheme, a slash, a "#" or a full stop between letters. */
const ADDRESS = /^[a-z][a-z\d+.-]*:.|[/#]|\p{L}\.\p{L}/iu
/** Nobody says this. "[Score]: 3/4" is said, unless a link asks for it. */
const WHOLE_ADDRESS = /^[a-z][a-z\d+.-]*:\/\/|^mailto:/i

/** A note to which nothing points would not be shown at all: it stays where it was written. */
function showLooseNotes(tree: Root): void {
  const noted = new Set<string>()
  visit(tree, 'footnoteReference', ({ identifier }) => void noted.add(identifier))
  visit(tree, 'footnoteDefinition', ({ identifier, label, children }, index, parent) => {
    if (!parent || index === undefined || noted.has(identifier))
      return
    const sign: Text = { type: 'text', value: `[^${label ?? identifier}]: ` }
    const [first, ...others] = children
    const shown: RootContent[] = first?.type === 'paragraph' ? [{ ...first, children: [sign, ...first.children] }, ...others] : [{ type: 'paragraph', children: [sign] }, ...children]
    parent.children.splice(index, 1, ...shown)
    return index + shown.length
  })
}

/** "[Anna]: Yes" has the form of a link's target, which is not shown. Where it is none, it is a line of its own. */
export function definitionsStep() {
  return (tree: Root, file: VFile): void => {
    showLooseNotes(tree)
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
