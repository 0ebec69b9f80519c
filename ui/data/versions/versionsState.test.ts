import { expect, it } from 'vitest'
import { createVersionsState } from './versionsState.ts'

const list = (...ids: string[]) => ids.map(id => ({ id }))

it('moves to the newest version left when the shown one goes', () => {
  const state = createVersionsState()
  state.setCurrentVersion('2')
  expect(state.currentVersion.value).toBeNull()
  state.setVersions('p', list('3', '2', '1'))
  expect(state.currentVersion.value?.id).toBe('2')
  state.removeVersion('2')
  expect(state.currentVersionId.value).toBe('3')
  state.prependVersion('q', { id: '9' })
  state.removeVersion('9')
  expect(state.currentVersionId.value).toBeNull()
  state.removeVersion('gone')
  expect(state.getVersionsForEntity('p')).toEqual(list('3', '1'))
})

it('loads until the last of several loads has ended', () => {
  const { beginLoading, endLoading, isLoading } = createVersionsState()
  beginLoading()
  beginLoading()
  endLoading()
  expect(isLoading.value).toBe(true)
  endLoading()
  endLoading()
  beginLoading()
  expect(isLoading.value).toBe(true)
})
