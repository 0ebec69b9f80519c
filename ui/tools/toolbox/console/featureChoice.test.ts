// @vitest-environment happy-dom
import type { ConsoleTool, ToolConsole } from './toolConsole.ts'
import { shallowMount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { shallowRef } from 'vue'
import FeatureChoice from './FeatureChoice.vue'

const tool: ConsoleTool = { toolId: 'files', name: 'Files', config: { command: 'node' } }

// The component offers `read` and `write`. In the first case `old` drops out beside `read`; in the
// second, dropping it would leave an empty choice, which would mean no restriction, so it stays.
it.each([
  ['forgets a feature that the server no longer offers', ['read', 'old'], ['read']],
  ['does not allow everything when none of them is offered any more', ['old'], ['old']],
])('%s', (_, before, after) => {
  // Starts as the given choice, so a component that emits nothing leaves it as it was.
  let chosen = before
  const session = { features: shallowRef(['read', 'write'].map(name => ({ name, properties: [] }))) } as unknown as ToolConsole
  shallowMount(FeatureChoice, { props: { tool, session, 'modelValue': chosen, 'onUpdate:modelValue': (names: string[]) => void (chosen = names) }, global: { mocks: { $t: (key: string) => key } } })
  expect(chosen).toEqual(after)
})
