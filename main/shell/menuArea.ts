/*
 * Answers the page's menu requests: it hands out the template and carries out the roles and
 * commands that come back by name. Commands that change the page itself return to it as
 * notifications, while roles act on the window or the program. The window is looked up at each
 * call, because it may have been closed or replaced since the menu was built.
 */
import type { MenuRole, MenuTemplate } from '#shared/channels/menu.ts'
import type { DesktopArea, NotifyToWindow, RequestHandlers } from './channelRegistry.ts'
import type { MainWindow } from './mainWindow.ts'
import type { MenuCommandId } from './menuTemplate.ts'
import { addressOf } from '#shared/addresses.ts'
import { handleAll } from './channelRegistry.ts'

interface MenuAreaOptions {
  template: MenuTemplate
  window: MainWindow
  notifyToWindow: NotifyToWindow
  openLink: (address: string) => Promise<void>
  quit: () => void
}

/** Gives the page its menu bar and does what the page cannot do itself. */
export function createMenuArea({ template, window, notifyToWindow, openLink, quit }: MenuAreaOptions): DesktopArea {
  // The Record type demands an entry for every id in `MenuCommandId`, so a new command without an
  // action does not compile.
  const commands: Record<MenuCommandId, () => void | Promise<void>> = {
    'mode:normal': () => notifyToWindow('onRequestModeChange', { mode: 'normal' }),
    'mode:zen': () => notifyToWindow('onRequestModeChange', { mode: 'zen' }),
    'mode:focus': () => notifyToWindow('onRequestModeChange', { mode: 'focus' }),
    'fontSize:increase': () => notifyToWindow('onRequestFontAdjustment', { action: 'increase' }),
    'fontSize:decrease': () => notifyToWindow('onRequestFontAdjustment', { action: 'decrease' }),
    'fontSize:reset': () => notifyToWindow('onRequestFontAdjustment', { action: 'reset' }),
    'openDocumentation': () => {
      // Going through URL keeps a query that the configured address may already have.
      const address = new URL(addressOf('documentation'))
      address.searchParams.set('ref', 'app_help')
      return openLink(address.href)
    },
  }

  // Partial on purpose: a role without an entry, such as `copy`, does nothing when it arrives
  // here.
  const roles: { [Role in MenuRole]?: () => void | Promise<void> } = {
    quit,
    close: () => window.current()?.close(),
    minimize: () => window.current()?.minimize(),
    async zoom() {
      const current = window.current()
      if (!current)
        return
      // Works as a switch: a maximized window goes back to its former size, any other is
      // maximized.
      await ((await current.state()).isMaximized ? current.restore() : current.maximize())
    },
    resetZoom: window.resetZoom,
    zoomIn: window.zoomIn,
    zoomOut: window.zoomOut,
    togglefullscreen: () => window.current()?.toggleFullScreen(),
    reload: () => window.current()?.reload(),
    forceReload: () => window.current()?.reload(),
    toggleDevTools: () => window.current()?.openDeveloperTools(),
  }

  const handlers: RequestHandlers = {
    'menu:getTemplate': () => template,
    'menu:runRole': role => roles[role]?.(),
    'menu:runCommand': id => commands[id as MenuCommandId]?.(),
  }
  return {
    register: channels => handleAll(channels, handlers),
  }
}
