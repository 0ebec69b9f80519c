import type { Host } from '#main/host/host.ts'
import type { NotifyToWindow } from './channelRegistry.ts'
import type { DesktopLogger } from './log/desktopLogger.ts'

interface OutsideLinksOptions {
  openAddress: Host['openAddress']
  notifyToWindow: NotifyToWindow
  log: Pick<DesktopLogger, 'warn'>
}

/** Opens web and mail addresses in the system's own programs. When it has none, the page tells the user. */
export function createLinkOpener({ openAddress, notifyToWindow, log }: OutsideLinksOptions) {
  return async function openLink(address: string): Promise<void> {
    if (!/^(?:https?|mailto):$/.test(URL.parse(address)?.protocol ?? ''))
      return
    try {
      await openAddress(address)
    }
    catch (error) {
      log.warn('A link could not be opened:', (error as Error).message)
      notifyToWindow('linkNotOpened', { address })
    }
  }
}
