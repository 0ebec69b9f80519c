import type { RequestAnswer, RequestArgs } from '#shared/channels/channels.ts'
import { requestStoppably } from '#ui/core/system/stoppableRequest.ts'
import { askCompanion } from '#ui/data/tools/companion.ts'

/** Requests that take a while, each with the channel that stops it. */
const stopChannels = {
  'tools:getWebContent': 'tools:stopReading',
  'tools:getYouTubeInfo': 'tools:stopReading',
  'tools:search': 'tools:stopSearch',
  'rtd:braveSearch': 'tools:stopSearch',
} as const

type Channel = keyof typeof stopChannels

/** Where the companion of the web build answers the same. */
const companionPaths: Partial<Record<Channel, (request: Record<string, unknown>) => string>> = {
  'tools:getWebContent': () => 'web-content',
  'tools:getYouTubeInfo': ({ vid }) => `yt/${encodeURIComponent(String(vid))}`,
  'tools:search': () => 'rtd',
}

/** An address holds only texts: members of a record stand beside all others. */
function textsIn(request: object): [name: string, text: string][] {
  return Object.entries(request).flatMap(([name, value]): [string, string][] => {
    if (typeof value === 'object')
      return textsIn(value ?? {})
    return value === undefined ? [] : [[name, String(value)]]
  })
}

/** Fails at once when the signal aborts, and ends the work in the desktop process. */
export function askDesktop<C extends Channel>(channel: C, request: RequestArgs<C>[0], signal?: AbortSignal): Promise<RequestAnswer<C>> {
  const path = companionPaths[channel]
  if (globalThis.desktopApi || !path)
    return requestStoppably(channel, request, stopChannels[channel], signal)
  return askCompanion(path(request as Record<string, unknown>), { method: 'GET', query: Object.fromEntries(textsIn(request)), signal })
}
