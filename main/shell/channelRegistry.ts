import type { EventChannel, Events, MessageArgs, MessageChannel, RequestAnswer, RequestArgs, RequestChannel } from '#shared/channels/channels.ts'

/** The page that sent a request or a message. */
export interface Caller {
  /** Sends an event to this page alone; dropped when the page is gone. */
  send: <C extends EventChannel>(channel: C, payload: Events[C]) => void
}

type Awaitable<T> = T | Promise<T>

/**
 * Routes what the page sends to the one handler of its channel. A handler's value, or the message
 * of what it throws, is the page's answer. A channel without a handler rejects.
 */
export interface ChannelRegistry {
  handle: <C extends RequestChannel>(channel: C, handler: (...args: RequestArgs<C>) => Awaitable<RequestAnswer<C>>) => void
  /** The same for handlers that must know which page asks. */
  handleFrom: <C extends RequestChannel>(channel: C, handler: (caller: Caller, ...args: RequestArgs<C>) => Awaitable<RequestAnswer<C>>) => void
  listen: <C extends MessageChannel>(channel: C, listener: (...args: MessageArgs<C>) => void) => void
  removeHandler: (channel: RequestChannel) => void
  removeListeners: (channel: MessageChannel) => void
}

/** Sends an event to the main window; dropped while there is none. */
export type NotifyToWindow = <C extends EventChannel>(channel: C, payload: Events[C]) => void

/** How an area of the desktop process plugs into the program. */
export interface DesktopArea {
  register: (channels: ChannelRegistry) => void
  unregister: (channels: ChannelRegistry) => void
  /** Runs once the window is open. */
  init?: () => Promise<void>
  /** Ends what the area started; a failure does not hold up the quit. */
  stop?: () => Promise<void>
}
