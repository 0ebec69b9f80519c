import type { ACPToolCallInfo } from '#shared/agents/sessionEvents.ts'

/** How much of a growing output is told again each millisecond. */
const CHARACTERS_PER_MS = 1000

interface ToldCall { time: number, waiting?: () => void, timer?: NodeJS.Timeout }

/**
 * Each update sends a whole call. The longer the output of a running command has become, the more of its
 * pieces are therefore sent together; all else is sent at once.
 */
export function createCallsToTell() {
  const calls = new Map<string, ToldCall>()

  function tellNow(call: ToldCall) {
    clearTimeout(call.timer)
    const { waiting } = call
    call.timer = undefined
    call.waiting = undefined
    call.time = performance.now()
    waiting?.()
  }

  return {
    add({ toolId, status, output = '' }: ACPToolCallInfo, tell: () => void) {
      const call = calls.get(toolId) ?? { time: -Infinity }
      calls.set(toolId, call)
      call.waiting = tell
      const rest = call.time + output.length / CHARACTERS_PER_MS - performance.now()
      // Timers cannot wait for less than a millisecond.
      if (status !== 'executing' || rest < 1)
        tellNow(call)
      else
        call.timer ??= setTimeout(tellNow, rest, call)
    },
    /** Tells at once what still waits: at the end of a turn, or when the user is asked something. */
    flush() {
      calls.forEach(tellNow)
      calls.clear()
    },
  }
}
