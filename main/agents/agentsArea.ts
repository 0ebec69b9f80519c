import type { AgentsRequests } from '#shared/channels/agents.ts'
import type { IpcStatusResult } from '#shared/channels/statusResult.ts'
import type { DesktopArea, NotifyToWindow } from '../shell/channelRegistry.ts'
import type { DesktopLogger } from '../shell/log/desktopLogger.ts'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { handleAll } from '../shell/channelRegistry.ts'
import { createProcessGuard } from '../shell/system/processGuard.ts'
import { ACPError } from './acpError.ts'
import { createAgentSessions } from './agentSessions.ts'
import { createAgentDetector } from './detectAgents.ts'

interface AgentsAreaOptions { userDataPath: string, log: DesktopLogger, notifyToWindow: NotifyToWindow }

type Handlers = { [C in Exclude<keyof AgentsRequests, 'agents:sendPrompt'>]: (...args: Parameters<AgentsRequests[C]>) => Promise<ReturnType<AgentsRequests[C]>> }

async function answer<T>(work: () => T | Promise<T>): Promise<IpcStatusResult<T>> {
  try {
    return { status: 200, data: await work() }
  }
  catch (error) {
    const isSignedOut = error instanceof ACPError && error.type === 'AUTHENTICATION_FAILED'
    return { status: isSignedOut ? 401 : 400, message: (error as Error).message }
  }
}

/** Coding agents that work in the user's folders. */
export function createAgentsArea({ userDataPath, log, notifyToWindow }: AgentsAreaOptions): DesktopArea {
  const foldersPath = join(userDataPath, 'agents', 'sessions')
  // An agent ends its own commands when its input closes, which takes it a moment.
  const guard = createProcessGuard({ secondsToNotice: 2 })
  const detectAgents = createAgentDetector(log)
  const sessions = createAgentSessions({
    foldersPath,
    guard,
    log,
    onUpdate: update => notifyToWindow('agents:streamUpdate', update),
    onPermission: request => notifyToWindow('agents:permissionRequest', request),
    onPermissionEnd: request => notifyToWindow('agents:permissionEnd', request),
    onSessionEnd: event => notifyToWindow('agents:sessionEnded', event),
  })

  const handlers: Handlers = {
    'agents:detect': ({ forceRefresh }) => answer(() => detectAgents(forceRefresh)),
    'agents:createSession': request => answer(() => sessions.createSession(request)),
    'agents:cancelGeneration': ({ sessionId }) => answer(() => sessions.cancelGeneration(sessionId)),
    'agents:respondToPermission': request => answer(() => sessions.respondToPermission(request)),
    'agents:setSessionMode': request => answer(() => sessions.setSessionMode(request)),
    'agents:setSessionModel': request => answer(() => sessions.setSessionModel(request)),
    'agents:terminateSession': ({ sessionId }) => answer(() => sessions.terminateSession(sessionId)),
  }

  return {
    register(channels) {
      handleAll(channels, handlers)
      channels.handleFrom('agents:sendPrompt', async (caller, request) => {
        // Nobody would see what the agent asks.
        const cancel = () => void answer(() => sessions.cancelGeneration(request.sessionId))
        caller.gone.addEventListener('abort', cancel)
        try {
          return await answer(() => sessions.sendPrompt(request))
        }
        finally {
          caller.gone.removeEventListener('abort', cancel)
        }
      })
    },
    async clearData() {
      await sessions.endAll()
      await rm(foldersPath, { recursive: true, force: true })
    },
    async stop() {
      await sessions.endAll()
      guard.stop()
    },
  }
}
