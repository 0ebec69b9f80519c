/*
 * Checks that a new split receives the unsent text of the split that has the user's attention,
 * even if that one is not its neighbour.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { startChatWorld } from '#test/chatWorld.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useSplitPrompt } from '#ui/chat/session/splitState.ts'
import { attendTo } from '#ui/core/page/attention.ts'
import { useOpeningPrompt } from './useOpeningPrompt.ts'

it('takes over into a new split what is written where the user is, also when others stand between', async () => {
  onTestFinished((await startChatWorld()).stop)
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const session = useActiveTextConversationSession()
  session.startTransientConversation({})
  const first = session.availableSplits[0]!.id
  const second = (await session.addNewSplit()).id
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  // Outside a component the mount hook only warns and does not run, which leaves the watchers to
  // be tested.
  scope.run(() => [first, second].forEach(id => useOpeningPrompt(id, ref(false))))
  useSplitPrompt(first).value = 'Tidy up'
  attendTo(first)
  expect(session.promptHolds.get((await session.addNewSplit()).id)).toBe('Tidy up')
  attendTo(second)
  // The first split still holds its text, but attention is now on the second, which has none to
  // pass on.
  expect(session.promptHolds.get((await session.addNewSplit()).id)).toBeUndefined()
})
