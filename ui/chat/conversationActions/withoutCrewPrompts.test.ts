/*
 * Checks on a chain of five messages that the two hidden ones are dropped and each answer hangs on
 * the nearest shown message above it: `Bob` moves from `hidden 2` to `Ada`, not up to `prompt`.
 */
import type { ConversationTextMessageRow } from '#ui/data/schema/schema.ts'
import { expect, it } from 'vitest'
import { withoutCrewPrompts } from './withoutCrewPrompts.ts'

it('lets each answer of a crew follow what was shown before it', () => {
  const message = (id: string, branchParentId: string | null) => ({ id, branchParentId, extras: { hiddenFromCrewContext: id.startsWith('hidden') } }) as unknown as ConversationTextMessageRow
  const chat = [message('prompt', null), message('hidden 1', 'prompt'), message('Ada', 'hidden 1'), message('hidden 2', 'Ada'), message('Bob', 'hidden 2')]
  expect(withoutCrewPrompts(chat).map(({ id, branchParentId }) => [id, branchParentId])).toEqual([['prompt', null], ['Ada', 'prompt'], ['Bob', 'Ada']])
})
