import { expect, it, vi } from 'vitest'
import { withPermissionHint } from './localNetworkPermission.ts'

it.each([
  ['http://localhost:11434/v1', { 'loopback-network': 'prompt' }, true],
  ['http://[::1]:11434', { 'loopback-network': 'denied' }, true],
  ['http://192.168.1.4:1234', { 'loopback-network': 'granted', 'local-network': 'denied' }, true],
  ['http://localhost:11434/v1', { 'loopback-network': 'granted' }, false],
  ['https://api.openai.com', { 'local-network': 'denied' }, false],
  ['http://localhost:11434/v1', {}, false],
])('names the browser\'s question for %s when it answers %j: %s', async (address, states: Record<string, string>, isNamed) => {
  // A name without a state rejects, as in a browser that does not know it; the message then stays
  // as it was.
  vi.stubGlobal('navigator', { permissions: { query: async ({ name }: { name: string }) => states[name] ? { state: states[name] } : Promise.reject(new TypeError('Unknown name')) } })
  expect((await withPermissionHint('No answer.', address)).startsWith('No answer. Your browser')).toBe(isNamed)
})
