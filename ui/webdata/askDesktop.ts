import type { RequestAnswer, RequestArgs } from '#shared/channels/channels.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { generateId } from '#ui/core/generateId.ts'

/** What takes a while, and where the desktop process hears that nobody waits for it any more. */
const stopChannels = {
  'tools:getWebContent': 'tools:stopReading',
  'tools:getYouTubeInfo': 'tools:stopReading',
  'tools:search': 'tools:stopSearch',
  'rtd:braveSearch': 'tools:stopSearch',
} as const

/** Fails at once when the signal aborts, and ends the work in the desktop process. */
export async function askDesktop<C extends keyof typeof stopChannels>(channel: C, request: RequestArgs<C>[0], signal?: AbortSignal): Promise<RequestAnswer<C>> {
  signal?.throwIfAborted()
  const desktop = requireDesktopApi()
  const requestId = generateId()
  const { promise: stopped, reject } = Promise.withResolvers<never>()
  const stopChannel: 'tools:stopReading' | 'tools:stopSearch' = stopChannels[channel]
  const stop = () => {
    desktop.send(stopChannel, requestId)
    reject(signal!.reason)
  }
  signal?.addEventListener('abort', stop, { once: true })
  try {
    return await Promise.race([desktop.sendAndReceive(channel, ...[{ ...request, requestId }] as unknown as RequestArgs<C>), stopped])
  }
  finally {
    signal?.removeEventListener('abort', stop)
  }
}
