import type { Fragment, Node, ResolvedPos } from '@tiptap/pm/model'
import { Slice } from '@tiptap/pm/model'

/** The number that the page shows at an item of a list. */
export function numberOfItem(list: Node, index: number): number {
  const numbered = list.children.findLastIndex(({ attrs }, at) => at <= index && attrs.value !== null)
  return numbered < 0 ? Number(list.attrs.start) + index : Number(list.child(numbered).attrs.value) + index - numbered
}

/** Lets a copied part of a list begin with the number of its first item. `from` is where the copied part begins in the document. */
export function keepItemNumbers({ content, openStart, openEnd }: Slice, from: ResolvedPos): Slice {
  function keepIn(content: Fragment, depth: number): Fragment {
    const first = content.firstChild
    if (!first || depth > openStart || first.type !== from.node(depth).type)
      return content
    const start = first.type.name === 'orderedList' ? { start: numberOfItem(from.node(depth), from.index(depth)) } : {}
    return content.replaceChild(0, first.type.create({ ...first.attrs, ...start }, keepIn(first.content, depth + 1), first.marks))
  }
  return new Slice(keepIn(content, 1), openStart, openEnd)
}
