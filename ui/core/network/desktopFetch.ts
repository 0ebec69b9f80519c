import { logDebug } from '#ui/core/log/log.ts'
import { createDesktopNetworkFetch } from './desktopNetworkFetch.ts'

let shared: typeof fetch | undefined

/** The address without what may hold a key. */
function describeAddress(url: string): string {
  const { origin, pathname } = new URL(url)
  return origin + pathname
}

/** Our own page's addresses and the schemes that only the page knows stay in the page. */
function belongsToPage(url: string): boolean {
  const { protocol, origin } = new URL(url)
  return !/^https?:$/.test(protocol) || origin === globalThis.location?.origin
}

/** The `fetch` for other servers in the desktop program; nothing in the web build, where the page's own serves. */
export function getDesktopFetch(): typeof fetch | undefined {
  const { desktopApi } = globalThis
  if (!desktopApi || import.meta.env.VITE_DISABLE_DESKTOP_FETCH)
    return undefined
  if (!shared) {
    const desktopFetch = createDesktopNetworkFetch({ desktopApi })
    shared = async (input, init) => {
      const request = new Request(input, init)
      if (belongsToPage(request.url))
        return fetch(request)
      logDebug('[desktop-network] request', request.method, describeAddress(request.url))
      const response = await desktopFetch(request)
      logDebug('[desktop-network] response', response.status, response.statusText)
      return response
    }
  }
  return shared
}
