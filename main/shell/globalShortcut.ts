import type { GlobalShortcuts, ShortcutOutcome } from '#main/host/host.ts'
import type { SuccessRecord } from '#shared/channels/statusResult.ts'
import type { DesktopArea } from './channelRegistry.ts'
import type { ConfigStore } from './configStore.ts'
import type { DesktopLogger } from './log/desktopLogger.ts'
import { createOrder } from '#shared/createOrder.ts'

const STORE_KEY = 'globalToggleShortcut'

interface GlobalShortcutOptions {
  shortcuts: GlobalShortcuts
  store: ConfigStore
  log: Pick<DesktopLogger, 'debug' | 'info' | 'error'>
  toggleWindow: () => void
}

/** The one key combination that shows or hides the window from anywhere in the system. */
export function createGlobalShortcutArea({ shortcuts, store, log, toggleWindow }: GlobalShortcutOptions): DesktopArea {
  let current: string | undefined

  async function release() {
    const previous = current
    current = undefined
    if (previous)
      await shortcuts.unregister(previous)
    return previous
  }

  async function take(accelerator: string): Promise<ShortcutOutcome> {
    const outcome = await shortcuts.register(accelerator, toggleWindow)
    if (outcome === 'registered')
      current = accelerator
    return outcome
  }

  async function registerStored(): Promise<void> {
    const accelerator = store.get(STORE_KEY, '')
    await release()
    if (!accelerator)
      return log.debug('No global shortcut configured; skipping registration')
    if (await take(accelerator) === 'registered')
      log.info(`Global shortcut ${accelerator} registered successfully`)
    else
      log.error(`Global shortcut registration failed for ${accelerator}`)
  }

  async function update(accelerator?: string | null): Promise<SuccessRecord> {
    const previous = await release()
    if (!accelerator) {
      store.delete(STORE_KEY)
      log.info('Global shortcut cleared')
      return { success: true }
    }
    const outcome = await take(accelerator)
    if (outcome !== 'registered') {
      log.error(`Failed to register global shortcut: ${accelerator}`)
      if (previous)
        await take(previous)
      return {
        success: false,
        error: outcome === 'taken' ? 'Shortcut already in use by another application' : 'This system cannot give the program such a shortcut',
      }
    }
    store.set(STORE_KEY, accelerator)
    log.info(`Global shortcut updated to: ${accelerator}`)
    return { success: true }
  }

  // Taking and releasing wait for the system; two changes at once would each undo half of the other.
  const inTurn = createOrder()

  /** The page may ask for a change before the stored keys are registered: it waits for this. */
  const started = Promise.withResolvers<void>()

  /** Releases the keys: after a reset the page's shortcuts show none. */
  const forget = async () => void await inTurn(update)

  return {
    init: () => inTurn(registerStored).finally(started.resolve),
    clearData: forget,
    resetSettings: forget,
    register(channels) {
      channels.handle('globalShortcut:update', accelerator => inTurn(() => update(accelerator)))
      channels.handle('globalShortcut:getCurrent', () => started.promise.then(() => current ?? null))
    },
  }
}
