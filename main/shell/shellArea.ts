/*
 * Answers requests about the app's settings, its window, links and paths. Most handlers read or
 * write the config store; those for the window also turn to the current one, which may be missing.
 * `register` attaches them all to the channels it is given.
 */
import type { DesktopArea, NotifyToWindow, RequestHandlers } from './channelRegistry.ts'
import type { ConfigStore } from './configStore.ts'
import type { DesktopLogger } from './log/desktopLogger.ts'
import type { MainWindow } from './mainWindow.ts'
import { stat } from 'node:fs/promises'
import { handleAll } from './channelRegistry.ts'
import { whoAmI } from './whoAmI.ts'

interface ShellAreaOptions {
  store: ConfigStore
  log: Pick<DesktopLogger, 'error'>
  window: MainWindow
  notifyToWindow: NotifyToWindow
  openLink: (address: string) => Promise<void>
  restart: () => void
  /** The areas that work by the settings, too. */
  areas?: () => Pick<DesktopArea, 'resetSettings'>[]
}

/** The switches and questions that the shell answers itself. */
export function createShellArea({ store, log, window, notifyToWindow, openLink, restart, areas = () => [] }: ShellAreaOptions): DesktopArea {
  const handlers: RequestHandlers = {
    'getWhoAmI': () => whoAmI('local'),
    'isDirectory': async function (path) {
      try {
        return (await stat(path)).isDirectory()
      }
      catch (error) {
        // A path that does not exist ends here too: it is logged and counts as no directory.
        log.error('Error checking if path is directory:', error)
        return false
      }
    },
    'restartApp': restart,
    'clearConfigStore': async () => {
      // Each rejection is caught by itself, so one area that fails neither stops the others nor
      // keeps the store from being cleared afterwards.
      await Promise.all(areas().map(area => area.resetSettings?.().catch(error => log.error('A part of the program could not be reset:', error))))
      store.clear()
      return { success: true }
    },
    // The setting is read when the window is made, so a change takes effect after a restart.
    'updateWebSecuritySetting': ({ disabled }) => {
      store.set('webSecurityDisabled', disabled)
      return { success: true }
    },
    'updateSpellcheckSetting': ({ enabled }) => {
      // Stored the other way round: `enabled: false` becomes `spellcheckDisabled: true`. A missing
      // entry therefore means that spellcheck is on.
      store.set('spellcheckDisabled', !enabled)
      notifyToWindow('spellcheckSettingChanged', { enabled })
      return { success: true }
    },
    'window:getSwitches': () => ({
      isWebSecurityDisabled: store.get('webSecurityDisabled', false),
      isSpellcheckEnabled: !store.get('spellcheckDisabled', false),
    }),
    'window:getAlwaysOnTop': () => window.current()?.isAlwaysOnTop() ?? store.get('windowAlwaysOnTop', false),
    'window:setAlwaysOnTop': async function (setting) {
      // Only a real `true` switches it on; a missing setting or the text "true" switches it off.
      const enabled = setting?.enabled === true
      // Stored first, so the choice is kept even when there is no window to apply it to.
      store.set('windowAlwaysOnTop', enabled)
      await window.current()?.setAlwaysOnTop(enabled)
      return { success: true, enabled }
    },
    'window:openLink': openLink,
    'window:pathOfFile': fileReference => window.current()?.pathOfFile(fileReference) ?? '',
  }

  return {
    register: channels => handleAll(channels, handlers),
  }
}
