import { logDebug } from '../log/log.ts'
import { createDesktopNetworkFetch } from './desktopNetworkFetch.ts'

let shared: typeof fetch | undefined

/** The address without what may hold a key. */
const describeAddress = ({ origin, pathname }: URL) => origin + pathname

/** Our own page's addresses and the schemes that only the page knows stay in the page. */
const belongsToPage = ({ protocol, origin }: URL) => !/^https?:$/.test(protocol) || origin === globalThis.location?.origin

/** The `fetch` for other servers in the desktop program; nothing in the web build, where the page's own serves. */
export function getDesktopFetch(): typeof fetch | undefined {
  const { desktopApi } = globalThis
  if (!desktopApi || import.meta.env.VITE_DISABLE_DESKTOP_FETCH)
    return undefined
  if (!shared) {
    const desktopFetch = createDesktopNetworkFetch({ desktopApi })
    shared = async (input, init) => {
      const url = new URL(input instanceof Request ? input.url : input, globalThis.location?.href)
      if (belongsToPage(url))
        return fetch(input, init)
      logDebug('[desktop-network] request', describeAddress(url))
      const response = await desktopFetch(input, init)
      logDebug('[desktop-network] response', response.status, response.statusText)
      return response
    }
  }
  return shared
}
