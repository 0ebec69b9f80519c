import type { GlobalShortcuts } from '#main/host/host.ts'
import type { SuccessRecord } from '#shared/channels/statusResult.ts'
import type { DesktopArea } from './channelRegistry.ts'
import type { ConfigStore } from './configStore.ts'
import type { DesktopLogger } from './log/desktopLogger.ts'

const STORE_KEY = 'globalToggleShortcut'

interface GlobalShortcutOptions {
  shortcuts: GlobalShortcuts
  store: ConfigStore
  log: Pick<DesktopLogger, 'debug' | 'info' | 'error'>
  toggleWindow: () => void
}

/** The one key combination that shows or hides the window from anywhere in the system. */
export function createGlobalShortcutArea({ shortcuts, store, log, toggleWindow }: GlobalShortcutOptions): DesktopArea & { registerStored: () => Promise<boolean> } {
  let current: string | undefined

  async function release() {
    const previous = current
    current = undefined
    if (previous)
      await shortcuts.unregister(previous)
    return previous
  }

  async function take(accelerator: string): Promise<boolean> {
    const taken = await shortcuts.register(accelerator, toggleWindow)
    if (taken)
      current = accelerator
    return taken
  }

  async function registerStored(): Promise<boolean> {
    const accelerator = store.get(STORE_KEY, '')
    await release()
    if (!accelerator) {
      log.debug('No global shortcut configured; skipping registration')
      return true
    }
    const taken = await take(accelerator)
    if (taken)
      log.info(`Global shortcut ${accelerator} registered successfully`)
    else
      log.error(`Global shortcut registration failed for ${accelerator}`)
    return taken
  }

  async function update(accelerator?: string | null): Promise<SuccessRecord> {
    const previous = await release()
    if (!accelerator) {
      store.delete(STORE_KEY)
      log.info('Global shortcut cleared')
      return { success: true }
    }
    if (!await take(accelerator)) {
      log.error(`Failed to register global shortcut: ${accelerator}`)
      if (previous)
        await take(previous)
      return { success: false, error: 'Shortcut already in use by another application' }
    }
    store.set(STORE_KEY, accelerator)
    log.info(`Global shortcut updated to: ${accelerator}`)
    return { success: true }
  }

  // Taking and releasing wait for the system; two changes at once would each undo half of the other.
  let lastUpdate: Promise<unknown> = Promise.resolve()

  return {
    registerStored,
    register(channels) {
      channels.handle('globalShortcut:update', (accelerator) => {
        const updated = lastUpdate.then(() => update(accelerator))
        lastUpdate = updated.catch(() => {})
        return updated
      })
      channels.handle('globalShortcut:getCurrent', () => current ?? null)
    },
    unregister(channels) {
      channels.removeHandler('globalShortcut:update')
      channels.removeHandler('globalShortcut:getCurrent')
    },
  }
}
