import type { Caller } from './channelRegistry.ts'

/** A page for tests, which asks and reads no events. */
export const silentPage = (): Caller => ({ send: () => {}, drained: async () => {}, gone: new AbortController().signal })
