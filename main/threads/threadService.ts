import type { NotifyToWindow } from '#main/shell/channelRegistry.ts'
import type { ThreadLogLevel } from './threadMessages.ts'

export type ThreadLog = Record<ThreadLogLevel, (...args: unknown[]) => void>

/** What a thread's module gets for its `createService`. */
export interface ThreadSurroundings<Settings = undefined> {
  settings: Settings
  log: ThreadLog
  notifyToWindow: NotifyToWindow
}

type Awaitable<T> = T | Promise<T>

/**
 * What `createService` answers: the functions or channels by name, and `stop`, which runs before the thread ends.
 * Bytes of a megabyte and more are moved to the caller: the service has them no longer.
 */
export type ThreadService<Functions> = {
  [Name in keyof Functions]: Functions[Name] extends (...args: infer Args) => infer Answer ? (...args: Args) => Awaitable<Awaited<Answer>> : never
} & { stop?: () => Awaitable<void> }
