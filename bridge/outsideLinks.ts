interface OutsideLinksOptions {
  openLink: (address: string) => void
  /** The program's own window opens no others: their addresses go to `openLink`. A browser opens its windows itself. */
  isOwnWindow: boolean
}

/** A link that leads away never takes the place of the program. Diagrams have links too. */
export function sendLinksOutside({ openLink, isOwnWindow }: OutsideLinksOptions) {
  function findOutside(address: string | URL | undefined): string | undefined {
    const target = URL.parse(String(address ?? ''), location.href)
    const isOutside = target && (target.protocol === 'mailto:' || (/^https?:$/.test(target.protocol) && target.origin !== location.origin))
    return isOutside ? target.href : undefined
  }

  function open(address: string | URL | undefined) {
    const outside = findOutside(address)
    if (outside)
      openLink(outside)
  }

  function followLink(event: MouseEvent) {
    const link = event.composedPath().map(readLink).find(found => found?.address)
    if (!link || link.isDownload || event.defaultPrevented || event.button === 2)
      return
    const asksForWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey || !['', '_self', '_top', '_parent'].includes(link.target)
    if (asksForWindow ? !isOwnWindow : !findOutside(link.address))
      return
    event.preventDefault()
    open(link.address)
  }

  if (isOwnWindow) {
    window.open = (address) => {
      open(address)
      return null
    }
  }
  // Listens on the window, so that the page's own listeners may handle the click first.
  window.addEventListener('click', followLink)
  window.addEventListener('auxclick', followLink)
}

function readLink(node: EventTarget): { address: string, target: string, isDownload: boolean } | undefined {
  if (node instanceof HTMLAnchorElement)
    return { address: node.href, target: node.target, isDownload: node.hasAttribute('download') }
  if (node instanceof SVGAElement)
    return { address: node.href.baseVal, target: node.target.baseVal, isDownload: false }
  return undefined
}
