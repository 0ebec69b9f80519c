/*
 * Checks that the marked range follows its text through edits around it and reports edits inside
 * it. Each case sets the range on a fresh state, applies one transaction, and compares the text
 * that the range then covers, and its flag.
 */
import type { Transaction } from '@tiptap/pm/state'
import { Schema } from '@tiptap/pm/model'
import { EditorState } from '@tiptap/pm/state'
import { expect, it } from 'vitest'
import { rewrittenRange, rewrittenRangePlugin, setRewrittenRange } from './rewrittenRange.ts'

const schema = new Schema({ nodes: { doc: { content: 'paragraph+' }, paragraph: { content: 'text*' }, text: {} } })
/**
 * Positions count the borders of paragraphs: the first text fills 1 to 14, so "two" is 5 to 8, and
 * the second paragraph with its borders is 15 to 21.
 */
const doc = schema.node('doc', null, ['One two three', 'Four'].map(text => schema.node('paragraph', null, [schema.text(text)])))
/** "two" is being rewritten. */
const range = { from: 5, to: 8 }

it.each<[string, (tr: Transaction) => Transaction, string, boolean]>([
  ['moves with what is written before it', tr => tr.insertText('Zero ', 1), 'two', false],
  ['leaves out what is written right before and after it', tr => tr.insertText('!', 8).insertText('?', 5), 'two', false],
  ['stays when another paragraph goes', tr => tr.delete(15, 21), 'two', false],
  ['knows that somebody has written into it', tr => tr.insertText('w', 7), 'twwo', true],
  ['knows that it was deleted', tr => tr.delete(1, 10), '', true],
])('%s', (_, change, text, isChanged) => {
  const state = EditorState.create({ doc, plugins: [rewrittenRangePlugin()] })
  const rewriting = state.apply(setRewrittenRange(state.tr, range))
  const after = rewriting.apply(change(rewriting.tr))
  const found = rewrittenRange(after)!
  expect([after.doc.textBetween(found.from, found.to), found.isChanged]).toEqual([text, isChanged])
})
