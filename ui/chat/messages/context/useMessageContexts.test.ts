/*
 * Runs the composable on a reactive message with one kind of context, whose `load` is a mock. The
 * tests change the message's reference or toggle the kind, then look at what is shown. They cover
 * when data are read, how a failure is kept and cleared, and what happens to an answer that comes
 * too late.
 */
import type { MessageNode } from '../../tree/messageNode.ts'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, nextTick, reactive } from 'vue'
import { Result } from '#ui/core/result.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { useMessageContexts } from './useMessageContexts.ts'

const load = vi.fn()
const scope = effectScope()
let close: () => void
beforeEach(() => {
  load.mockReset()
  // Without `needsAttention` and `folding`, this kind begins closed and reads nothing until it is
  // opened.
  close = openRoomForTest({ messageContexts: [{ id: 'chunks', order: 1, title: '', icon: '', referenceOf: node => node.knowledgeStackChunksId, load, count: (_, data?: string[]) => data?.length, list: async () => ({}) }] })
})
afterEach(() => close())

function open(chunksId: string | null) {
  const node = reactive({ id: 'message', knowledgeStackChunksId: chunksId }) as MessageNode
  const { contexts, toggle, load: refresh } = scope.run(() => useMessageContexts(() => node))!
  // Looks the context up on each call, since every change makes a new object.
  const shown = () => contexts.value[0]
  return { node, shown, toggle: () => toggle(shown()!), refresh: () => refresh(shown()!.kind) }
}

it('reads what a growing reply refers to once it is opened, and only once', async () => {
  load.mockResolvedValue(Result.ok(['a', 'b']))
  const { node, shown, toggle } = open(null)
  expect(shown()).toBeUndefined()
  node.knowledgeStackChunksId = 'one'
  // The watcher has to run first, as it stores the state for the new reference.
  await nextTick()
  expect(shown()).toMatchObject({ isOpen: false, count: undefined })
  expect(load).not.toHaveBeenCalled()
  toggle()
  await vi.waitFor(() => expect(shown()).toMatchObject({ isOpen: true, count: 2, isLoading: false }))
  // Closing and opening again finds the data already there, so `load` is not called a second time.
  toggle()
  toggle()
  expect(load).toHaveBeenCalledOnce()
})

it('tells why reading failed, and forgets it when it works again', async () => {
  // The promise rejects instead of giving an error result, and must still end up as the shown
  // error.
  load.mockRejectedValueOnce(new Error('The disk is gone')).mockResolvedValue(Result.ok(['a']))
  const { shown, toggle, refresh } = open('one')
  toggle()
  await vi.waitFor(() => expect(shown()?.error?.message).toBe('The disk is gone'))
  await refresh()
  expect(shown()).toMatchObject({ error: undefined, count: 1 })
})

it('does not show what belongs to a reference that was replaced meanwhile', async () => {
  // Held back until the newer reference has been read.
  const late = Promise.withResolvers<Result<string[]>>()
  load.mockReturnValueOnce(late.promise).mockResolvedValue(Result.ok(['new']))
  const { node, shown, toggle } = open('old')
  toggle()
  node.knowledgeStackChunksId = 'new'
  await vi.waitFor(() => expect(shown()?.data).toEqual(['new']))
  late.resolve(Result.ok(['old', 'old']))
  // Gives the late answer time to arrive, so that it would show if it were taken.
  await nextTick()
  await nextTick()
  expect(shown()?.data).toEqual(['new'])
})
