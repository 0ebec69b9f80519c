import type { ACPPermissionRequest, ACPStreamUpdate } from '#shared/agents/sessionEvents.ts'
import { generateId } from '#ui/core/generateId.ts'

/** Is told what the agent of one session sends. */
export interface SessionListener {
  onUpdate: (update: ACPStreamUpdate) => void
  onPermission: (request: ACPPermissionRequest) => void
  onPermissionEnd: (requestId: string) => void
  /** The agent's process is gone. The session can be resumed. */
  onEnd: () => void
}

const replays = new Map<string, ACPStreamUpdate[]>()
const listeners = new Map<string, SessionListener>()
let isListening = false

function listenToDesktop(): void {
  const { desktopApi } = globalThis
  if (isListening || !desktopApi)
    return
  isListening = true
  desktopApi.on('agents:streamUpdate', (_, update) => {
    if (update.replayRequestId)
      replays.get(update.replayRequestId)?.push(update)
    else
      listeners.get(update.sessionId)?.onUpdate(update)
  })
  desktopApi.on('agents:permissionRequest', (_, request) => listeners.get(request.sessionId)?.onPermission(request))
  desktopApi.on('agents:permissionEnd', (_, { sessionId, requestId }) => listeners.get(sessionId)?.onPermissionEnd(requestId))
  desktopApi.on('agents:sessionEnded', (_, { sessionId }) => listeners.get(sessionId)?.onEnd())
}

/** Hands a session's events to its one listener. Answers how to stop. */
export function listenToSession(sessionId: string, listener: SessionListener): () => void {
  listenToDesktop()
  listeners.set(sessionId, listener)
  return () => {
    if (listeners.get(sessionId) === listener)
      listeners.delete(sessionId)
  }
}

/** What the agent tells of the past while a session is loaded. All has arrived before the load is answered. */
export async function collectReplay<T>(load: (replayRequestId: string) => Promise<T>): Promise<{ answer: T, history: ACPStreamUpdate[] }> {
  listenToDesktop()
  const id = generateId()
  const history: ACPStreamUpdate[] = []
  replays.set(id, history)
  try {
    return { answer: await load(id), history }
  }
  finally {
    replays.delete(id)
  }
}
