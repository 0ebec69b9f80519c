import type { DesktopFlags } from './desktopApi.ts'

/** Under this name a page in any browser stores the key with which it reaches the desktop process. */
export const PAGE_KEY_NAME = 'zidezarezi-key'

/** What the desktop process writes into the bridge script that it gives to a page. */
export interface BridgeSettings {
  flags: DesktopFlags
  /** The program's own window, not a browser that the user opened. */
  isOwnWindow: boolean
  /** The only origin whose pages get the bridge; absent when only our own pages load the script. */
  origin?: string
  /** Absent in other browsers, whose pages take the key from their address. */
  key?: string
}
