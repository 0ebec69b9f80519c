/*
 * Checks that a selection falls back to the open item when a navigation is refused.
 */
import { expect, it } from 'vitest'
import { createApp, effectScope } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { useTreeSelection } from './useTreeSelection.ts'

it('selects the open item again when one stays on its page', async () => {
  const router = createRouter({ history: createMemoryHistory('/open'), routes: [{ path: '/:id', component: {} }] })
  // The app context lets the composable inject the router, and the scope owns its effects.
  const selectionKeys = createApp({}).use(router).runWithContext(() => effectScope().run(() => useTreeSelection(() => 'open'))!)
  // Returning false aborts the navigation; `push` then still resolves.
  router.beforeEach(to => to.path !== '/other')
  selectionKeys.value = { other: true }
  await router.push('/other')
  expect(selectionKeys.value).toEqual({ open: true })
})
