import type { CDPSession, Page } from 'puppeteer-core'

interface NewWindowOptions {
  page: Page
  pageSession: CDPSession
  /** First addresses of pages that the host itself opens. */
  ownAddresses: Set<string>
  openAddress: (address: string) => void
}

/** No page gets a window of its own: the web addresses that ours asks for go to the system's browser. */
export async function refuseNewWindows({ page, pageSession, ownAddresses, openAddress }: NewWindowOptions) {
  const session = await page.browser().target().createCDPSession()
  const { targetInfo: { targetId: mainId } } = await pageSession.send('Target.getTargetInfo')
  const waiting = new Map<string, string | undefined>()
  let announced = 0

  function openOutside(address: string) {
    const target = URL.parse(address)
    // Our own address leads nowhere in another browser.
    if (target && /^https?:$/.test(target.protocol) && target.origin !== new URL(page.url()).origin)
      openAddress(target.href)
  }

  // Comes at once, while the new window learns its address only when the server has answered. Links
  // clicked with the middle button, and those in frames of other sites, are not announced.
  pageSession.on('Page.windowOpen', ({ url }) => {
    announced++
    openOutside(url)
  })

  function settle(targetId: string, address: string) {
    if (!waiting.has(targetId))
      return
    const openerId = waiting.get(targetId)
    const isAnnounced = openerId === mainId && announced > 0
    if (!address && !isAnnounced)
      return
    waiting.delete(targetId)
    if (ownAddresses.has(address) || address.startsWith('devtools:'))
      return
    if (isAnnounced)
      announced--
    // Pages of the outside web that are loaded unseen may open nothing.
    else if (!openerId || openerId === mainId)
      openOutside(address)
    session.send('Target.closeTarget', { targetId }).catch(() => {})
  }

  const known = new Set([mainId])
  session.on('Target.targetCreated', ({ targetInfo: { type, targetId, openerId, url } }) => {
    if (type !== 'page' || known.has(targetId))
      return
    known.add(targetId)
    waiting.set(targetId, openerId)
    settle(targetId, url)
  })
  session.on('Target.targetInfoChanged', ({ targetInfo }) => settle(targetInfo.targetId, targetInfo.url))
  session.on('Target.targetDestroyed', ({ targetId }) => {
    known.delete(targetId)
    waiting.delete(targetId)
  })
  await session.send('Target.setDiscoverTargets', { discover: true })
}
