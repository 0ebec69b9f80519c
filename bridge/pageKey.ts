import { PAGE_KEY_NAME } from '#shared/bridgeSettings.ts'

/**
 * The key with which a page in any browser reaches the desktop process. It comes with the first address,
 * where it must not stay, and is kept where only pages of this origin can read it.
 */
export function createPageKey() {
  const address = new URL(location.href)
  let shown = address.searchParams.get('key')
  if (shown !== null) {
    address.searchParams.delete('key')
    history.replaceState(history.state, '', address)
  }
  return {
    /** Another page may have brought a newer key. */
    current: () => shown ?? localStorage.getItem(PAGE_KEY_NAME) ?? '',
    accepted: () => void (shown && localStorage.setItem(PAGE_KEY_NAME, shown)),
    refused: () => { shown = null },
  }
}
