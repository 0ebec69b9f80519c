import { isRunningAsApp } from './desktop.ts'

/** Without this wish a browser clears everything when its disk is short. False when it does not grant it. */
export const keepStorage = async (): Promise<boolean> => isRunningAsApp || (await navigator.storage?.persist?.().catch(() => false) ?? false)
