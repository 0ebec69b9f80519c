/*
 * Keeps one range of the document in the editor's state and draws it as marked. A transaction sets
 * or clears the range through its meta; without that, the range is mapped through the changes and
 * its text compared.
 */
import type { EditorState, Transaction } from '@tiptap/pm/state'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'

interface RewrittenRange {
  from: number
  to: number
  /** The user has changed the text meanwhile. */
  isChanged: boolean
}

const key = new PluginKey<RewrittenRange | null>('rewrittenRange')

export const rewrittenRange = (state: EditorState): RewrittenRange | null => key.getState(state) ?? null

export function setRewrittenRange(tr: Transaction, range: Pick<RewrittenRange, 'from' | 'to'> | null): Transaction {
  return tr.setMeta(key, range && { from: range.from, to: range.to, isChanged: false })
}

/** The text that a model is rewriting: marked, and found again however the rest of the document changes. */
export function rewrittenRangePlugin() {
  return new Plugin<RewrittenRange | null>({
    key,
    state: {
      init: () => null,
      apply(tr, range) {
        const given = tr.getMeta(key) as RewrittenRange | null | undefined
        // Null clears the range, undefined says nothing of it. What is given wins over mapping, so
        // one transaction can replace the text and clear the mark.
        if (given !== undefined)
          return given
        if (!range || !tr.docChanged)
          return range
        const from = tr.mapping.map(range.from, 1)
        // When 4 to 9, around a range of 5 to 8, is replaced by three letters, `from` maps to 7
        // and `to` to 4. The larger one makes the range empty instead of reversed.
        const to = Math.max(from, tr.mapping.map(range.to, -1))
        // Once true, it stays true, even when the old text is restored.
        return { from, to, isChanged: range.isChanged || !tr.doc.slice(from, to).eq(tr.before.slice(range.from, range.to)) }
      },
    },
    props: {
      decorations(state) {
        const range = rewrittenRange(state)
        return range && DecorationSet.create(state.doc, [Decoration.inline(range.from, range.to, { class: 'animate-pulse bg-primary/15' })])
      },
    },
  })
}
