import type { BridgeSettings } from '#shared/bridgeSettings.ts'
import type { DesktopApi } from '#shared/desktopApi.ts'
import { BRIDGE_SOCKET_PATH } from '#shared/bridgeFrames.ts'
import { ACTIVE_PAGE_CHANNELS } from '#shared/channels/shell.ts'
import { askForPath } from './askForPath.ts'
import { silenceBrowserKeys } from './browserKeys.ts'
import { openConnection } from './connection.ts'
import { createEventListeners } from './eventListeners.ts'
import { sendLinksOutside } from './outsideLinks.ts'
import { createPageKey } from './pageKey.ts'
import { createPairing } from './pairing.ts'

/** Puts `desktopApi` into the page, before the page's own scripts run. */
export function startBridge({ flags, origin, key, isOwnWindow }: BridgeSettings) {
  // The window may wander to other sites, and frames may hold anything: neither gets the desktop.
  if (window.top !== window || (origin && location.origin !== origin) || globalThis.desktopApi)
    return

  const events = createEventListeners()
  const pageKey = key ? { current: () => key, accepted() {}, refused() {} } : createPageKey()
  const connection = openConnection({
    address: () => `//${location.host}${BRIDGE_SOCKET_PATH}?key=${encodeURIComponent(pageKey.current())}`,
    onEvent: events.emit,
    onAccepted: pageKey.accepted,
    onRefused: pageKey.refused,
  })
  const { request } = connection

  const api: DesktopApi = {
    on: (channel, listener) => events.add(channel, listener as () => void),
    off: (channel, listener) => events.remove(channel, listener as () => void),
    send: (channel, ...args) => connection.send(channel, args),
    sendAndReceive: (channel, ...args) => request(channel, args) as Promise<never>,
    get: channel => request(channel, []) as Promise<never>,
    ...flags,
    isOwnWindow,
    openDialog: (method, options) => api.sendAndReceive('openDialog', method, options),
    // Other browsers tell nobody where a file lies.
    getPathForFile: async file => isOwnWindow ? askForPath(file, reference => api.sendAndReceive('window:pathOfFile', reference)) : '',
    getKnowledgeStackDbPath: stackId => api.sendAndReceive('knowledgeStack:getDbPath', stackId),
    isDirectory: path => api.sendAndReceive('isDirectory', path),
    halyx: createPairing(request),
    doSsoLogin: payload => api.sendAndReceive('sso/login', payload),
    doSsoLogout: () => api.get('sso/logout'),
    getSsoUser: () => api.get('sso/getUser'),
    getSsoAccessToken: () => api.get('sso/getAccessToken'),
    onSsoStatusChanged: callback => api.on('sso-status-changed', (_, status) => callback(status)),
  }
  globalThis.desktopApi = api
  // Asks at once to be the active page, so that a page with a new key comes before those that waited for one. The UI asks again.
  api.sendAndReceive(ACTIVE_PAGE_CHANNELS.TAKE, { takesOver: false }).catch(() => {})

  sendLinksOutside({ isOwnWindow, openLink: isOwnWindow ? openWithSystem : address => window.open(address, '_blank', 'noopener') })
  if (isOwnWindow && flags.isPackaged)
    silenceBrowserKeys(flags)

  function openWithSystem(address: string) {
    // Without the desktop process the user still gets the address.
    api.sendAndReceive('window:openLink', address).catch(() => events.emit('linkNotOpened', { address }))
  }
}
