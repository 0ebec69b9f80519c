/*
 * Checks `useLeaving` by changing the route's path, the pending arrival and the workspace flag
 * around one open conversation with the id `old`.
 */
import { createPinia, setActivePinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { isSwitchingWorkspace } from '#ui/data/workspaces/isSwitchingWorkspace.ts'
import { useActiveTextConversationSession } from './activeTextConversationSession.ts'
import { useLeaving } from './useLeaving.ts'

/**
 * Vitest moves `vi.mock` above the imports, so the object it uses must be hoisted too. Tests
 * change its `path` in place.
 */
const route = vi.hoisted(() => ({ path: '' }))
vi.mock('vue-router', async original => ({ ...await original<object>(), useRoute: () => route }))

it('knows a conversation that still shows while the user is on the way to another one or to another workspace', () => {
  setActivePinia(createPinia())
  const session = useActiveTextConversationSession()
  session.activeConversation.id = 'old'
  const isLeaving = useLeaving('split')
  const isLeavingFor = (path: string) => {
    route.path = path
    return isLeaving()
  }

  // Never settles, so the next conversation stays on its way until `arrival` is cleared.
  session.arrival = new Promise(() => {})
  expect(isLeavingFor('/c/t/next')).toBe(true)
  expect(isLeavingFor('/c/t/old'), 'its own address, which it gets when it is first saved').toBe(false)
  expect(isLeavingFor('/c/t/new'), 'a new conversation, which opens at once').toBe(false)
  session.arrival = undefined
  expect(isLeavingFor('/c/t/next'), 'the next one could not be opened').toBe(false)
  // The flag alone decides here: nothing is arriving and the path is the conversation's own.
  isSwitchingWorkspace.value = true
  expect(isLeavingFor('/c/t/old'), 'another workspace opens').toBe(true)
})
