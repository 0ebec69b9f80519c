import type { Editor } from '@tiptap/core'
import type { EditorState } from '@tiptap/pm/state'
import { redoDepth, undoDepth } from '@tiptap/pm/history'
import { Step } from '@tiptap/pm/transform'

interface Branch { items: { forEach: (change: (item: { step?: Step }) => void) => void } }

/** The name under which an editor's state keeps what can be undone. */
const HISTORY = 'history$'
const MOST_DOCUMENTS = 20

/** States of the documents that were left last, by the id of their message. */
const left = new Map<string, EditorState>()

export function leaveHistory(id: string, { state }: Editor): void {
  if (undoDepth(state) + redoDepth(state) === 0)
    return
  left.delete(id)
  left.set(id, state)
  if (left.size > MOST_DOCUMENTS)
    left.delete(left.keys().next().value!)
}

/** What was changed before the document was left can be undone again, unless its text is another one by now. */
export function takeUpHistory(id: string, { state, schema, view }: Editor): void {
  const before = left.get(id)
  if (!before || JSON.stringify(before.doc) !== JSON.stringify(state.doc))
    return
  const historyState = (before as unknown as Record<string, Record<'done' | 'undone', Branch>>)[HISTORY]!
  // Each editor has a schema of its own, and takes only steps with it.
  for (const { items } of [historyState.done, historyState.undone])
    items.forEach(item => void (item.step &&= Step.fromJSON(schema, item.step.toJSON())))
  view.dispatch(state.tr.setMeta(HISTORY, { historyState }))
}
