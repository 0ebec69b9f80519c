// @vitest-environment happy-dom
import Input from '@nuxt/ui/components/Input.vue'
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import AgentModeRecentSessionsList from './AgentModeRecentSessionsList.vue'

it('asks for more until there is a session, and for all of them during a search', async () => {
  const list = mount(AgentModeRecentSessionsList, {
    props: { isLoading: false, hasMore: true, isWelcomeMode: true },
    global: { mocks: { $t: String } },
    shallow: true,
  })
  // The count runs on through the whole test, and `emitted` has no entry before the first event,
  // hence the zero.
  const countRequests = () => list.emitted('loadMore')?.length ?? 0
  await list.setProps({ sessions: [] })
  expect(countRequests()).toBe(1)
  await list.setProps({ sessions: [{ sessionId: 'newest', cwd: '/blog' }] })
  // `hasMore` is still true here, so it is the session in the list that keeps the count at 1.
  expect(countRequests()).toBe(1)
  await list.getComponent(Input).setValue('o')
  expect(countRequests()).toBe(2)
})
