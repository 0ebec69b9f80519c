/** A page of the program's window never opens a window of its own: web addresses go to the system's browser. */
export function sendLinksOutside(openLink: (address: string) => void) {
  function open(address: string | URL | undefined) {
    const target = URL.parse(String(address ?? ''), location.href)
    if (target && /^https?:$/.test(target.protocol) && target.origin !== location.origin)
      openLink(target.href)
  }

  window.open = (address) => {
    open(address)
    return null
  }

  function followLink(event: MouseEvent) {
    const link = event.composedPath().find(node => node instanceof HTMLAnchorElement && node.href) as HTMLAnchorElement | undefined
    if (!link || link.hasAttribute('download') || event.defaultPrevented || event.button === 2)
      return
    const asksForWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey || !['', '_self', '_top', '_parent'].includes(link.target)
    if (!asksForWindow)
      return
    event.preventDefault()
    open(link.href)
  }
  // On the window, behind the page's own listeners, so that they may deal with the click first.
  window.addEventListener('click', followLink)
  window.addEventListener('auxclick', followLink)
}
