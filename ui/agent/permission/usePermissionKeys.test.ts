// @vitest-environment happy-dom
import type { ACPPermissionRequest } from '#shared/agents/sessionEvents.ts'
import { createPinia, setActivePinia } from 'pinia'
import { expect, it, onTestFinished, vi } from 'vitest'
import { effectScope, nextTick, reactive, ref, shallowRef } from 'vue'
import { useSplitPrompt } from '#ui/chat/session/splitState.ts'
import { usePermissionKeys } from './usePermissionKeys.ts'

const agent = reactive({ queuedPrompts: [] as string[] })
vi.mock('../session/useAgentModeStore.ts', () => ({ useAgentModeStore: () => agent }))

it('allows by Enter only what was not answered in words', async () => {
  setActivePinia(createPinia())
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  document.body.innerHTML = '<div id="chatSplit-split"><textarea></textarea></div>'
  const composer = document.querySelector('textarea')!
  composer.focus()
  const ask = (title: string) => ({ title, sessionId: 's', requestId: '0' }) as ACPPermissionRequest
  const request = shallowRef(ask('one'))
  const isInSight = ref(true)
  const answers: string[] = []
  /** As the split shows when its conversation opens. */
  function open() {
    const scope = effectScope()
    scope.run(() => usePermissionKeys('split', () => request.value, () => isInSight.value, keys => answers.push(`${request.value.title} ${keys}`) > 0))
    vi.advanceTimersByTime(600)
    return scope
  }
  const press = (key: string, held = {}) => composer.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...held }))

  const before = open()
  useSplitPrompt('split').value = 'No, do not do that'
  press('Enter')
  agent.queuedPrompts.push('No, do not do that')
  useSplitPrompt('split').value = ''
  press('Enter')
  press('Enter', { ctrlKey: true })
  before.stop()
  const after = open()
  onTestFinished(() => after.stop())
  press('Enter')
  expect(answers).toEqual([])
  press('Escape', { shiftKey: true })
  expect(answers).toEqual(['one ShiftEscape'])

  // An agent that has started anew counts its requests from the beginning, so this one has the id of the first.
  request.value = ask('two')
  await nextTick()
  // The page stands still meanwhile, and so draws no request.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 700)
  press('Enter')
  expect(answers).toHaveLength(1)
  clock.mockRestore()
  vi.advanceTimersByTime(600)
  useSplitPrompt('split').value = 'N'
  press('Enter')
  useSplitPrompt('split').value = ''
  press('Enter')
  expect(answers).toEqual(['one ShiftEscape', 'two Enter'])

  // Once the user has taken back the queued words, keys answer the request again.
  agent.queuedPrompts.push('Later')
  press('Enter')
  agent.queuedPrompts.length = 0
  press('Enter')
  expect(answers).toEqual(['one ShiftEscape', 'two Enter', 'two Enter'])

  // A comment on the changes, which hide the request, is an answer in words, too.
  isInSight.value = false
  await nextTick()
  vi.advanceTimersByTime(600)
  press('Enter')
  agent.queuedPrompts.push('Leave this line')
  isInSight.value = true
  await nextTick()
  vi.advanceTimersByTime(600)
  press('Enter')
  expect(answers).toHaveLength(3)
})
