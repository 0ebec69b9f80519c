import type { RequestAnswer, RequestArgs } from '#shared/channels/channels.ts'
import { requestStoppably } from '#ui/core/stoppableRequest.ts'

/** What takes a while, and where the desktop process hears that nobody waits for it any more. */
const stopChannels = {
  'tools:getWebContent': 'tools:stopReading',
  'tools:getYouTubeInfo': 'tools:stopReading',
  'tools:search': 'tools:stopSearch',
  'rtd:braveSearch': 'tools:stopSearch',
} as const

/** Fails at once when the signal aborts, and ends the work in the desktop process. */
export function askDesktop<C extends keyof typeof stopChannels>(channel: C, request: RequestArgs<C>[0], signal?: AbortSignal): Promise<RequestAnswer<C>> {
  return requestStoppably(channel, request, stopChannels[channel], signal)
}
