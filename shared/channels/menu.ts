/** Usual commands that the page or the window carries out itself. */
export type MenuRole
  = | 'about' | 'services' | 'hide' | 'hideothers' | 'quit' | 'close'
    | 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'pasteAndMatchStyle' | 'delete' | 'selectAll'
    | 'startSpeaking' | 'stopSpeaking'
    | 'reload' | 'forceReload' | 'toggleDevTools' | 'resetZoom' | 'zoomIn' | 'zoomOut' | 'togglefullscreen'
    | 'minimize' | 'zoom' | 'front'

export type MenuItem
  = | { kind: 'separator' }
    | { kind: 'role', role: MenuRole, accelerator?: string }
    /** Sent back with `menu:runCommand` when it is chosen. */
    | { kind: 'command', id: string, label: string, accelerator?: string }
    | { kind: 'submenu', label: string, items: MenuItem[] }

export interface Menu {
  /** The Help menu has the role and takes its label from the page. */
  label?: string
  role?: 'help'
  items: MenuItem[]
}

export type MenuTemplate = Menu[]

export interface MenuRequests {
  /** The menu bar, top to bottom; the page draws it. */
  'menu:getTemplate': () => MenuTemplate
  /** Roles that a page cannot carry out itself: window, zoom, developer tools, quit. */
  'menu:runRole': (role: MenuRole) => void
  'menu:runCommand': (id: string) => void
}

export type DisplayMode = 'normal' | 'zen' | 'focus'

export interface MenuEvents {
  onRequestModeChange: { mode: DisplayMode }
  onRequestFontAdjustment: { action: 'increase' | 'decrease' | 'reset' }
}
