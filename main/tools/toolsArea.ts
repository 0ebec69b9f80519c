/*
 * Joins tool servers, their logins and the lending of both to a browser elsewhere into one desktop
 * area. Requests come in over channels and reach services that are loaded once, when something
 * first needs them. The program's own sessions and the lent ones are separate sets, but both work
 * with the same logins object. The companion receives its server, its tunnel and the end of its
 * sessions as functions, so those modules load only when it calls them. Stopping has a fixed
 * order: running requests, companion, sessions and logins, then the process guard.
 */
import type { Host } from '#main/host/host.ts'
import type { ChannelRouter, DesktopArea, RequestHandlers } from '#main/shell/channelRegistry.ts'
import type { ConfigStore } from '#main/shell/configStore.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { SecureStore } from '#main/shell/secureStore.ts'
import { join } from 'node:path'
import { handleAll } from '#main/shell/channelRegistry.ts'
import { createStoppableRequests } from '#main/shell/stoppableRequests.ts'
import { createProcessGuard } from '#main/shell/system/processGuard.ts'
import { createCompanion } from './companion.ts'
import { forgetAllLogins } from './logins/loginRecords.ts'
import { loginTexts } from './logins/loginTexts.ts'
import { fetchToolDependencies } from './toolDependencies.ts'

interface ToolsAreaOptions {
  userDataPath: string
  store: ConfigStore
  secrets: SecureStore
  encryption: Pick<Host['encryption'], 'encrypt' | 'decrypt'>
  openLink: (address: string) => void
  /** Asks other areas on behalf of a browser elsewhere. */
  answer: ChannelRouter['answer']
  createLog: (scope: string) => DesktopLogger
}

/** Tool servers with their logins, and the server that lends them to the program in a browser. */
export function createToolsArea({ userDataPath, store, secrets, encryption, openLink, answer, createLog }: ToolsAreaOptions): DesktopArea {
  const log = createLog('tools')
  const companionLog = createLog('remote-connector')
  // Shared by listing and using tools, so that the one stop channel below serves both.
  const requests = createStoppableRequests()
  // Goes to the tunnel, whose process it watches, and is stopped last in `stop`.
  const guard = createProcessGuard()

  // Loaded at the first use: the protocol's library takes long to load.
  let loading: ReturnType<typeof load> | undefined
  // The promise is stored before it settles. Two calls at the same moment therefore share one
  // load, and with it one set of sessions and one logins object.
  const services = () => loading ??= load()
  async function load() {
    const [{ createLogins }, { createMcpSessions, sessionTimes }] = await Promise.all([import('./logins/logins.ts'), import('./mcpSessions.ts')])
    // The same object serves the program's own sessions, the lent sessions and the login handlers
    // below.
    const logins = createLogins({ secrets, openLink, log })
    return {
      logins,
      sessions: createMcpSessions({ logins, log }),
      // Pages elsewhere wait half a minute for a list. A single server that does not answer must not cost them all others.
      openLentSessions: () => createMcpSessions({ logins, log, times: { ...sessionTimes, connect: 20_000 } }),
    }
  }

  // Set when the companion's server starts and read by `endSessions`. Kept apart from the
  // program's own sessions, so that ending the lent ones leaves those running.
  let lentSessions: Awaited<ReturnType<typeof load>>['sessions'] | undefined
  const companion = createCompanion({
    store,
    encryption,
    log: companionLog,
    // `access` is spread first, so a property named after it would win over one of the same name
    // in `access`.
    async startServer(access) {
      const { startCompanionServer } = await import('./companionServer.ts')
      const { logins, openLentSessions } = await services()
      // Assigned before the server is started, so `endSessions` reaches these sessions even if the
      // start then fails.
      lentSessions = openLentSessions()
      return startCompanionServer({
        ...access,
        sessions: lentSessions,
        logins,
        fetchToolDependencies: paths => fetchToolDependencies(paths, log),
        answer,
        // A function, not a value: the setting is read at each call, and a changed host counts
        // without a new start of the server.
        localAIHost: () => store.get('localAIService.host'),
        log: companionLog,
      })
    },
    openTunnel: (port, signal) =>
      import('./tunnel.ts').then(({ openTunnel }) => openTunnel({ port, signal, folder: join(userDataPath, 'tunnel'), guard, log: createLog('tunneling') })),
    // Resolves without doing anything if no server was ever started.
    endSessions: async () => lentSessions?.stop(),
  })

  // Handlers that need neither the caller nor a way to be stopped. The login handlers load the
  // services if need be; looking up tool dependencies does without them.
  const handlers: RequestHandlers = {
    'getToolFeatures': commandPaths => fetchToolDependencies(commandPaths, log),
    'tools:authorizeTool': async ({ serverConfig }) => (await services()).logins.authorize(serverConfig),
    'tools:oauth:status': async ({ serverConfig }) => (await services()).logins.status(serverConfig),
    'tools:oauth:reopen': async ({ serverConfig }) => (await services()).logins.reopen(serverConfig),
    'tools:oauth:finish': async ({ serverConfig, code }) => (await services()).logins.finish(serverConfig, code),
    'tools:oauth:reset': async ({ serverConfig }) => (await services()).logins.reset(serverConfig),
    'tools:oauth:check': async ({ serverConfig }) => (await services()).logins.check(serverConfig),
    'tools:getRemoteConnectionInfo': companion.connectionInfo,
    'tools:becomeRemoteConnector': companion.become,
    'tools:stopBeingRemoteConnector': companion.leave,
  }

  return {
    register(channels) {
      handleAll(channels, handlers)
      // Registered with `handleFrom` because a run is kept under its caller and request id. The
      // signal exists before the services are loaded, so a stop that comes during the load is
      // already set when `listTools` receives it.
      channels.handleFrom('tools:listTools', (caller, request) =>
        requests.run(caller, request.requestId, async signal => (await services()).sessions.listTools(request, { signal, owner: caller.gone })))
      channels.handleFrom('tools:useTool', (caller, request) =>
        requests.run(caller, request.requestId, async signal => (await services()).sessions.useTool(request, signal)))
      channels.listen('tools:stopRequest', requests.stop)
      // Writes into the shared object in place, so modules that have imported it see the new
      // texts. Keys that `texts` lacks keep their value.
      channels.listen('tools:setLoginTexts', texts => void Object.assign(loginTexts, texts))
      // Uses `loading` instead of `services()`: if nothing was loaded, there is no session to end,
      // and the library must not be loaded for that. A load under way is waited for.
      channels.listen('tools:endSession', sessionId => void loading?.then(({ sessions }) => sessions.endSession(sessionId)))
      channels.listen('tools:endServersOf', ids => void loading?.then(({ sessions }) => sessions.endServersOf(ids)))
    },
    init: companion.init,
    // Works on the stored secrets directly, so clearing does not load the login services.
    clearData: () => forgetAllLogins(secrets),
    // The companion would go on serving with a token that the settings no longer show.
    resetSettings: async () => void await companion.leave(),
    async stop() {
      requests.stopAll()
      await companion.stop()
      // A load that is still under way is awaited, since the sessions it creates would otherwise
      // stay behind unstopped. If none was begun, this is undefined and the next step does
      // nothing.
      const loaded = await loading
      await Promise.all([loaded?.sessions.stop(), loaded?.logins.stop()])
      // Comes after the companion's own stop, because the guard watches the process of the
      // companion's tunnel.
      guard.stop()
    },
  }
}
