/*
 * Shows a picture full screen in a browser page, lets the user drag a rectangle over it and
 * converts that rectangle into pixels of the picture. The outer function prepares window and
 * markup, then runs a second function inside the page and waits for its promise. What comes back
 * are shares between 0 and 1, so the size and scaling of the window don't matter. The page is
 * closed at the end, whatever the outcome.
 */
import type { Page } from 'puppeteer-core'
import type { HostPageTexts } from '#shared/channels/shell.ts'
import type { Rectangle, ScreenImage } from './host.ts'
import { pageTexts } from './pageTexts.ts'

/** Lets the user draw a region on a picture of the screen. Answers it in the picture's pixels; nothing when they give up. */
export async function showRegionPage(page: Page, image: ScreenImage): Promise<Rectangle | undefined> {
  try {
    const session = await page.createCDPSession()
    const { windowId } = await session.send('Browser.getWindowForTarget')
    await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'fullscreen' } })
    // The markup has to be there before the evaluated function runs, which looks up its elements
    // by id.
    await page.setContent(REGION_HTML)
    await page.bringToFront()
    const picture = `data:image/jpeg;base64,${Buffer.from(await image.toJpeg()).toString('base64')}`
    // Puppeteer passes the function on as source text: it can use its arguments and the page's
    // globals, but nothing from this module.
    const part = await page.evaluate(askForRegion, picture, pageTexts)
    if (!part)
      return undefined
    // A share of 0.25 in a picture 2560 pixels wide becomes pixel 640.
    const x = Math.round(part.x * image.width)
    const y = Math.round(part.y * image.height)
    // Rounding could turn a tiny share into 0, so at least one pixel remains.
    return { x, y, width: Math.max(1, Math.round(part.width * image.width)), height: Math.max(1, Math.round(part.height * image.height)) }
  }
  catch (error) {
    // The user closed its window.
    if (page.isClosed() || /Target closed|Session closed|detached/i.test((error as Error).message))
      return undefined
    throw error
  }
  finally {
    // Closing fails if the user has already closed the window; that must not replace the result.
    await page.close().catch(() => {})
  }
}

/** Runs in the page. Answers shares of its width and height. */
function askForRegion(picture: string, texts: HostPageTexts): Promise<Rectangle | undefined> {
  const find = (id: string) => document.getElementById(id)!
  const [region, attach] = [find('region'), find('attach')]
  let start: { x: number, y: number } | undefined
  // Until something is drawn the whole screen counts, so attaching at once answers the full
  // picture.
  let part = { x: 0, y: 0, width: 1, height: 1 }
  find('screen').setAttribute('src', picture)
  document.documentElement.lang = texts.language
  document.title = texts.region
  find('hint').textContent = texts.regionHint
  find('cancel').textContent = texts.cancel
  attach!.textContent = texts.attach

  function draw(event: PointerEvent) {
    if (!start)
      return
    const [x, y] = [Math.max(0, Math.min(event.clientX, innerWidth)), Math.max(0, Math.min(event.clientY, innerHeight))]
    // A drag may go in any direction: from (300, 200) to (100, 250) gives x 100, y 200, width 200,
    // height 50.
    const drawn = { x: Math.min(x, start.x), y: Math.min(y, start.y), width: Math.abs(x - start.x), height: Math.abs(y - start.y) }
    // A mere click means the whole screen again.
    const isRegion = drawn.width > 3 && drawn.height > 3
    Object.assign(region.style, isRegion
      ? { left: `${drawn.x}px`, top: `${drawn.y}px`, width: `${drawn.width}px`, height: `${drawn.height}px` }
      : { left: 0, top: 0, width: '100%', height: '100%' })
    part = isRegion
      ? { x: drawn.x / innerWidth, y: drawn.y / innerHeight, width: drawn.width / innerWidth, height: drawn.height / innerHeight }
      : { x: 0, y: 0, width: 1, height: 1 }
  }

  return new Promise((resolve) => {
    // A press on the bar sets no start, so the release does nothing and the drawn region survives
    // a click on its buttons.
    document.onpointerdown = (event) => {
      if (!(event.target as Element).closest('#bar'))
        start = { x: event.clientX, y: event.clientY }
    }
    document.onpointermove = draw
    document.onpointerup = (event) => {
      draw(event)
      start = undefined
    }
    attach.onclick = () => resolve(part)
    find('cancel').onclick = () => resolve(undefined)
    document.onkeydown = event => event.key === 'Escape' && resolve(undefined)
    attach.focus()
  })
}

const REGION_HTML = `<!doctype html>
<html>
<title></title>
<style>
  :root { color-scheme: dark; font: 14px system-ui, sans-serif }
  body { margin: 0; overflow: hidden; cursor: crosshair; user-select: none }
  #screen { position: fixed; width: 100vw; height: 100vh; pointer-events: none }
  #region { position: fixed; inset: 0; box-sizing: border-box; outline: 1px solid #fff; box-shadow: 0 0 0 200vmax rgb(0 0 0 / .5); pointer-events: none }
  #bar { position: fixed; bottom: 24px; left: 50%; translate: -50%; display: flex; align-items: center; gap: 8px;
    padding: 8px 8px 8px 16px; border-radius: 8px; background: #222; color: #eee; cursor: default }
  button { font: inherit; padding: 4px 16px }
</style>
<img id="screen" alt="">
<div id="region"></div>
<div id="bar"><span id="hint"></span><button id="cancel"></button><button id="attach"></button></div>
</html>`
