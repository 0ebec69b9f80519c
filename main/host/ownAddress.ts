import type { CDPSession, Page } from 'puppeteer-core'
import { patternsOutside } from './responseHeaders.ts'

interface OwnAddressOptions {
  page: Page
  origin: string
  openLink: (address: string) => void
}

/** The window has no address bar and no way back: it never leaves `origin`, and other addresses open outside. */
export async function stayOnOwnAddress({ page, origin, openLink }: OwnAddressOptions): Promise<void> {
  // A session of its own, since one session watches for one purpose.
  const session: CDPSession = await page.createCDPSession()
  const { frameTree } = await session.send('Page.getFrameTree')
  session.on('Fetch.requestPaused', ({ requestId, frameId, request }) => {
    const leaves = frameId === frameTree.frame.id
    // An aborted navigation leaves the page as it was.
    const answer = leaves
      ? session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      : session.send('Fetch.continueRequest', { requestId })
    answer.catch(() => {})
    if (leaves)
      openLink(request.url)
  })
  await session.send('Fetch.enable', {
    patterns: patternsOutside(origin).map(urlPattern => ({ urlPattern, resourceType: 'Document' as const, requestStage: 'Request' as const })),
  })
}
