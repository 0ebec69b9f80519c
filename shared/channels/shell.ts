import type { SuccessRecord } from './statusResult.ts'

export const APP_LIFECYCLE_IPC_CHANNELS = {
  BEFORE_QUIT: 'appLifecycle:beforeQuit',
  BEFORE_QUIT_ACK: 'appLifecycle:beforeQuitAck',
} as const

/** The program is used in one page at a time. */
export const ACTIVE_PAGE_CHANNELS = {
  TAKE: 'activePage:take',
  LOST: 'activePage:lost',
} as const

export interface WhoAmIInfo {
  name: string
  version: string
  /** As the runtime names it: "darwin", "win32", "linux". */
  os: string
  status: 'ok'
  type: 'local' | 'web'
  hostname: string
  port?: number
  appData: { logsPath?: string, dataPath?: string }
}

export interface OpenDialogOptions {
  title?: string
  properties?: ('openFile' | 'openDirectory' | 'multiSelections')[]
  filters?: { name: string, extensions: string[] }[]
  /** Where the choice of a folder begins. */
  folder?: string
}
export interface OpenDialogResult { canceled: boolean, filePaths: string[] }

/** What pages say that the desktop process shows in place of the system's dialogs. */
export const HOST_PAGE_TEXTS = ['region', 'regionHint', 'attach', 'open', 'parentFolder', 'folder', 'entries'] as const
export type HostPageTexts = Record<typeof HOST_PAGE_TEXTS[number] | 'cancel' | 'language', string>

export interface ShellRequests {
  /** Must be the first request: only the active page gets other answers. False while another page is active. */
  [ACTIVE_PAGE_CHANNELS.TAKE]: (options: { takesOver: boolean }) => boolean
  'getWhoAmI': () => WhoAmIInfo
  'openDialog': (method: 'showOpenDialog', options?: OpenDialogOptions) => OpenDialogResult
  'isDirectory': (path: string) => boolean
  'restartApp': () => void
  'clearConfigStore': () => SuccessRecord
  'updateWebSecuritySetting': (setting: { disabled: boolean }) => SuccessRecord
  'updateSpellcheckSetting': (setting: { enabled: boolean }) => SuccessRecord
  /** What holds for the window, whatever workspace is open. */
  'window:getSwitches': () => { isWebSecurityDisabled: boolean, isSpellcheckEnabled: boolean }
  'window:getAlwaysOnTop': () => boolean
  'window:setAlwaysOnTop': (setting: { enabled: boolean }) => SuccessRecord & { enabled: boolean }
  'globalShortcut:update': (accelerator?: string | null) => SuccessRecord
  'globalShortcut:getCurrent': () => string | null
  /** Links that ask for a window of their own open in the system's browser. */
  'window:openLink': (address: string) => void
  /** Deletes what pages have stored, apart from the entries in `storage`. */
  'window:forgetPages': (storage: Record<string, string>) => void
  'window:pathOfFile': (fileReference: string) => string
}

export interface ShellMessages {
  /** In the program's language. */
  setHostPageTexts: (texts: HostPageTexts) => void
  [APP_LIFECYCLE_IPC_CHANNELS.BEFORE_QUIT_ACK]: () => void
}

export interface ShellEvents {
  /** The program ends, or another page takes over: open work must be stored now. */
  [APP_LIFECYCLE_IPC_CHANNELS.BEFORE_QUIT]: undefined
  /** Another page is active now. */
  [ACTIVE_PAGE_CHANNELS.LOST]: undefined
  /** The system could not open a link of the page. */
  linkNotOpened: { address: string }
  /** The system has no file manager that could show it. */
  pathNotShown: { path: string }
  spellcheckSettingChanged: { enabled: boolean }
  /** The page's own side of the bridge raises it when the desktop process goes and comes back. */
  desktopConnectionChanged: {
    isOpen: boolean
    /** The program runs, but was started anew and asks for another key. */
    isRefused?: boolean
  }
}
