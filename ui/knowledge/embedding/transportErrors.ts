/** Facts about a service that could not be reached, carried by the error itself. */
export interface EmbeddingTransportTags {
  embeddingTransportTransient?: boolean
  embeddingTransportRetryExhausted?: boolean
  embeddingTransportRetryAttempts?: number
  embeddingTransportAttemptCount?: number
}

/**
 * There is no i flag, so the text must be lowercased before the test. The word boundaries keep
 * short codes such as eof from matching inside longer words.
 */
const TRANSIENT = /cannot connect to api|other side closed|\beof\b|\beconnreset\b|\beconnrefused\b|err_connection_refused|err_connection_reset|connection refused|\betimedout\b|socket hang up|fetch failed|network error|timed out|\btimeout\b|connection reset|broken pipe|unexpected end of file/

/** What an error says, with its causes: wrappers often tell only that something failed. */
function textOf(error: unknown, depth = 0): string {
  // A thrown string speaks for itself. Anything else that is not an Error gives an empty text,
  // which also ends the walk through the causes.
  if (!(error instanceof Error))
    return typeof error === 'string' ? error : ''
  // The depth limit reads the error and at most four causes below it, so a chain that leads back
  // to itself still ends. An error without a cause is followed through lastError instead.
  const cause = depth < 4 ? textOf(error.cause ?? (error as { lastError?: unknown }).lastError, depth + 1) : ''
  // Numeric codes and empty parts are dropped. A code such as ECONNRESET may be the only hint when
  // the message is vague.
  return [error.message, (error as { code?: unknown }).code, cause].filter(part => typeof part === 'string' && part).join(' ')
}

/** Too many requests, or a server that is starting or overloaded. */
const BUSY = [429, 502, 503, 504]

/**
 * The status code is looked at on the error itself only, while the wording is searched through its
 * causes too. A missing code counts as 0, which is not in the list.
 */
export function isTransientEmbeddingTransportError(error: unknown): boolean {
  return BUSY.includes((error as { statusCode?: number } | undefined)?.statusCode ?? 0) || TRANSIENT.test(textOf(error).trim().toLowerCase())
}

/**
 * The error itself is changed and handed back, so its class, stack and identity stay as they were
 * and it can be thrown on directly.
 */
export const tagEmbeddingTransportError = <E extends object>(error: E, tags: EmbeddingTransportTags): E => Object.assign(error, tags)

/**
 * Takes over only tags of the expected type, and gives undefined rather than an empty object when
 * there are none. Null and undefined are accepted.
 */
export function readEmbeddingTransportTags(error: unknown): EmbeddingTransportTags | undefined {
  const tags = error as EmbeddingTransportTags | null | undefined
  const found: EmbeddingTransportTags = {}
  for (const key of ['embeddingTransportTransient', 'embeddingTransportRetryExhausted'] as const) {
    if (typeof tags?.[key] === 'boolean')
      found[key] = tags[key]
  }
  for (const key of ['embeddingTransportRetryAttempts', 'embeddingTransportAttemptCount'] as const) {
    if (typeof tags?.[key] === 'number')
      found[key] = tags[key]
  }
  return Object.keys(found).length ? found : undefined
}

export interface EmbeddingTransportFailureSnapshot { consecutiveFailures: number, totalFailures: number, lastFailureMessage: string | null }

export interface EmbeddingTransportFailureRecord {
  isTransient: boolean
  action: 'none' | 'warn' | 'pause'
  warningReason: 'consecutive' | 'total' | null
  snapshot: EmbeddingTransportFailureSnapshot
}

const WARN_AFTER = 3
const PAUSE_AFTER = 8
const WARN_AFTER_TOTAL = 20

/** Decides when a run that keeps failing to reach its model says so, and when it pauses. One for each run. */
export function createEmbeddingTransportFailurePolicy() {
  let consecutiveFailures = 0
  let totalFailures = 0
  let lastFailureMessage: string | null = null
  // This flag is cleared when a streak ends, so each new streak may warn once. The two below are
  // never cleared: the warning about the total and the pause come at most once for each policy.
  let hasWarned = false
  let hasWarnedOfTotal = false
  let hasPaused = false

  const getSnapshot = (): EmbeddingTransportFailureSnapshot => ({ consecutiveFailures, totalFailures, lastFailureMessage })
  // Ends the streak but keeps the total, so a service that fails now and then still reaches the
  // warning about the total.
  function recordSuccess(): void {
    consecutiveFailures = 0
    hasWarned = false
  }

  // Gives at most one action for a failure, the pause first. In an unbroken streak the 3rd failure
  // warns, the 8th pauses and the 20th warns of the total. Since the limits are compared with >=,
  // a warning that yields to another action comes with a later failure instead of being lost.
  function judge(): Pick<EmbeddingTransportFailureRecord, 'action' | 'warningReason'> {
    if (!hasPaused && consecutiveFailures >= PAUSE_AFTER) {
      hasPaused = true
      return { action: 'pause', warningReason: 'consecutive' }
    }
    if (!hasWarned && consecutiveFailures >= WARN_AFTER) {
      hasWarned = true
      return { action: 'warn', warningReason: 'consecutive' }
    }
    if (!hasWarnedOfTotal && totalFailures >= WARN_AFTER_TOTAL) {
      hasWarnedOfTotal = true
      return { action: 'warn', warningReason: 'total' }
    }
    return { action: 'none', warningReason: null }
  }

  return {
    recordSuccess,
    recordFailure(error: unknown): EmbeddingTransportFailureRecord {
      // Either a true tag or the wording is enough; a tag of false does not overrule the wording.
      // Any other failure ends the streak just as a success does, and leaves the total and the
      // last message alone.
      if (!readEmbeddingTransportTags(error)?.embeddingTransportTransient && !isTransientEmbeddingTransportError(error)) {
        recordSuccess()
        return { isTransient: false, action: 'none', warningReason: null, snapshot: getSnapshot() }
      }
      consecutiveFailures++
      totalFailures++
      // A tagged error may have no text, and then the last message that said something is kept.
      lastFailureMessage = textOf(error) || lastFailureMessage
      // The counters must be raised before this, as both the judgement and the snapshot include
      // the present failure.
      return { isTransient: true, ...judge(), snapshot: getSnapshot() }
    },
  }
}
