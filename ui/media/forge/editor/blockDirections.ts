import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { DecorationAttrs } from '@tiptap/pm/view'
import { Extension } from '@tiptap/core'
import { DOMSerializer } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { writeReadings } from '#ui/core/system/clipboard.ts'
import { hasRightToLeft, isFromRight, runsAgainst, runsFromRight } from '#ui/core/texts/textDirection.ts'
import { tellDirections } from './copiedHtml.ts'

/** What an element within a block gets, by its place in the block. */
interface Mark { from: number, to: number, attributes: DecorationAttrs }

const textOf = (node: Node, length = node.content.size): string => node.textBetween(0, Math.min(length, node.content.size), '\n')
/** The beginning of a document tells its language. */
const isDocumentFromRight = (doc: Node): boolean => isFromRight(textOf(doc, 1000))

/** Marks a block that runs otherwise than its document, and in it what is French in an Arabic list or table, as in messages. */
function findMarks(block: Node, isDocumentFromRight: boolean): Mark[] {
  const text = textOf(block)
  const isBlockFromRight = runsFromRight(text, isDocumentFromRight)
  const marks: Mark[] = []
  if (isBlockFromRight !== isDocumentFromRight)
    marks.push({ from: 0, to: block.nodeSize, attributes: { dir: isBlockFromRight ? 'rtl' : 'ltr' } })
  if (!hasRightToLeft(text))
    return marks
  block.descendants((part, place) => {
    if (part.isTextblock && !part.type.spec.code && runsAgainst(isBlockFromRight, part.textContent))
      marks.push({ from: place + 1, to: place + 1 + part.nodeSize, attributes: { class: 'one-script' } })
    return !part.isTextblock
  })
  return marks
}

/** Tells other programs which way each block runs in its document, and writes readings in brackets. */
function createClipboardSerializer(editor: Editor): DOMSerializer {
  const usual = DOMSerializer.fromSchema(editor.schema)
  const serializer = new DOMSerializer(usual.nodes, usual.marks)
  // The usual one writes the inner parts by itself.
  serializer.serializeFragment = (...content) => {
    const copied = usual.serializeFragment(...content)
    tellDirections(copied, isDocumentFromRight(editor.state.doc))
    writeReadings(copied)
    return copied
  }
  return serializer
}

/** Shows a document and its blocks from the side at which their language begins. */
export const blockDirections = Extension.create({
  name: 'blockDirections',
  addProseMirrorPlugins() {
    const [fromLeft, fromRight] = [new WeakMap<Node, Mark[]>(), new WeakMap<Node, Mark[]>()]
    return [new Plugin({
      props: {
        attributes: ({ doc }) => ({ dir: isDocumentFromRight(doc) ? 'rtl' : 'ltr' }),
        decorations({ doc }) {
          const isFromRight = isDocumentFromRight(doc)
          const known = isFromRight ? fromRight : fromLeft
          const decorations: Decoration[] = []
          doc.forEach((block, place) => {
            const marks = known.get(block) ?? findMarks(block, isFromRight)
            known.set(block, marks)
            decorations.push(...marks.map(({ from, to, attributes }) => Decoration.node(place + from, place + to, attributes)))
          })
          return DecorationSet.create(doc, decorations)
        },
        clipboardSerializer: createClipboardSerializer(this.editor),
      },
    })]
  },
})
