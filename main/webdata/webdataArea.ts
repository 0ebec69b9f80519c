/*
 * Offers two kinds of search over channels: one reads a result page in a hidden browser page, the
 * other asks an API. Both run through the same registry under caller and request id, so one stop
 * channel serves both.
 */
import type { Host } from '#main/host/host.ts'
import type { DesktopArea } from '#main/shell/channelRegistry.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import { createStoppableRequests } from '#main/shell/stoppableRequests.ts'
import { braveApiRTD } from './braveSearch.ts'
import { searchRTD } from './searchPages.ts'

interface WebdataAreaOptions {
  openHiddenPage: Host['openHiddenPage']
  log: Pick<DesktopLogger, 'debug' | 'info' | 'warn' | 'error'>
}

/** Searches that the page cannot do itself. */
export function createWebdataArea({ openHiddenPage, log }: WebdataAreaOptions): DesktopArea {
  const requests = createStoppableRequests()

  return {
    register(channels) {
      channels.handleFrom('tools:search', (caller, request) =>
        requests.run(caller, request.requestId, signal => searchRTD(request, { openHiddenPage, log, signal })))
      channels.handleFrom('rtd:braveSearch', (caller, request) =>
        requests.run(caller, request.requestId, signal => braveApiRTD(request, { log, signal })))
      channels.listen('tools:stopSearch', requests.stop)
    },
    async stop() {
      // Ends searches through their signals: a page search closes its hidden page on abort, and
      // the API search has the signal joined to its time limit.
      requests.stopAll()
    },
  }
}
