/*
 * Checks the lists and the loading count of createVersionsState through the functions it returns.
 */
import { expect, it } from 'vitest'
import { createVersionsState } from './versionsState.ts'

it('changes a version in the list that holds it', () => {
  const state = createVersionsState<{ id: string, text?: string }>()
  state.setVersions('p', [{ id: '2' }, { id: '1' }])
  state.setVersions('q', [])
  state.prependVersion('p', { id: '3' })
  state.replaceVersion('2', { id: '2', text: 'new' })
  state.removeVersion('1')
  // An id that no list holds must change nothing.
  state.removeVersion('gone')
  expect(state.getVersionsForEntity('p')).toEqual([{ id: '3' }, { id: '2', text: 'new' }])
  expect(state.getVersionsForEntity('q')).toEqual([])
})

it('loads until the last of several loads has ended', () => {
  const { beginLoading, endLoading, isLoading } = createVersionsState()
  beginLoading()
  beginLoading()
  endLoading()
  expect(isLoading.value).toBe(true)
  endLoading()
  // One end too many: if the count fell to -1, the next begin would only bring it to 0.
  endLoading()
  beginLoading()
  expect(isLoading.value).toBe(true)
})
