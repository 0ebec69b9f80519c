import type { Root, RootContent, Text } from 'mdast'
import type { VFile } from 'vfile'
import { visit } from 'unist-util-visit'

/** A scheme, a slash, a "#" or a full stop between letters. */
const ADDRESS = /^[a-z][a-z\d+.-]*:.|[/#]|\p{L}\.\p{L}/iu
/** Surely a link's target. The "3/4" of "[Score]: 3/4" is one only if a link refers to it. */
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
    const shown: RootContent[] = first?.type === 'paragraph'
      ? [{ ...first, children: [sign, ...first.children] }, ...others]
      : [{ type: 'paragraph', children: [sign] }, ...children]
    parent.children.splice(index, 1, ...shown)
    return index + shown.length
  })
}

/** Shows lines such as "[Anna]: Yes", which markdown takes for a link's target and hides. */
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
