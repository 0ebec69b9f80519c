import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { EffectiveStacksInfo } from './querySettings.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { useNotificationLogger } from '#ui/data/notifications/notificationLogger.ts'
import { isBehind, isLeftHalfway } from '../composing/queuedItems.ts'
import { isSearchable } from '../records/indexState.ts'
import { hasClassicStore } from '../records/nextGenMarker.ts'
import { knowledgeStackQueryDefaults } from './querySettings.ts'

/** The warning stays until the user closes it: a reply without the stacks looks like any other. */
function warn(stage: string, message: string, knowledgeStackId?: string, summary = t('knowledgeStack.sources.notUsed')): void {
  useAppToast().add({ severity: 'warn', summary, detail: message })
  void useNotificationLogger().exposeWarn({ message, metadata: { type: 'ks', stage, knowledgeStackId } })
}

const told = new Set<string>()

/** For warnings that may hold for weeks: the user need not read them with every reply. */
export function warnOnce(key: string, message: string, knowledgeStackId?: string, summary?: string): void {
  if (!told.has(key))
    warn('search', message, knowledgeStackId, summary)
  told.add(key)
}

/** Whether the stack is composed from the beginning, so that only a part of it can be found. A stack that only takes in changes keeps its chunks meanwhile. */
const isComposedAnew = (stack: KnowledgeStackRow) => stack.status === 'processing' && !stack.vectorInfo?.totalChunks && !hasClassicStore(stack)

export function tellMissingPart(stack: KnowledgeStackRow): void {
  if (isComposedAnew(stack))
    return warn('search', t('knowledgeStack.sources.onlyPart', { stack: stack.title }), stack.id)
  if (isLeftHalfway(stack))
    warnOnce(`${stack.id} half`, t('knowledgeStack.sources.onlyHalf', { stack: stack.title }), stack.id)
  else if (isBehind(stack))
    warnOnce(stack.id, t('knowledgeStack.sources.changed', { stack: stack.title }), stack.id, t('knowledgeStack.sources.changesUnknown'))
  else
    [stack.id, `${stack.id} half`].forEach(key => told.delete(key))
}

export function tellOnlyWords(stack: KnowledgeStackRow, reason: string): void {
  warn('search', t('knowledgeStack.sources.onlyWords', { stack: stack.title, reason }), stack.id)
}

/** A stack that has yet to be composed may stay so for weeks, so the user is told once. */
export function tellNotSearched(stack: KnowledgeStackRow, reason: string): void {
  const message = t('knowledgeStack.sources.notSearched', { stack: stack.title, reason })
  if (isSearchable(stack) || stack.status === 'processing')
    warn('search', message, stack.id)
  else
    warnOnce(`${stack.id} ${reason}`, message, stack.id)
}

/** For when personal data could not be removed. */
export function tellNothingSent(reason: string): void {
  warn('piiScrubbing', t('knowledgeStack.sources.nothingSent', { reason }))
}

/** Nobody misses what the lowest threshold leaves out, and a model that searches by itself may ask in other words: then the user is not told. */
export function tellNothingClose(chatSplitId: string, { knowledgeStackIds, similarityThreshold, mode }: EffectiveStacksInfo, answering: string[]): void {
  if (similarityThreshold > knowledgeStackQueryDefaults.similarityThreshold.low && mode === 'push')
    warnOnce(`${chatSplitId} ${knowledgeStackIds} ${similarityThreshold}`, t('knowledgeStack.sources.nothingClose', { stack: formatList(answering) }))
}
