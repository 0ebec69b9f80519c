import type { BridgeSettings } from '#shared/bridgeSettings.ts'
import type { DesktopApi } from '#shared/desktopApi.ts'
import { BRIDGE_SOCKET_PATH } from '#shared/bridgeFrames.ts'
import { openConnection } from './connection.ts'
import { createEventListeners } from './eventListeners.ts'
import { askForPath } from './heldFiles.ts'
import { sendLinksOutside } from './outsideLinks.ts'
import { createPairing } from './pairing.ts'

/** Puts `desktopApi` into the page, before the page's own scripts run. */
export function startBridge({ flags, origin, key, hasSpellCheck, isOwnWindow }: BridgeSettings) {
  // The window may wander to other sites, and frames may hold anything: neither gets the desktop.
  if (window.top !== window || (origin && location.origin !== origin) || globalThis.desktopApi)
    return

  const events = createEventListeners()
  const query = key ? `?key=${encodeURIComponent(key)}` : ''
  const connection = openConnection({ address: `ws://${location.host}${BRIDGE_SOCKET_PATH}${query}`, onEvent: events.emit })
  const { request } = connection

  const api: DesktopApi = {
    on: (channel, listener) => events.add(channel, listener as () => void),
    off: (channel, listener) => events.remove(channel, listener as () => void),
    send: (channel, ...args) => connection.send(channel, args),
    sendAndReceive: (channel, ...args) => request(channel, args) as Promise<never>,
    get: channel => request(channel, []) as Promise<never>,
    ...flags,
    openDialog: (method, options) => api.sendAndReceive('openDialog', method, options),
    // Other browsers tell nobody where a file lies.
    getPathForFile: async file => isOwnWindow ? askForPath(file, reference => api.sendAndReceive('window:pathOfFile', reference)) : '',
    getKnowledgeStackDbPath: stackId => request('knowledgeStack:getDbPath', [stackId]) as Promise<string>,
    isDirectory: path => api.sendAndReceive('isDirectory', path),
    halyx: createPairing(request),
    doSsoLogin: payload => api.sendAndReceive('sso/login', payload),
    doSsoLogout: () => api.get('sso/logout'),
    getSsoUser: () => api.get('sso/getUser'),
    getSsoAccessToken: () => api.get('sso/getAccessToken'),
    onSsoStatusChanged: callback => api.on('sso-status-changed', (_, status) => callback(status)),
  }
  globalThis.desktopApi = api

  api.on('spellcheckSettingChanged', (_, { enabled }) => setSpellCheck(enabled))
  if (!hasSpellCheck)
    document.addEventListener('DOMContentLoaded', () => setSpellCheck(false))
  if (isOwnWindow)
    sendLinksOutside(address => void api.sendAndReceive('window:openLink', address))
  else
    hideKey()
}

function setSpellCheck(enabled: boolean) {
  if (enabled)
    document.documentElement.removeAttribute('spellcheck')
  else
    document.documentElement.spellcheck = false
}

/** The key has done its work with this page; it need not stay in the address and the history. */
function hideKey() {
  const address = new URL(location.href)
  if (!address.searchParams.has('key'))
    return
  address.searchParams.delete('key')
  history.replaceState(history.state, '', address)
}
