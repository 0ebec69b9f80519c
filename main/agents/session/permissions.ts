/*
 * Turns an agent's permission request into a question for the user and holds the agent's promise
 * until it is settled. A request is answered at once while the session loads or once its turn is
 * cancelled; otherwise it is stored in a map and announced through onRequest. An answer, a cancel
 * or the abort signal then settles it, and the first of them removes the entry, so that later ones
 * find nothing.
 */
import type { ACPPermissionOption, ACPPermissionRequest, ACPToolCallInfo } from '#shared/agents/sessionEvents.ts'
import type { AgentSession } from './agentSession.ts'
import type { Fields } from './readConfigOptions.ts'
import { isRecord } from '#shared/isRecord.ts'
import { trimmed } from './readConfigOptions.ts'

type Outcome = { outcome: 'selected', optionId: string } | { outcome: 'cancelled' }
interface PermissionAnswer { outcome: Outcome }

const CANCELLED: PermissionAnswer = { outcome: { outcome: 'cancelled' } }
const selected = (optionId: string): PermissionAnswer => ({ outcome: { outcome: 'selected', optionId } })

/**
 * Used when the agent sends no usable option. The kinds matter too: the refusal during loading is
 * found by them.
 */
const DEFAULT_OPTIONS: ACPPermissionOption[] = [
  { optionId: 'allow_once', name: 'Allow once', kind: 'allow_once' },
  { optionId: 'reject_once', name: 'Reject', kind: 'reject_once' },
]

/**
 * An option needs an id that is not blank. Without a kind it counts as allow_once, so it is not
 * taken for a refusal below.
 */
function readOptions(options: unknown): ACPPermissionOption[] {
  const known = (Array.isArray(options) ? options.filter(isRecord) : []).flatMap(({ optionId, name, kind }) => {
    const id = trimmed(optionId)
    return id ? [{ optionId: id, name: trimmed(name) ?? '', kind: trimmed(kind) ?? 'allow_once' }] : []
  })
  return known.length > 0 ? known : DEFAULT_OPTIONS
}

interface PermissionsOptions {
  onRequest: (request: ACPPermissionRequest) => void
  /** The agent has withdrawn the request, or its turn was cancelled. */
  onEnd: (request: Pick<ACPPermissionRequest, 'sessionId' | 'requestId'>) => void
}

/** What agents ask the user before they act. Requests wait without a time limit. */
export function createPermissions({ onRequest, onEnd }: PermissionsOptions) {
  const open = new Map<string, { request: ACPPermissionRequest, answer: (answer: PermissionAnswer) => void }>()
  // As JSON, the pairs 'a', 'b,c' and 'a,b', 'c' keep different keys, which plain joining with a
  // comma would not give.
  const keyOf = ({ sessionId, requestId }: Pick<ACPPermissionRequest, 'sessionId' | 'requestId'>) => JSON.stringify([sessionId, requestId])

  function ask(session: AgentSession, call: ACPToolCallInfo, params: Fields, { id, signal }: { id: string, signal: AbortSignal }): Promise<PermissionAnswer> {
    const toolCall = isRecord(params.toolCall) ? params.toolCall : {}
    const options = readOptions(params.options)
    // While it loads a session, the agent repeats requests that were answered long ago.
    if (session.isLoading) {
      // Any kind that begins with reject will do; if the agent offers none, the answer is
      // cancelled.
      const refusal = options.find(({ kind }) => kind.startsWith('reject'))
      return Promise.resolve(refusal ? selected(refusal.optionId) : CANCELLED)
    }
    // The agent had asked before it heard that the user has stopped it.
    if (session.turn?.isCancelled)
      return Promise.resolve(CANCELLED)
    const request: ACPPermissionRequest = {
      sessionId: session.sessionId,
      requestId: id,
      toolCallId: call.toolId,
      title: trimmed(toolCall.title) ?? (call.toolName === 'Tool' ? 'Permission requested' : `Allow ${call.toolName} to run?`),
      ...call.toolArgs !== undefined && { rawInput: call.toolArgs },
      options,
    }
    return new Promise((resolve) => {
      const key = keyOf(request)
      // The entry must be in place before onRequest runs, so that an answer given within that
      // callback finds it.
      open.set(key, {
        request,
        answer(answer) {
          open.delete(key)
          resolve(answer)
        },
      })
      signal.addEventListener('abort', () => cancel(request))
      onRequest(request)
    })
  }

  function cancel(request: Pick<ACPPermissionRequest, 'sessionId' | 'requestId'>) {
    const question = open.get(keyOf(request))
    if (!question)
      return
    // Only a withdrawn question reaches onEnd; respond settles the promise without it.
    question.answer(CANCELLED)
    onEnd({ sessionId: request.sessionId, requestId: request.requestId })
  }

  // Copies the requests into an array first, so cancelAll can delete from the map while it goes
  // through them.
  const openOf = (sessionId: string) => [...open.values()].map(({ request }) => request).filter(request => request.sessionId === sessionId)

  return {
    ask,
    openOf,
    /** False when the request is no longer open, or the agent has not offered this option. */
    respond(request: Pick<ACPPermissionRequest, 'sessionId' | 'requestId'>, optionId: string): boolean {
      const question = open.get(keyOf(request))
      // An option that was not offered leaves the question open, so a valid answer can still
      // follow.
      if (!question?.request.options.some(option => option.optionId === optionId))
        return false
      question.answer(selected(optionId))
      return true
    },
    cancelAll: (sessionId: string) => openOf(sessionId).forEach(cancel),
  }
}
