import type { Context } from 'hono'
import type { Server } from 'node:http'
import type { ChannelRouter } from '#main/shell/channelRegistry.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { SessionServerConfig, ToolFeatures } from '#shared/channels/tools.ts'
import type { McpServerConfig } from '#shared/tools/mcpServerConfig.ts'
import type { ToolCommandPath } from '#shared/tools/toolCommandPath.ts'
import type { Logins } from './logins/logins.ts'
import type { McpSessions } from './mcpSessions.ts'
import { hash, timingSafeEqual } from 'node:crypto'
import { createAdaptorServer } from '@hono/node-server'
import { Hono } from 'hono'
import { cors } from 'hono/cors'
import { isDev } from '#main/shell/identity.ts'
import { listenOnLoopback } from '#main/shell/listenOnLoopback.ts'
import { whoAmI } from '#main/shell/whoAmI.ts'
import { addressOf } from '#shared/addresses.ts'
import { forwardToLocalAI } from './forwardToLocalAI.ts'

const PREFERRED_PORT = 11932
const FIRST_PORT = 11000
const LAST_PORT = 20000
const PORTS_TO_TRY = 50

function allowedOrigins(webPage: string | undefined): string[] {
  const pages = [addressOf('webApp'), ...webPage ? [webPage] : [], ...isDev ? ['http://localhost:3000'] : []]
  // Pages with other schemes have the origin "null", which any page can give itself.
  return pages.filter(page => /^https?:/i.test(page)).flatMap(page => URL.parse(page)?.origin ?? [])
}

interface CompanionServerOptions {
  token: string
  /** The address of a page that may ask, beside the program's own. */
  webPage?: string
  sessions: Pick<McpSessions, 'listTools' | 'useTool'>
  logins: Logins
  fetchToolDependencies: (commandPaths?: ToolCommandPath[]) => Promise<ToolFeatures>
  /** Asks other areas on behalf of the page. */
  answer: ChannelRouter['answer']
  /** Where the local engine runs, as the settings have it at this moment. */
  localAIHost: () => unknown
  log: DesktopLogger
}

interface ToolRequestBody {
  commandPaths?: ToolCommandPath[]
  serverConfigs?: SessionServerConfig[]
  keepsOthers?: boolean
  patience?: number
  args?: Record<string, unknown>
}
interface LoginRequestBody { serverConfig: McpServerConfig, code?: string }

/** Lends this machine's tools to the program in a browser. Whoever shows the token may start programs here. */
export async function startCompanionServer({ token, webPage, sessions, logins, fetchToolDependencies, answer, localAIHost, log }: CompanionServerOptions) {
  const app = new Hono()
  app.onError((error, context) => {
    log.error('Error', context.req.path, error.message)
    return context.text(error.message || 'Internal error', 500)
  })
  // Comes before the check of the token, so that a page can read refusals, too.
  app.use(cors({ origin: allowedOrigins(webPage), allowMethods: ['GET', 'DELETE', 'POST'] }))
  app.use(async (context, next) => {
    if (!isToken(/^Bearer (.+)$/i.exec(context.req.header('Authorization') ?? '')?.[1])) {
      log.warn('Unauthorized')
      return context.text('Unauthorized', 400, { 'WWW-Authenticate': 'Bearer realm=\'sign\', error="invalid_request"' })
    }
    log.debug('Request authorized', context.req.method, context.req.path)
    await next()
  })

  function isToken(shown: string | undefined): boolean {
    return !!shown && timingSafeEqual(hash('sha256', shown, 'buffer'), hash('sha256', token, 'buffer'))
  }

  app.post('/whoAmI', async context => context.json({ ...await whoAmI('web'), port, url: localUrl }))
  app.post('/features', async context => context.json(await fetchToolDependencies((await context.req.json<ToolRequestBody>()).commandPaths)))

  app.post('/mcp/tools/list', async (context) => {
    const { serverConfigs, commandPaths, keepsOthers, patience } = await context.req.json<ToolRequestBody>()
    if (!Array.isArray(serverConfigs))
      return context.text('serverConfigs is missing', 400)
    const result = await sessions.listTools(
      { serverConfigs, commandPaths, keepsOthers, patience, sessionId: context.req.query('sessionId') },
      { signal: context.req.raw.signal },
    )
    return result.status === 200 ? context.json(result) : context.text(result.message ?? 'Unknown error occurred while listing tools', 500)
  })
  app.post('/mcp/tools/use', async (context) => {
    const { toolId = '', functionName = '', sessionId = '' } = context.req.query()
    const { args = {} } = await context.req.json<ToolRequestBody>()
    const result = await sessions.useTool({ toolId, functionName, sessionId, toolArgs: args }, context.req.raw.signal)
    return result.status === 200 ? context.json(result) : answerText(context, result.status, result.error)
  })

  app.post('/mcp/oauth/:step', async (context) => {
    const { serverConfig, code = '' } = await context.req.json<LoginRequestBody>()
    switch (context.req.param('step')) {
      case 'status': return context.json((await logins.status(serverConfig)).body)
      case 'check': {
        const { status, body } = await logins.check(serverConfig)
        return context.json(body, status as 200)
      }
      case 'reopen': return answerMessage(context, await logins.reopen(serverConfig))
      case 'finish': return answerMessage(context, await logins.finish(serverConfig, code))
      case 'reset': return answerMessage(context, await logins.reset(serverConfig))
      case 'authorize': return answerMessage(context, await logins.authorize(serverConfig))
      default: return context.notFound()
    }
  })

  /** Asks a channel in the name of a page that is gone when its request ends. */
  const borrow = (context: Context, channel: string, request: unknown) =>
    answer({ send: () => {}, drained: async () => {}, gone: context.req.raw.signal }, channel, [request])

  app.get('/rtd', async (context) => {
    const q = context.req.query('q') ?? ''
    return context.json(
      isSearch(q) ? await borrow(context, 'tools:search', { q }) as object : { status: 400, body: 'This is not the result page of a search engine.' },
    )
  })
  app.get('/web-content', async (context) => {
    const { url, contentFormat, ...defuddleOptions } = context.req.query()
    return context.json(
      await borrow(context, 'tools:getWebContent', { url, contentFormat: contentFormat === 'html' ? 'html' : 'markdown', defuddleOptions }) as object,
    )
  })
  app.get('/yt/:vid', async context => context.json(await borrow(context, 'tools:getYouTubeInfo', { vid: context.req.param('vid') }) as object))

  // The user copies one address, which serves the tools and the models.
  app.on('ALL', ['/localai/*', '/api/*'], (context) => {
    const { pathname, search } = new URL(context.req.url)
    log.debug(`Proxying local AI request: ${context.req.method} ${pathname}`)
    return forwardToLocalAI(context.req.raw, pathname.replace(/^\/localai/, '') + search, localAIHost())
  })

  const { port, servers } = await listenOnLoopback(() => createAdaptorServer({ fetch: app.fetch }) as Server, portsToTry())
  const localUrl = `http://localhost:${port}`
  log.info(`Remote connector server running at ${localUrl}`)

  return {
    port,
    localUrl,
    async stop() {
      for (const server of servers) {
        server.close()
        server.closeAllConnections()
      }
    },
  }
}

function* portsToTry(): Generator<number> {
  yield PREFERRED_PORT
  for (let tries = 0; tries < PORTS_TO_TRY; tries++)
    yield FIRST_PORT + Math.floor(Math.random() * (LAST_PORT - FIRST_PORT + 1))
}

const answerText = (context: Context, status: number, text = 'Unknown error occurred while using tool') => context.text(text, status as 500)
const answerMessage = (context: Context, { status, message }: { status: number, message: string }) => answerText(context, status, message)

/** Only https leaves this machine on behalf of another one. */
function isSearch(q: string): boolean {
  try {
    const { url } = JSON.parse(Buffer.from(q, 'base64').toString('utf8')) as { url: string }
    return new URL(url).protocol === 'https:'
  }
  catch {
    return false
  }
}
