import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, expect, it, vi } from 'vitest'
import { askProxyScript } from './proxyScript.ts'

/** What the script says, one time after the other. */
const answers = vi.hoisted((): Promise<string>[] => [])
vi.mock('#main/threads/restingThread.ts', () => ({
  createRestingThread: () => ({ ask: async (name: string) => name === 'isFree' || answers.shift(), stop() {} }),
}))
afterEach(() => vi.useRealTimers())

it('takes what a slow script has said last until it answers anew, but not in another network', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const late = Promise.withResolvers<string>()
  answers.push(Promise.resolve('DIRECT'), late.promise)
  const ask = (network = 'home') => askProxyScript(`data:,${network}`, 'https://web.example')
  expect(await ask()).toBe('DIRECT')
  vi.setSystemTime(Date.now() + 61_000)
  expect(await ask()).toBe('DIRECT')
  late.resolve('PROXY by.script:80')
  expect(await ask()).toBe('PROXY by.script:80')
  answers.push(wait(2500, 'PROXY at.work:80'))
  expect(await ask('work')).toBe('PROXY at.work:80')
})
