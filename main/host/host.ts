import type { HostPageTexts } from '#shared/channels/shell.ts'
import type { SystemProxy } from './systemProxy.ts'

/**
 * Everything that the program asks of the window system and the operating system.
 * Nothing outside this folder knows which browser or which tool answers.
 */
export interface Host {
  /** False on a server or in a container: the page is then opened by hand in any browser. */
  hasDisplay: boolean
  openWindow: (options: WindowOptions) => Promise<HostWindow>
  /**
   * Nothing when the data folder is ours now. When another running instance holds it, that one's
   * greeting; its `onSecondLaunch` then gets our arguments.
   */
  takeInstanceLock: (greeting: string) => Promise<string | undefined>
  /** Marks this version as one that works: from now on the program does not go back to an older one. */
  noteStart: () => Promise<void>
  onSecondLaunch: (listener: (args: string[]) => void) => void
  /** Addresses of a registered scheme, opened elsewhere in the system; `onSecondLaunch` does not get them as well. */
  onDeepLink: (listener: (address: string) => void) => void
  registerDeepLinks: (scheme: string) => Promise<boolean>
  displays: () => Promise<Display[]>
  showOpenDialog: (options: OpenDialogOptions) => Promise<OpenDialogResult>
  /** Texts for the pages that stand in for dialogs of the system. */
  setPageTexts: (texts: HostPageTexts) => void
  shortcuts: GlobalShortcuts
  /** Nothing when the system leaves the proxy to the environment. */
  resolveProxy: (address: string) => Promise<SystemProxy | undefined>
  encryption: StringEncryption
  openAddress: (address: string) => Promise<void>
  /** Answers the reason when it cannot be opened, else empty text. */
  openPath: (path: string) => Promise<string>
  revealPath: (path: string) => Promise<void>
  /** The next start deletes all that pages have left in our browsers, but for these entries of the window's storage. */
  forgetPages: (storage: Record<string, string>) => Promise<void>
  openHiddenPage: (options: HiddenPageOptions) => Promise<HiddenPage>
  screens: ScreenCapture
  /** Starts the program again once this process has ended; with a folder, the version that lies there. */
  relaunchAfterExit: (folder?: string) => void
  /** Leaves a start to the version in another folder, with all that was asked of this one. */
  handOver: (folder: string) => never
  stop: () => Promise<void>
}

export interface Rectangle { x: number, y: number, width: number, height: number }

export interface WindowOptions {
  address: string
  /** Put into the page before its own scripts, only in documents of the UI's own origin. */
  script: string
  width: number
  height: number
  /** Only some desktops keep to these two. */
  leastWidth?: number
  leastHeight?: number
  x?: number
  y?: number
  isMaximized?: boolean
  isAlwaysOnTop?: boolean
  /** How many times larger the page is drawn. */
  zoom?: number
  hasWebSecurity: boolean
  hasSpellCheck: boolean
  icon?: string
  /** Gets the web addresses for which the page wanted to leave its own or to open a window. */
  openLink: (address: string) => void
  /** Changes the response headers that the page gets; nothing: leave the response alone. */
  rewriteResponseHeaders?: (address: string, headers: HeaderEntry[]) => HeaderEntry[] | undefined
}

export interface HeaderEntry { name: string, value: string }

export interface WindowState {
  /** The bounds to which a maximised or minimised window returns. */
  normalBounds: Rectangle
  isMaximized: boolean
  isMinimized: boolean
  isFullScreen: boolean
}

export interface HostWindow {
  isOpen: () => boolean
  isAlwaysOnTop: () => boolean
  setAlwaysOnTop: (enabled: boolean) => Promise<boolean>
  isFocused: () => Promise<boolean>
  state: () => Promise<WindowState>
  minimize: () => Promise<void>
  maximize: () => Promise<void>
  restore: () => Promise<void>
  focus: () => Promise<void>
  toggleFullScreen: () => Promise<void>
  setZoom: (factor: number) => Promise<void>
  openDeveloperTools: () => Promise<void>
  reload: () => Promise<void>
  /**
   * Path on disk of a file that the page got from a drop or a picker; empty for one made in memory.
   * While it asks, the page holds the file in a global map: `globalThis.hostFiles.get(fileReference)`.
   */
  pathOfFile: (fileReference: string) => Promise<string>
  onStateChange: (listener: () => void) => void
  onClosed: (listener: () => void) => void
  close: () => Promise<void>
}

/** Its work area is what panels and bars leave free. */
export interface Display { workArea: Rectangle, isPrimary: boolean }

export interface OpenDialogOptions {
  title?: string
  properties?: ('openFile' | 'openDirectory' | 'multiSelections')[]
  filters?: { name: string, extensions: string[] }[]
  /** Where the choice of a folder begins; it must be there. */
  folder?: string
  /** Asks where a new file shall lie, and proposes this name for it. */
  saveAs?: string
}
export interface OpenDialogResult { canceled: boolean, filePaths: string[] }

/** "taken": another program or another shortcut of ours holds it. "impossible": this system cannot give it to anyone. */
export type ShortcutOutcome = 'registered' | 'taken' | 'impossible'

export interface GlobalShortcuts {
  register: (accelerator: string, action: () => void) => Promise<ShortcutOutcome>
  unregister: (accelerator: string) => Promise<void>
  unregisterAll: () => Promise<void>
}

/** May have to wait until the user unlocks the keyring. */
export interface StringEncryption {
  encrypt: (text: string) => Promise<Uint8Array>
  decrypt: (bytes: Uint8Array) => Promise<string>
  /** Ends all waiting for the keyring: its key then counts as missing. */
  stop: () => void
}

export interface HiddenPageOptions { userAgent?: string, width?: number, height?: number }

export interface HiddenPage {
  load: (address: string) => Promise<void>
  run: (script: string) => Promise<string>
  /** Opens the same address in a window, for a challenge that a person must answer. */
  show: () => Promise<void>
  close: () => Promise<void>
}

/** What macOS lets us see of other programs. */
export type ScreenAccess = 'granted' | 'denied' | 'not-determined' | 'unknown'

export interface ScreenImage {
  width: number
  height: number
  toPng: () => Promise<Uint8Array>
  toJpeg: () => Promise<Uint8Array>
  crop: (part: Rectangle) => Promise<ScreenImage>
}

export interface CaptureSource { id: string, label: string, isPrimary: boolean, capture: () => Promise<ScreenImage> }

export interface ScreenCapture {
  sources: (kind: 'screen' | 'window') => Promise<CaptureSource[]>
  /** Nothing on systems that need no permission. */
  access: () => Promise<ScreenAccess | undefined>
  openAccessSettings: () => Promise<void>
  /** The part of the picture that the user draws on it; nothing when they give up. */
  chooseRegion: (image: ScreenImage) => Promise<Rectangle | undefined>
}
