import type { Caller } from '#main/shell/channelRegistry.ts'

/** A page that asks and reads no events. */
export const silentPage = (): Caller => ({ send: () => {}, drained: async () => {}, gone: new AbortController().signal })
