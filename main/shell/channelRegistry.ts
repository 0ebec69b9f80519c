import type { PackedValue } from '#shared/bridgeFrames.ts'
import type { EventChannel, Events, MessageArgs, MessageChannel, RequestAnswer, RequestArgs, RequestChannel } from '#shared/channels/channels.ts'

/** The page that sent a request or a message. */
export interface Caller {
  /** Sends an event to this page alone; dropped when the page is gone. */
  send: <C extends EventChannel>(channel: C, payload: Events[C]) => void
  /** Waits while the page is behind with what was sent to it. */
  drained: () => Promise<void>
  /** Aborts when the page is closed or loaded anew. */
  gone: AbortSignal
}

type Awaitable<T> = T | Promise<T>

export type RequestHandler<C extends RequestChannel> = (...args: RequestArgs<C>) => Awaitable<RequestAnswer<C> | PackedValue>
/** Handlers by channel, for an area that registers many at once. */
export type RequestHandlers = { [C in RequestChannel]?: RequestHandler<C> }

/**
 * Routes what the page sends to the one handler of its channel. A handler's value, or the message
 * of what it throws, is the page's answer. A channel without a handler rejects.
 */
export interface ChannelRegistry {
  handle: <C extends RequestChannel>(channel: C, handler: RequestHandler<C>) => void
  /** The same for handlers that must know which page asks. */
  handleFrom: <C extends RequestChannel>(channel: C, handler: (caller: Caller, ...args: RequestArgs<C>) => Awaitable<RequestAnswer<C> | PackedValue>) => void
  listen: <C extends MessageChannel>(channel: C, listener: (...args: MessageArgs<C>) => void) => void
}

/** Sends an event to the main window; dropped while there is none. */
export type NotifyToWindow = <C extends EventChannel>(channel: C, payload: Events[C]) => void

/** How an area of the desktop process plugs into the program. */
export interface DesktopArea {
  register: (channels: ChannelRegistry) => void
  /** Runs once the window is open. */
  init?: () => Promise<void>
  /** Closes what the area holds open of a workspace, whose files are about to be renamed, moved or deleted. */
  releaseWorkspace?: (slug: string) => Promise<void>
  /** Renames what the area keeps elsewhere by the workspace's slug. */
  renameWorkspace?: (slug: string, newSlug: string) => Promise<void>
  /** Deletes the same, once the workspace is gone. */
  forgetWorkspace?: (slug: string) => Promise<void>
  /** The folders that the area keeps for a workspace outside its own one, by their names in archives. With `userDataPath` those of another installation. */
  foldersOfWorkspace?: (slug: string, databasePath: string, userDataPath?: string) => Record<string, string>
  /** All such folders, also of what belongs to no workspace any more: it goes into backups of all data. */
  foldersOfAll?: () => Record<string, string>
  /** For folders whose files still hold what was deleted: the module whose `copyCleaned` copies them without it, in a thread. */
  cleanerOfFolder?: (name: string) => URL | undefined
  /** Where a folder of an archive belongs; nothing when it is not the area's. */
  placeOfFolder?: (slug: string, name: string) => string | undefined
  /** The same of a folder that all workspaces share: a workspace that is imported adds to it what is missing there. */
  sharedFolder?: (name: string) => string | undefined
  /**
   * Ends and forgets what the area keeps of the user elsewhere. Runs when all data are cleared, once the
   * databases are gone. Data that nobody can make again must be among `foldersOfWorkspace`, or no backup
   * holds them.
   */
  clearData?: () => Promise<void>
  /** Ends what would go on with settings that are about to be emptied. */
  resetSettings?: () => Promise<void>
  /** Ends what the area started; a failure does not hold up the quit. */
  stop?: () => Promise<void>
}

/** The side of the registry that the bridge calls with what a page sent. */
export interface ChannelRouter {
  /** The handler's value or promise; throws when the channel has no handler. */
  answer: (caller: Caller, channel: string, args: unknown[]) => unknown
  deliver: (caller: Caller, channel: string, args: unknown[]) => void
}

export function handleAll(channels: ChannelRegistry, handlers: RequestHandlers) {
  for (const [channel, handler] of Object.entries(handlers))
    channels.handle(channel as RequestChannel, handler as RequestHandler<RequestChannel>)
}

/** An area that cannot start does not keep the others from starting. */
export async function initAreas(areas: Pick<DesktopArea, 'init'>[], log: { error: (...details: unknown[]) => void }): Promise<void> {
  await Promise.all(areas.map(area => area.init?.().catch(error => log.error('A part of the program could not start:', error))))
}

export function createChannelRegistry(): ChannelRegistry & ChannelRouter & { close: () => void } {
  // Arguments were checked where the page made the call; here only names and functions matter.
  const handlers = new Map<string, (caller: Caller, ...args: any[]) => unknown>()
  const listeners = new Map<string, ((...args: any[]) => void)[]>()

  function addHandler(channel: string, handler: (caller: Caller, ...args: any[]) => unknown) {
    if (handlers.has(channel))
      throw new Error(`The channel "${channel}" has a handler already`)
    handlers.set(channel, handler)
  }

  return {
    handle: (channel, handler) => addHandler(channel, (_caller, ...args) => handler(...args as Parameters<typeof handler>)),
    handleFrom: addHandler,
    listen(channel, listener) {
      listeners.set(channel, [...listeners.get(channel) ?? [], listener])
    },
    answer(caller, channel, args) {
      const handler = handlers.get(channel)
      if (!handler)
        throw new Error(`No handler registered for "${channel}"`)
      return handler(caller, ...args)
    },
    deliver(_caller, channel, args) {
      for (const listener of listeners.get(channel) ?? [])
        listener(...args)
    },
    /** From now on no channel has a handler. */
    close() {
      handlers.clear()
      listeners.clear()
    },
  }
}
