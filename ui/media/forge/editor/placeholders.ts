/*
 * Shows a hint in the empty text block that holds the caret. The hint is a decoration computed
 * from the current state, so the document itself stays empty.
 */
import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { t } from '#ui/core/i18n/i18n.ts'

const TEXTS: Record<string, string> = { detailsSummary: 'forge.placeholders.detailsSummary', paragraph: 'forge.placeholders.writeSomething' }

/**
 * The node around decides first: a paragraph in a list item gets no hint, though TEXTS has one for
 * paragraphs.
 */
function textFor(block: string, holder: string): string | undefined {
  return holder === 'detailsContent' ? 'forge.placeholders.detailsContent' : holder === 'listItem' ? undefined : TEXTS[block]
}

/** Says what belongs into the empty line where the caret is. */
export const placeholders = Extension.create({
  name: 'placeholders',
  addProseMirrorPlugins() {
    return [new Plugin({
      props: {
        decorations: ({ doc, selection: { $anchor } }) => {
          const { parent, depth } = $anchor
          // The test for a text block must come before `node(depth - 1)`: at depth 0 there is no
          // node around the parent.
          const text = this.editor.isEditable && parent.isTextblock && parent.childCount === 0 && textFor(parent.type.name, $anchor.node(depth - 1).type.name)
          return text
            ? DecorationSet.create(doc, [Decoration.node($anchor.before(), $anchor.after(), { 'class': 'is-empty', 'data-placeholder': t(text) })])
            : null
        },
      },
    })]
  },
})
