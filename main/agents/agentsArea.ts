/*
 * Answers the window's requests about coding agents and passes on to it what the agents report by
 * themselves. Requests run through `answer`, apart from a few that return their result directly,
 * and a failure becomes a status and a message instead of a rejection. Detection and sessions
 * share one set of adapters and one probe, and sessions start their agents under a common process
 * guard. The returned area also ends the agents, before their folders are cleared and when the
 * program stops.
 */
import type { DesktopArea, NotifyToWindow } from '#main/shell/channelRegistry.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { AgentsRequests } from '#shared/channels/agents.ts'
import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { handleAll } from '#main/shell/channelRegistry.ts'
import { removeAll, removeDirectory } from '#main/shell/system/files.ts'
import { createProcessGuard } from '#main/shell/system/processGuard.ts'
import { ACPError, SessionGoneError } from './acpError.ts'
import { createAdapters } from './adapters/adapters.ts'
import { createAgentSessions } from './agentSessions.ts'
import { createArchivedFolders } from './archivedFolders.ts'
import { findFilledFolders } from './conversationFolders.ts'
import { createAgentDetector } from './detection/detectAgents.ts'
import { createLocalProviderProbe, probeLocalProvider } from './detection/localProviders.ts'
import { readPlanFile } from './planFile.ts'
import { createProviderStatus } from './usage/providerStatus.ts'

/** How long the quit waits for agents to end. An agent that is still being downloaded would take minutes. */
const END_LIMIT_MS = 5000

interface AgentsAreaOptions { userDataPath: string, log: DesktopLogger, notifyToWindow: NotifyToWindow }

/**
 * Leaves out the two channels that need the calling page's signal; `register` adds them
 * separately. Any other channel without a handler here fails the type check.
 */
type Handlers = {
  [C in Exclude<keyof AgentsRequests, 'agents:sendPrompt' | 'agents:takeUpSession'>]: (
    ...args: Parameters<AgentsRequests[C]>
  ) => Promise<ReturnType<AgentsRequests[C]>>
}

/**
 * The gone session is tested first, so it gives 404 whatever its `type`. An error that is no
 * `ACPError` has no type here and ends as 400.
 */
function statusOf(error: unknown): number {
  if (error instanceof SessionGoneError)
    return 404
  const { type } = error instanceof ACPError ? error : {}
  return type === 'AUTHENTICATION_FAILED' ? 401 : type === 'CANCELLED' ? 499 : 400
}

/** Coding agents that work in the user's folders. */
export function createAgentsArea({ userDataPath, log, notifyToWindow }: AgentsAreaOptions): DesktopArea {
  // The adapters lie beside this folder, not in it, so `clearData` leaves them installed.
  const folder = join(userDataPath, 'agents')
  // An agent whose input closes needs a moment to end its own commands.
  const guard = createProcessGuard({ secondsToNotice: 2 })
  // Shared by detection and sessions. The handler for `agents:probeLocalProvider` doesn't use it,
  // but asks the provider directly.
  const probe = createLocalProviderProbe()
  const adapters = createAdapters({ folder: join(userDataPath, 'acp-adapters'), log })
  const detectAgents = createAgentDetector({ adapters, probe, log })
  const fetchProviderStatus = createProviderStatus(log)
  const sessions = createAgentSessions({
    folder,
    adapters,
    probe,
    guard,
    log,
    // These four reach the window as events of their own, while the answer to a prompt holds only
    // the stop reason and usage.
    onUpdate: update => notifyToWindow('agents:streamUpdate', update),
    onPermission: request => notifyToWindow('agents:permissionRequest', request),
    onPermissionEnd: request => notifyToWindow('agents:permissionEnd', request),
    onSessionEnd: event => notifyToWindow('agents:sessionEnded', event),
  })

  async function answer<T>(work: () => T | Promise<T>): Promise<IpcStatusResult<T>> {
    try {
      // The `await` inside the `try` matters: work that throws at once, such as `cancelGeneration`
      // for an unknown session, and work that rejects later both reach the `catch`.
      return { status: 200, data: await work() }
    }
    catch (error) {
      // An `ACPError` is shown to the user; any other error is a fault of this program.
      if (!(error instanceof ACPError))
        log.error('A request for an agent failed:', error)
      return { status: statusOf(error), message: (error as Error).message }
    }
  }

  // After a change of model the answer carries the session as it is then, also when the change has
  // failed, so that the page can show the model really in use.
  const handlers: Handlers = {
    'agents:detect': request => answer(() => detectAgents(request)),
    'agents:probeLocalProvider': request => answer(() => probeLocalProvider(request)),
    'agents:readOffer': request => answer(() => sessions.readOffer(request)),
    'agents:createSession': request => answer(() => sessions.createSession(request)),
    'agents:loadSession': request => answer(() => sessions.loadSession(request)),
    'agents:stopStart': request => answer(() => sessions.stopStart(request)),
    'agents:listSessions': request => answer(() => sessions.listSessions(request)),
    'agents:cancelGeneration': ({ sessionId }) => answer(() => sessions.cancelGeneration(sessionId)),
    'agents:respondToPermission': request => answer(() => sessions.respondToPermission(request)),
    'agents:setSessionMode': request => answer(() => sessions.setSessionMode(request)),
    'agents:setSessionModel': async request => ({ ...await answer(() => sessions.setSessionModel(request)), data: sessions.findSession(request.sessionId) }),
    'agents:createCheckpoint': ({ sessionId }) => answer(() => sessions.createCheckpoint(sessionId)),
    'agents:restoreCheckpoint': request => answer(() => sessions.restoreCheckpoint(request)),
    'agents:terminateSession': request => answer(() => sessions.terminateSession(request)),
    'agents:findFiles': ({ conversationIds }) => answer(() => findFilledFolders(folder, conversationIds)),
    'agents:deleteFiles': ({ conversationIds }) => answer(async () => {
      // One folder that can't be removed doesn't keep the others. If one of three is left, two are
      // gone and the answer is status 400 with the path of the third as its message.
      const left: string[] = []
      for (const path of await findFilledFolders(folder, conversationIds)) {
        if (!await removeDirectory(path, log))
          left.push(path)
      }
      if (left.length > 0)
        throw new Error(left.join(', '))
    }),
    'agents:readPlanFile': ({ path }) => readPlanFile(path),
    'agents:readAdapters': () => answer(adapters.readInfos),
    'agents:updateAdapters': ({ terminateActiveSessions = false }) => answer(async () => {
      // Spare sessions end in either case. With three open sessions on adapters and no permission,
      // the count is 3 and nothing is updated; with permission their agents are ended first, the
      // count is 0 and the update runs.
      const blockingSessionCount = await sessions.endAdapted({ isAllowed: terminateActiveSessions })
      return blockingSessionCount > 0 ? { updated: [], failed: [], blockingSessionCount } : adapters.update()
    }),
    'agents:fetchProviderStatus': ({ agentId }) => fetchProviderStatus(agentId),
  }

  return {
    ...createArchivedFolders({ userDataPath, log }),
    releaseWorkspace: sessions.endIdle,
    register(channels) {
      handleAll(channels, handlers)
      // `gone` aborts when the page goes away. The turn then stops after a delay, unless
      // `agents:takeUpSession` has meanwhile handed it the signal of a new page.
      channels.handleFrom('agents:sendPrompt', ({ gone }, request) => answer(() => sessions.sendPrompt(request, gone)))
      channels.handleFrom('agents:takeUpSession', ({ gone }, request) => answer(() => sessions.takeUpSession(request, gone)))
    },
    async clearData() {
      // Agents end first, so that none still writes into the folders being removed.
      await sessions.endAll()
      // The list of the program's own sessions stays: agents keep those sessions, which would then show as the user's.
      await removeAll(join(folder, 'sessions'), join(folder, 'memories'))
    },
    async stop() {
      // Goes on after five seconds at the latest; the timer itself doesn't keep the process alive.
      await Promise.race([sessions.endAll(), wait(END_LIMIT_MS, undefined, { ref: false })])
      // Ends the agents that are left.
      guard.stop()
    },
  }
}
