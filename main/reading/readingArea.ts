/*
 * Connects the channels for pages and videos to their readers. Both kinds of request share one set
 * of reader threads, and each runs with a signal of its own, kept under its caller and request id,
 * so that it can be stopped singly.
 */
import type { DesktopArea } from '#main/shell/channelRegistry.ts'
import type { ReadingLog } from './webContent.ts'
import { createStoppableRequests } from '#main/shell/stoppableRequests.ts'
import { createReaderThreads } from './readerThreads.ts'
import { getWebContentInfo } from './webContent.ts'
import { getYouTubeInfo } from './youTubeInfo.ts'

/** Reads single pages and videos of the web. */
export function createReadingArea({ log }: { log: ReadingLog }): DesktopArea {
  const readers = createReaderThreads({ log })
  const requests = createStoppableRequests()

  return {
    register(channels) {
      channels.handleFrom('tools:getWebContent', (caller, request) =>
        requests.run(caller, request.requestId, signal => getWebContentInfo(request, { readers, log, signal })))
      channels.handleFrom('tools:getYouTubeInfo', (caller, request) =>
        requests.run(caller, request.requestId, signal => getYouTubeInfo(request, { readers, log, signal })))
      channels.listen('tools:stopReading', requests.stop)
    },
    async stop() {
      // The requests must end before the threads: one still loading its page could otherwise open
      // a new thread after `readers.stop` has gone through its list.
      requests.stopAll()
      await readers.stop()
    },
  }
}
