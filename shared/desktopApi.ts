import type { AddressOverrides } from './addresses.ts'
import type { EventChannel, Events, MessageArgs, MessageChannel, RequestAnswer, RequestArgs, RequestChannel } from './channels/channels.ts'
import type { HalyxIpcResult, PairingRequests } from './channels/pairing.ts'
import type { SsoLoginPayload } from './channels/signIn.ts'

/** What the page knows of its machine from the start. */
export interface DesktopFlags {
  isMac: boolean
  isWin: boolean
  isLin: boolean
  isPackaged: boolean
  isAppleSilicon: boolean
  isWinArm64: boolean
  isLinuxArm64: boolean
  /** The program fetches newer versions of itself. */
  offersUpdates: boolean
  /** Where the outside services are served, if not at their usual place. */
  addresses: AddressOverrides
}

/** The value of an ok answer; a failed one is thrown as `HalyxClientError`. */
type PairingCall<C extends keyof PairingRequests> = (
  ...args: Parameters<PairingRequests[C]>
) => Promise<ReturnType<PairingRequests[C]> extends HalyxIpcResult<infer T> ? T : never>

export interface DesktopPairing {
  detect: PairingCall<'halyx:detectRuntime'>
  createPairingRequest: PairingCall<'halyx:createPairingRequest'>
  finishPairing: PairingCall<'halyx:finishPairing'>
  cancelPairing: PairingCall<'halyx:cancelPairing'>
  getAccessToken: PairingCall<'halyx:getAccessToken'>
  setAccessToken: PairingCall<'halyx:setAccessToken'>
  revokeAccessToken: PairingCall<'halyx:revokeAccessToken'>
  clearAccessToken: PairingCall<'halyx:clearAccessToken'>
}

/** The one object through which the page reaches the desktop process. The web build has none. */
export interface DesktopApi extends DesktopFlags {
  /** The page is in the program's own window, not in a browser that the user opened. */
  isOwnWindow: boolean
  /** A listener is subscribed once; subscribing it again moves it behind the others. */
  on: <C extends EventChannel>(channel: C, listener: (event: unknown, payload: Events[C]) => void) => void
  /** Without `listener` all listeners of the channel are removed, the bridge's own too. */
  off: <C extends EventChannel>(channel: C, listener?: (event: unknown, payload: Events[C]) => void) => void
  send: <C extends MessageChannel>(channel: C, ...args: MessageArgs<C>) => void
  sendAndReceive: <C extends RequestChannel>(channel: C, ...args: RequestArgs<C>) => Promise<RequestAnswer<C>>
  get: <C extends RequestChannel>(channel: C) => Promise<RequestAnswer<C>>
  openDialog: (...args: RequestArgs<'openDialog'>) => Promise<RequestAnswer<'openDialog'>>
  /** Empty for a file that has no path on disk. */
  getPathForFile: (file: File) => Promise<string>
  getKnowledgeStackDbPath: (stackId: string) => Promise<string>
  isDirectory: (path: string) => Promise<boolean>
  halyx: DesktopPairing
  doSsoLogin: (payload: SsoLoginPayload) => Promise<string>
  doSsoLogout: () => Promise<void>
  getSsoUser: () => Promise<null | undefined>
  getSsoAccessToken: () => Promise<null | undefined>
  onSsoStatusChanged: (callback: (status: unknown) => void) => void
}

declare global {
  // eslint-disable-next-line vars-on-top
  var desktopApi: DesktopApi | undefined
}
