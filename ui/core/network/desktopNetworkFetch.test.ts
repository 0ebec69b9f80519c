/*
 * Runs the desktop-backed fetch against a played desktop process, without a network. Each test
 * passes a function that answers the request: it can return the head of a response, throw, or emit
 * stream events under the request's id. The fake keeps what was sent and which listeners remain,
 * so that aborts and cleaning up can be checked.
 */
import { describe, expect, it } from 'vitest'
import { createDesktopNetworkFetch } from './desktopNetworkFetch.ts'

type Listener = (event: unknown, payload: never) => void

/** A desktop process that answers as the test tells it. */
function playDesktop(answer: (request: Record<string, any>, emit: (kind: string, payload: unknown) => void) => unknown) {
  // Removing a listener leaves its set behind, perhaps empty, so the count below adds up the sizes
  // of the sets and not the channels.
  const listeners = new Map<string, Set<Listener>>()
  const sent: unknown[] = []
  const desktopApi = {
    on: (channel: string, listener: Listener) => listeners.set(channel, (listeners.get(channel) ?? new Set()).add(listener)),
    off: (channel: string, listener: Listener) => listeners.get(channel)?.delete(listener),
    send: (_: string, payload: unknown) => sent.push(payload),
    // Being async, it turns a throw inside the answer into a rejection. The request's id is part
    // of the channel name, so an emitted event reaches only the listeners of that request.
    sendAndReceive: async (_: string, request: Record<string, any>) => answer(request, (kind, payload) =>
      listeners.get(`desktopNetwork:${kind}:${request.requestId}`)?.forEach(listener => listener(undefined, payload as never))),
  }
  const listening = () => [...listeners.values()].reduce((count, set) => count + set.size, 0)
  const goAway = () => listeners.get('desktopConnectionChanged')?.forEach(listener => listener(undefined, { isOpen: false } as never))
  return { goAway, fetch: createDesktopNetworkFetch({ desktopApi: desktopApi as never }), sent, listening }
}

const ok = { status: 200, statusText: 'OK', headers: [['x-a', '1']] }

describe('requests through the desktop process', () => {
  it('keeps the pieces that come before the answer', async () => {
    const desktop = playDesktop((request, emit) => {
      // Sent while the request is still being answered: it would be lost if the listeners were
      // added only once the answer is there.
      emit('chunk', { chunk: new TextEncoder().encode('early ') })
      // The timer fires after the answer has been returned, so this piece and the end arrive later
      // than the head.
      setTimeout(() => {
        emit('chunk', { chunk: new TextEncoder().encode(request.body) })
        emit('done', {})
      })
      return ok
    })
    const response = await desktop.fetch('https://x.invalid/', { method: 'POST', body: 'body' })
    expect(response.headers.get('x-a')).toBe('1')
    expect(await response.text()).toBe('early body')
    expect(desktop.listening()).toBe(0)
  })

  it('tells the desktop process of an abort, once', async () => {
    const desktop = playDesktop(() => ok)
    const controller = new AbortController()
    const response = await desktop.fetch('https://x.invalid/', { signal: controller.signal })
    controller.abort()
    await expect(response.text()).rejects.toThrow('abort')
    // The one message is the abort itself; requests go through sendAndReceive and are not counted
    // here.
    expect(desktop.sent).toHaveLength(1)
    // The signal is already aborted, so this call rejects before it asks for anything, and the
    // count stays at one.
    await expect(desktop.fetch('https://x.invalid/', { signal: controller.signal })).rejects.toThrow('abort')
    expect(desktop.sent).toHaveLength(1)
  })

  it('rejects with the reason of a refused request, and fails a body that breaks off', async () => {
    const refusing = playDesktop(() => {
      throw new Error('no route')
    })
    await expect(refusing.fetch('https://x.invalid/')).rejects.toMatchObject({ name: 'TypeError', message: 'fetch failed', cause: { message: 'no route' } })
    const breaking = playDesktop((_, emit) => {
      // The payload has no message, so the general text is expected.
      setTimeout(() => emit('error', {}))
      return ok
    })
    await expect((await breaking.fetch('https://x.invalid/')).text()).rejects.toThrow('Desktop network request failed.')
    const leaving = playDesktop(() => ok)
    const unfinished = await leaving.fetch('https://x.invalid/')
    // No done event ever comes here; the lost connection alone must fail the body and remove the
    // listeners.
    leaving.goAway()
    await expect(unfinished.text()).rejects.toThrow('lost')
    expect(leaving.listening()).toBe(0)
  })
})
