export const DESKTOP_NETWORK_CHANNELS = {
  REQUEST: 'desktopNetwork:request',
  UPLOAD: 'desktopNetwork:upload',
  ABORT: 'desktopNetwork:abort',
} as const

export interface DesktopNetworkRequest {
  requestId: string
  url: string
  method: string
  /** Lower-case names. An entry `_cache` gives the cache mode. */
  headers: Record<string, string>
  /** The whole body; absent when there is none, or when it was uploaded. */
  body?: string | Uint8Array
}

export interface DesktopNetworkResponseMeta {
  status: number
  statusText: string
  headers: [name: string, value: string][]
}

type ResponseChannel<Kind extends string> = `desktopNetwork:${Kind}:${string}`

export interface DesktopNetworkResponseChannels {
  chunk: ResponseChannel<'chunk'>
  done: ResponseChannel<'done'>
  error: ResponseChannel<'error'>
}

/** The three events that belong to one request. Both processes derive them here. */
export function createDesktopNetworkResponseChannels(requestId: string): DesktopNetworkResponseChannels {
  return {
    chunk: `desktopNetwork:chunk:${requestId}`,
    done: `desktopNetwork:done:${requestId}`,
    error: `desktopNetwork:error:${requestId}`,
  }
}

export interface NetworkRequests {
  /** Answers the address to which the body of the request with this id can be sent ahead of it. */
  [DESKTOP_NETWORK_CHANNELS.UPLOAD]: (payload: { requestId: string, size: number }) => string
  [DESKTOP_NETWORK_CHANNELS.REQUEST]: (request: DesktopNetworkRequest) => DesktopNetworkResponseMeta
}

export interface NetworkMessages {
  [DESKTOP_NETWORK_CHANNELS.ABORT]: (payload: { requestId: string }) => void
}

export interface NetworkEvents {
  /** The next piece of the body, never empty. */
  [chunk: ResponseChannel<'chunk'>]: { chunk: Uint8Array }
  [done: ResponseChannel<'done'>]: Record<string, never>
  [error: ResponseChannel<'error'>]: { message: string }
}
