import { PAGE_KEY_NAME } from '#shared/bridgeSettings.ts'

/** Entries that are never cleared: the way to the desktop process, and what engines and agents still have to end there. */
const OUTLASTS_ALL = new RegExp(`^${PAGE_KEY_NAME}$|\\.begunInstalls$|^agentMode\\.pendingSplitSessionCleanup$`)

function removeEntries(isGone: (name: string) => boolean): void {
  for (const storage of [localStorage, sessionStorage])
    Object.keys(storage).filter(isGone).forEach(name => storage.removeItem(name))
}

/** What the page keeps for one workspace has its id in the name: a folder's name may soon be another one's. */
export const forgetWorkspacesInStorage = (ids: string[]): void => removeEntries(name => ids.some(id => name.includes(id)))

/** Call this when all data are cleared. Until the page reloads it may write its entries once more, so they are removed again then. */
export function clearPageStorage(): void {
  const clear = () => removeEntries(name => !OUTLASTS_ALL.test(name))
  clear()
  window.addEventListener('pagehide', clear)
}
