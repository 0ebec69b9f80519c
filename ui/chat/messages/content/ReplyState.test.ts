// @vitest-environment happy-dom
import { mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { expect, it, onTestFinished } from 'vitest'
import { clearWaitingMessage, setWaitingMessage } from '#ui/core/conversations/waitingMessages.ts'
import ReplyState from './ReplyState.vue'

const text = { type: 'text', text: 'Let me look.' }
const call = { type: 'tool-call', toolCallId: 'a', toolName: 'look_up', input: {} }
/**
 * Has the same `toolCallId` as the call, so the two parts belong to one call.
 */
const answered = { ...call, output: 'sunny' }

// A row holds the expected key, the parts, the ending of a waiting message's key, and whether the
// reply is streaming, which is true unless given. The last row expects silence once streaming has
// ended, even with a message set.
it.each<[string, object[], string?, boolean?]>([
  ['waitingMessage.waiting', []],
  ['waitingMessage.startingTools', [], 'startingTools'],
  ['', [text]],
  ['waitingMessage.busy', [text], 'busy'],
  ['', [text, call]],
  ['', [call, answered, call]],
  ['', [call, answered]],
  ['waitingMessage.waiting', [text, answered, answered]],
  ['', [answered, text]],
  ['', [answered], 'busy', false],
])('says "%s" below %j', (expected, content, message, isStreaming = true) => {
  setActivePinia(createPinia())
  if (message)
    setWaitingMessage('reply', `waitingMessage.${message}`)
  onTestFinished(() => clearWaitingMessage('reply'))
  const node = { id: 'reply', chatSplitId: 'split', role: 'assistant', content, children: [], extras: { isStreaming } }
  // `$t` returns its key unchanged, so the rows can name keys.
  const state = mount(ReplyState, { props: { node: node as never }, global: { mocks: { $t: String } } })
  onTestFinished(() => state.unmount())
  // A missing status element counts as an empty text.
  expect(state.find('[role=status]').exists() ? state.get('[role=status]').text() : '').toBe(expected)
})
