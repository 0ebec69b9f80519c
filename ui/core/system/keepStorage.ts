import { isRunningAsApp } from '../desktop.ts'

/** Asks the browser to keep the page's data, which it would else clear when its disk is short. False when it refuses. */
export const keepStorage = async (): Promise<boolean> => isRunningAsApp || (await navigator.storage?.persist?.().catch(() => false) ?? false)
