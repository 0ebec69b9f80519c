import type { Browser, Page } from 'puppeteer-core'

export interface OwnPageOptions {
  isHidden: boolean
  width?: number
  height?: number
}

/** Opens an empty page. Its address is noted first, which tells it from windows that pages ask for. */
export async function openOwnPage(browser: Browser, { isHidden, width, height }: OwnPageOptions, ownAddresses?: Set<string>): Promise<Page> {
  const url = `about:blank#${crypto.randomUUID()}`
  ownAddresses?.add(url)
  const session = await browser.target().createCDPSession()
  await session.send('Target.createTarget', { url, ...isHidden ? { hidden: true } : { newWindow: true, width, height } })
  const target = await browser.waitForTarget(candidate => candidate.url() === url, { timeout: 10_000 })
  const page = await target.asPage()
  // A hidden page lives only as long as the session that made it.
  page.once('close', () => void session.detach().catch(() => {}))
  if (isHidden && width && height)
    await page.setViewport({ width, height })
  return page
}
