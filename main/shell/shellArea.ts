import type { DesktopArea, NotifyToWindow, RequestHandlers } from './channelRegistry.ts'
import type { ConfigStore } from './configStore.ts'
import type { DesktopLogger } from './log/desktopLogger.ts'
import type { MainWindow } from './mainWindow.ts'
import { stat } from 'node:fs/promises'
import { handleAll, removeAll } from './channelRegistry.ts'
import { whoAmI } from './whoAmI.ts'

interface ShellAreaOptions {
  store: ConfigStore
  log: Pick<DesktopLogger, 'error'>
  window: MainWindow
  notifyToWindow: NotifyToWindow
  openLink: (address: string) => Promise<void>
  restart: () => void
}

/** The switches and questions that the shell answers itself. */
export function createShellArea({ store, log, window, notifyToWindow, openLink, restart }: ShellAreaOptions): DesktopArea {
  const handlers: RequestHandlers = {
    'getWhoAmI': () => whoAmI('local'),
    'isDirectory': async function (path) {
      try {
        return (await stat(path)).isDirectory()
      }
      catch (error) {
        log.error('Error checking if path is directory:', error)
        return false
      }
    },
    'restartApp': restart,
    'clearConfigStore': () => {
      store.clear()
      return { success: true }
    },
    // Read when the window is made, so it takes effect after a restart.
    'updateWebSecuritySetting': ({ disabled }) => {
      store.set('webSecurityDisabled', disabled)
      return { success: true }
    },
    'updateSpellcheckSetting': ({ enabled }) => {
      store.set('spellcheckDisabled', !enabled)
      notifyToWindow('spellcheckSettingChanged', { enabled })
      return { success: true }
    },
    'window:getAlwaysOnTop': () => window.current()?.isAlwaysOnTop() ?? store.get('windowAlwaysOnTop', false),
    'window:setAlwaysOnTop': async function (setting) {
      const enabled = setting?.enabled === true
      store.set('windowAlwaysOnTop', enabled)
      await window.current()?.setAlwaysOnTop(enabled)
      return { success: true, enabled }
    },
    'window:openLink': openLink,
    'window:pathOfFile': fileReference => window.current()?.pathOfFile(fileReference) ?? '',
  }

  return {
    register: channels => handleAll(channels, handlers),
    unregister: channels => removeAll(channels, handlers),
  }
}
