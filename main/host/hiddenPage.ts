import type { Page } from 'puppeteer-core'
import type { HiddenPage, HiddenPageOptions } from './host.ts'
import type { OwnPageOptions } from './ownPage.ts'
import { logInToProxy } from './browserProxy.ts'

interface HiddenPageSurroundings {
  openPage: (options: OwnPageOptions) => Promise<Page>
  canShow: () => boolean
}

/** A page of the outside web that nobody sees. It never gets the bridge. */
export async function createHiddenPage(
  { userAgent, width = 800, height = 600 }: HiddenPageOptions,
  { openPage, canShow }: HiddenPageSurroundings,
): Promise<HiddenPage> {
  const open = async (isHidden: boolean) => {
    const opened = await openPage({ isHidden, width, height })
    // Without a window the browser calls itself a robot.
    const ownName = await opened.browser().userAgent()
    const name = userAgent ?? ownName.replace('Headless', '')
    if (name !== ownName) {
      const session = await opened.createCDPSession()
      await session.send('Emulation.setUserAgentOverride', { userAgent: name })
    }
    await logInToProxy(opened, process.env)
    return opened
  }
  let page = await open(true)
  let isShown = false

  return {
    async load(address) {
      if (!/^https?:/i.test(address))
        throw new Error(`Only web pages can be loaded: ${address}`)
      await navigate(page, address)
    },
    async run(script) {
      const answer: unknown = await page.evaluate(script)
      return typeof answer === 'string' ? answer : JSON.stringify(answer) ?? ''
    },
    async show() {
      if (!canShow())
        throw new Error('There is no display on which this page could be shown.')
      if (isShown)
        return page.bringToFront()
      // A page that began hidden stays so: the visible one shares its cookies and takes its place.
      const hidden = page
      page = await open(false)
      isShown = true
      await hidden.close()
      await navigate(page, hidden.url())
    },
    async close() {
      if (!page.isClosed())
        await page.close().catch(() => {})
    },
  }
}

async function navigate(page: Page, address: string) {
  try {
    await page.goto(address, { waitUntil: 'load' })
  }
  catch (error) {
    const { message } = error as Error
    // A newer navigation or a download has replaced this one.
    throw /ERR_ABORTED|frame was detached|Navigating frame/.test(message) ? new Error(`ERR_ABORTED (-3) loading '${address}'`, { cause: error }) : error
  }
}
