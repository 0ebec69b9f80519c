import type { CDPSession, Page } from 'puppeteer-core'

interface NewWindowOptions {
  page: Page
  pageSession: CDPSession
  /** First addresses of pages that the host itself opens. */
  ownAddresses: Set<string>
  openAddress: (address: string) => void
  openBrowser: () => void
}

/** No page gets a window of its own: the web addresses that ours asks for go to the system's browser. */
export function refuseNewWindows({ page, pageSession, ownAddresses, openAddress, openBrowser }: NewWindowOptions) {
  let announced = 0

  function openOutside(address: string) {
    const target = URL.parse(address)
    // The page's own address leads nowhere in another browser.
    if (target && /^https?:$/.test(target.protocol) && target.origin !== new URL(page.url()).origin)
      openAddress(target.href)
  }

  // Comes at once, while the new window learns its address only when the server has answered. Links
  // clicked with the middle button, and those in frames of other sites, are not announced.
  pageSession.on('Page.windowOpen', ({ url }) => {
    announced++
    openOutside(url)
  })

  // New windows are closed only here: closing one before the browser has finished making it blocks all others.
  page.browser().on('targetcreated', async (target) => {
    const address = target.url()
    if (target.type() !== 'page' || ownAddresses.has(address) || address.startsWith('devtools:'))
      return
    const opener = target.opener()
    if (opener === page.target() && announced > 0)
      announced--
    // A window that begins with one of the browser's own pages: the user wants the browser itself.
    else if (!opener && !/^(?:https?|about):/.test(address))
      openBrowser()
    // Pages of the outside web that are loaded unseen may open nothing.
    else if (!opener || opener === page.target())
      openOutside(address)
    const newPage = await target.page().catch(() => undefined)
    await newPage?.close().catch(() => {})
  })
}
