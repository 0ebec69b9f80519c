import type { MessageArgs, MessageChannel, RequestAnswer, RequestArgs, RequestChannel } from '#shared/channels/channels.ts'
import { requireDesktopApi } from '../desktop.ts'
import { generateId } from '../generateId.ts'

/** A request that names itself. When the signal aborts it fails at once, and the desktop process is told on `stopChannel` that nobody waits any more. */
export async function requestStoppably<C extends RequestChannel, S extends MessageChannel>(
  channel: C,
  request: Omit<RequestArgs<C>[0] & object, 'requestId'>,
  stopChannel: S,
  signal?: AbortSignal,
): Promise<RequestAnswer<C>> {
  signal?.throwIfAborted()
  const desktop = requireDesktopApi()
  const requestId = generateId()
  const { promise: stopped, reject } = Promise.withResolvers<never>()
  const stop = () => {
    desktop.send(stopChannel, ...[requestId] as unknown as MessageArgs<S>)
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
