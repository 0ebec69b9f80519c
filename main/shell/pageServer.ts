import type { BridgeSettings } from '#shared/bridgeSettings.ts'
import type { ChannelRouter } from './channelRegistry.ts'
import type { DesktopLogger } from './log/desktopLogger.ts'
import type { Uploads } from './uploads.ts'
import { randomBytes } from 'node:crypto'
import { basename, dirname, join } from 'node:path'
import { createActivePage } from './activePage.ts'
import { makeBridgeScript } from './bridgeScript.ts'
import { createBridgeServer } from './bridgeServer.ts'
import { answerFromDevServer } from './devServerPages.ts'
import { applicationFolder, desktopFlags, isServedByDevServer } from './identity.ts'
import { startLoopbackServer } from './loopbackServer.ts'
import { answerUiRequest } from './uiFiles.ts'
import { offersUpdates } from './updates/updatesArea.ts'
import { windowIconPath } from './windowIcon.ts'

const USUAL_PORT = 47100

/** The page's storage hangs on its origin, so our window sees this one whatever port is free. */
export const WINDOW_ORIGIN = `http://localhost:${USUAL_PORT}`

interface PageServerOptions {
  channels: ChannelRouter
  uploads: Uploads
  log: DesktopLogger
}

/** Serves the UI and connects its pages with the channels, for those who hold this start's key. */
export async function startPageServer({ channels, uploads, log }: PageServerOptions) {
  // The program hands key and port over when it restarts itself, so that its pages find it again.
  const { ZIDEZAREZI_KEY: key = randomBytes(32).toString('base64url'), ZIDEZAREZI_PORT: lastPort } = process.env
  delete process.env.ZIDEZAREZI_KEY
  delete process.env.ZIDEZAREZI_PORT
  const activePage = createActivePage(channels)
  const bridge = createBridgeServer({ channels: activePage.router, log })
  const uiFolder = join(applicationFolder, 'dist', 'ui')

  function makeScript(settings: Pick<BridgeSettings, 'isOwnWindow' | 'origin' | 'key'>) {
    return makeBridgeScript({ ...settings, flags: { ...desktopFlags, offersUpdates: offersUpdates() } })
  }

  // In development PORT names the development server.
  const preferredPort = Number(lastPort || (!isServedByDevServer && process.env.PORT)) || USUAL_PORT
  const server = await startLoopbackServer({
    preferredPort,
    key,
    async answerPage(path, query) {
      // The browser gives a window the icon of its page.
      if (path === '/favicon.ico' && windowIconPath)
        return answerUiRequest(dirname(windowIconPath), `/${basename(windowIconPath)}`)
      return isServedByDevServer ? answerFromDevServer(path + query) : answerUiRequest(uiFolder, path)
    },
    bridgeScript: () => makeScript({ isOwnWindow: false }),
    acceptSocket: bridge.accept,
    acceptUpload: uploads.accept,
    takeDownload: uploads.take,
  })

  return {
    port: server.port,
    /** The preferred port, when another program has it. */
    missedPort: server.port === preferredPort ? undefined : preferredPort,
    key,
    notifyToWindow: activePage.notify,
    restPage: activePage.rest,
    windowScript: () => makeScript({ isOwnWindow: true, origin: WINDOW_ORIGIN, key }),
    /** For a person who opens the program in a browser of their own. */
    addressWithKey: `http://localhost:${server.port}/?key=${key}`,
    stop() {
      bridge.stop()
      server.stop()
    },
  }
}
