/** True in the desktop program; the web build has no desktop process behind it. */
export const isRunningAsApp = globalThis.desktopApi !== undefined

/** macOS in any build. */
export const isMacPlatform = globalThis.desktopApi?.isMac ?? /Mac|iPhone|iPad/.test(globalThis.navigator?.platform ?? '')

export const isDesktopMac = globalThis.desktopApi?.isMac ?? false
export const isAppleSilicon = globalThis.desktopApi?.isAppleSilicon ?? false

/** The bridge, for code that only runs in the desktop program. */
export function requireDesktopApi() {
  if (!globalThis.desktopApi)
    throw new Error('Only available in the desktop application')
  return globalThis.desktopApi
}
