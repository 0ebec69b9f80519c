/*
 * Closing takes the callback out of the shared state before calling it, so a second round of
 * quitting finds nothing left to save.
 */
import { expect, it, vi } from 'vitest'
import { finishOpenWork } from '#ui/core/page/onBeforeQuit.ts'
import { useExpandableTextareaDialog } from './useExpandableTextareaDialog.ts'

it('hands back what was written when the program quits, once', async () => {
  const { state, open } = useExpandableTextareaDialog()
  const onSave = vi.fn()
  open({ value: 'old', onSave })
  state.value = 'new'
  await finishOpenWork()
  await finishOpenWork()
  expect(onSave.mock.calls).toEqual([['new']])
})
