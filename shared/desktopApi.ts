import type { EventChannel, Events, MessageArgs, MessageChannel, RequestAnswer, RequestArgs, RequestChannel } from './channels/channels.ts'

/** The one object through which the page reaches the desktop process. The web build has none. */
export interface DesktopApi {
  on: <C extends EventChannel>(channel: C, listener: (event: unknown, payload: Events[C]) => void) => void
  off: <C extends EventChannel>(channel: C, listener?: (event: unknown, payload: Events[C]) => void) => void
  send: <C extends MessageChannel>(channel: C, ...args: MessageArgs<C>) => void
  sendAndReceive: <C extends RequestChannel>(channel: C, ...args: RequestArgs<C>) => Promise<RequestAnswer<C>>
  get: <C extends RequestChannel>(channel: C) => Promise<RequestAnswer<C>>
  isMac: boolean
  isWin: boolean
  isLin: boolean
  isPackaged: boolean
  isAppleSilicon: boolean
  isWinArm64: boolean
  isLinuxArm64: boolean
}

declare global {
  // eslint-disable-next-line vars-on-top
  var desktopApi: DesktopApi | undefined
}
