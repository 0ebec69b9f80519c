import type { Node } from '@tiptap/pm/model'
import { DOMSerializer } from '@tiptap/pm/model'

const known = new WeakMap<Node, string>()

/** What `getHTML` of an editor gives, but quick while one types: a block that nobody has edited is still the same object. */
export function documentHtmlOf({ content, type: { schema } }: Node): string {
  return content.content.map((block) => {
    const html = known.get(block) ?? (DOMSerializer.fromSchema(schema).serializeNode(block) as Element).outerHTML
    known.set(block, html)
    return html
  }).join('')
}
