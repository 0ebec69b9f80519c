import type { KnowledgeStackProcessingError } from '#ui/data/schema/knowledgeRecords.ts'
import type { ModelCallError } from '#ui/models/call/refusals/describeModelError.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logDebug } from '#ui/core/log/log.ts'
import { useNotificationLogger } from '#ui/data/notifications/notificationLogger.ts'
import { isQuotaUsedUp } from '../embedding/serviceLimits.ts'
import { createEmbeddingTransportFailurePolicy } from '../embedding/transportErrors.ts'
import { UnusableModel } from '../embedding/unusableModel.ts'
import { DIMENSION_MISMATCH } from '../records/indexState.ts'
import { buildProcessingError } from '../records/processingErrors.ts'

/** Files in a row that could not reach the model: the next thousand would not either. */
const PAUSE_AFTER_FILES = 5
/** Servers have words of their own for a model that embeds nothing. */
const HOPELESS = /disk is full|ENOSPC|Visual C\+\+ runtime|Failed to set up transformers cache|not support embeddings/

/** All items that follow would fail alike: the stack needs a new index, the disk has no room, the model, its key or its quota does not serve. */
function isHopeless(thrown: unknown): boolean {
  const { message = '', statusCode = 0, reason } = thrown as Partial<ModelCallError>
  return thrown instanceof UnusableModel || message.startsWith(DIMENSION_MISMATCH) || HOPELESS.test(message) || [401, 403, 404].includes(statusCode)
    || reason === 'refused' || isQuotaUsedUp(thrown)
}

export interface FailedSource { id: string, type: string, name: string }

/** What failures mean for a run: most are only marked, some warn the user, some pause it. */
export function createRunFailures(knowledgeStackId: string) {
  const policy = createEmbeddingTransportFailurePolicy()
  let last: { error: KnowledgeStackProcessingError, source: FailedSource } | undefined
  let pauseReason: string | undefined
  let failedFilesInRow = 0

  function pause(message: string, metadata: Record<string, unknown>): void {
    pauseReason = message
    useNotificationLogger().exposeError({ message, metadata })
  }

  return {
    /** Of the stack's own items, by their ids. */
    ofItems: new Map<string, KnowledgeStackProcessingError>(),
    getLast: () => last,
    /** Why the run does not go on, if so. */
    getPauseReason: () => pauseReason,

    recordSuccess(): void {
      policy.recordSuccess()
      failedFilesInRow = 0
    },

    record(thrown: unknown, source: FailedSource): KnowledgeStackProcessingError {
      const error = buildProcessingError(source.id, source.type, `compose ${source.type}`, thrown)
      last = { error, source }
      const { isTransient, action, warningReason, snapshot } = policy.recordFailure(thrown)
      if (isTransient)
        error.context = { ...error.context, extraContext: { embeddingTransportFailure: { ...snapshot, action, warningReason } } }
      if (source.type === 'file')
        failedFilesInRow = isTransient ? failedFilesInRow + 1 : 0
      const place = { knowledgeStackId, itemId: source.id, itemName: source.name }
      const metadata = { action: 'composeEmbeddingTransportFailure', ...place, ...snapshot }
      // Sources that were being composed at the pause fail as well.
      if (pauseReason !== undefined) {
        logDebug('[ks2] failed after the pause', source.name)
      }
      else if (isHopeless(thrown)) {
        pause(error.message, place)
      }
      else if (failedFilesInRow >= PAUSE_AFTER_FILES) {
        pause(t('knowledgeStack.problems.pausedAfterFiles', { count: failedFilesInRow }), metadata)
      }
      else if (action === 'pause') {
        pause(t('knowledgeStack.problems.pausedAfterCalls', { count: snapshot.consecutiveFailures }), metadata)
      }
      else if (action === 'warn') {
        const message = warningReason === 'total'
          ? t('knowledgeStack.problems.unstableTotal', { count: snapshot.totalFailures })
          : t('knowledgeStack.problems.unstableInRow', { count: snapshot.consecutiveFailures })
        useNotificationLogger().exposeWarn({ message, metadata })
      }
      return error
    },
  }
}
