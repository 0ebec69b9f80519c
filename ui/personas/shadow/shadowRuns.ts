import type { ComputedRef, Ref } from 'vue'
import type { Result } from '#ui/core/result.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { ShadowPersonaSettings } from '#ui/data/schema/personaRecords.ts'
import type { ShadowPersonaQueueRow, ShadowPersonaRow } from '#ui/data/schema/schema.ts'
import type { ShadowRunRequest } from './runShadowPersona.ts'
import { until, useTimeoutFn } from '@vueuse/core'
import { computed, onScopeDispose, ref, shallowReactive, shallowRef, watch } from 'vue'
import { untilAborted } from '#shared/untilAborted.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { isSplitBusy } from '#ui/chat/session/splitState.ts'
import { runJob } from '#ui/core/background/jobs.ts'
import { useStreamingFlag } from '#ui/core/conversations/streamingFlag.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { useWorkspaceLockStore } from '#ui/data/lock/workspaceLockStore.ts'
import { addToShadowPersonaQueue, createShadowPersonaOutput, listShadowPersonaQueue, removeFromShadowPersonaQueue } from '#ui/data/personas/shadowPersonas.ts'
import { timeFor } from '#ui/models/call/timeFor.ts'
import { formatModelErrorMessage } from '#ui/models/oneShot/modelErrorMessages.ts'
import { useSplitTurnstileQueue } from '#ui/prompts/turnstiles/queue/splitQueues.ts'
import { isRunDue } from './shadowContext.ts'

type Settings = ShadowPersonaSettings | null

export interface ShadowRun {
  /** The id of its queue item. */
  id: string
  conversationId: string
  /** The replies that it has read. */
  replies: number
  stop: () => void
}

/** What the conversation on the screen says of its shadow persona. */
interface ShadowSurroundings {
  shadowPersonas: Ref<readonly ShadowPersonaRow[]>
  /** Resolves when the shadow personas are read. */
  loaded: Promise<unknown>
  attached: ComputedRef<ShadowPersonaRow | undefined>
  settings: ComputedRef<Settings>
  watchedSplits: ComputedRef<string[]>
  changeSettings: (conversationId: string, change: (settings: Settings) => Settings) => Promise<Result<unknown>>
  onStored: (conversationId: string) => Promise<unknown>
}

/** Replies may follow each other, as those of a crew do: one run reads them all. */
const QUIET_MS = 1000
/** A run may take this long, even if the shadow persona allows less. */
const LEAST_TIME_LIMIT_MS = 60_000
/** How long a reply may pause once it has begun. */
const LONGEST_SILENCE_MS = 90_000
const ERROR_LIFE_MS = 7000
const NOTICE_LIFE_MS = 3000
const MOST_ITEMS = 100

/** When shadow personas run, and what waits for them: one run at a time, for the conversation on the screen. */
export function useShadowRuns({ shadowPersonas, loaded, attached, settings, watchedSplits, changeSettings, onStored }: ShadowSurroundings) {
  const session = useActiveTextConversationSession()
  const lock = useWorkspaceLockStore()
  const conversationId = computed(() => session.activeConversation.id)
  /** The queue, with the item that is running. */
  const items = shallowRef<readonly ShadowPersonaQueueRow[]>([])
  const run = shallowRef<ShadowRun>()
  const runText = ref('')
  /** By conversation, until its next run. */
  const failures = shallowReactive(new Map<string, { message: string, replies: number }>())
  /** The replies that the next run is for, by conversation. */
  const newReplies = new Map<string, string[]>()
  const inSteps = new Set<string>()

  const itemsLoaded = listShadowPersonaQueue()
    .then(rows => items.value = [...rows.unwrap(), ...items.value])
    .catch(error => logError('The queue of the shadow personas could not be read', error))

  const readReplies = (id: string) => conversationId.value === id ? settings.value?.messageCountSinceProcess ?? 0 : 0

  /** Answers how many of the dropped items were still waiting. */
  async function dropItems(matches: (item: ShadowPersonaQueueRow) => boolean): Promise<number> {
    const dropped = items.value.filter(matches)
    const waiting = dropped.filter(({ id }) => id !== run.value?.id)
    items.value = items.value.filter(item => !matches(item))
    if (waiting.length < dropped.length)
      run.value?.stop()
    await Promise.all(dropped.map(({ id }) => removeFromShadowPersonaQueue(id)))
    return waiting.length
  }

  async function process(
    item: ShadowPersonaQueueRow,
    shadowPersona: ShadowPersonaRow,
    { replies, ...request }: { replies: number } & Omit<ShadowRunRequest, 'shadowPersona' | 'conversationId'>,
  ): Promise<void> {
    const { runShadowPersona } = await import('./runShadowPersona.ts')
    const output = await untilAborted(runShadowPersona({ shadowPersona, conversationId: item.conversationId, ...request }), request.signal)
    if (!(await createShadowPersonaOutput({ ...output, triggerMessageIds: item.contextSnapshot?.triggerMessageIds })).unwrap())
      return
    // Later replies count for the next run.
    await changeSettings(item.conversationId, settings => settings?.shadowPersonaId === shadowPersona.id
      ? { ...settings, lastProcessedAt: new Date().toISOString(), messageCountSinceProcess: Math.max(0, (settings.messageCountSinceProcess ?? 0) - replies) }
      : settings)
    await onStored(item.conversationId)
  }

  function tellFailure(id: string, replies: number, error: unknown): void {
    const { message, severity } = formatModelErrorMessage({
      errorMessage: error,
      contextLimitMessage: t('conversation.contextSizeError.detail'),
      tooSlowMessage: t('oneShot.shadowPersonaTooSlow'),
      fallbackMessage: t('modelCall.failed'),
    })
    failures.set(id, { message, replies })
    useAppToast().add({ severity, summary: t('shadowPersonas.title', {}, 1), detail: message, life: ERROR_LIFE_MS })
  }

  /** Runs what waits for the conversation on the screen, unless the workspace is locked. A run that the end of the page cuts off begins anew with the next page. */
  async function runQueue(): Promise<void> {
    await Promise.all([loaded, itemsLoaded])
    const item = items.value.find(item => item.conversationId === conversationId.value)
    if (run.value || !item || lock.isWorkspaceLocked)
      return
    const { conversationId: id } = item
    const shadowPersona = shadowPersonas.value.find(({ id }) => id === item.shadowPersonaId)
    const stopper = new AbortController()
    let isStopped = false
    const splitIds = [...watchedSplits.value]
    // What is still being written counts for the next run.
    const replies = Math.max(0, readReplies(id) - splitIds.filter(id => useStreamingFlag(id).value).length)
    run.value = {
      id: item.id,
      conversationId: id,
      replies,
      stop() {
        isStopped = true
        stopper.abort()
      },
    }
    const giveUp = () => stopper.abort(new Error(t('oneShot.shadowPersonaTooSlow')))
    let model: ModelInfo | undefined
    const limit = useTimeoutFn(giveUp, () => Math.max(shadowPersona?.config.maxProcessingTimeMs ?? 0, timeFor(model, LEAST_TIME_LIMIT_MS)))
    const silence = useTimeoutFn(giveUp, () => timeFor(model, LONGEST_SILENCE_MS), { immediate: false })
    const onModel = (found: ModelInfo) => {
      if (stopper.signal.aborted)
        return
      model = found
      // From now on the limit is that of the model.
      limit.start()
    }
    const onText = (text: string) => {
      if (stopper.signal.aborted)
        return
      runText.value = text
      silence.start()
    }
    runText.value = ''
    failures.delete(id)
    let isPageLeft = false
    try {
      if (shadowPersona) {
        await runJob({ name: shadowPersona.name, isQuiet: true, leaving: 'stop' }, ({ signal }) => {
          signal.addEventListener('abort', () => isPageLeft = true)
          return process(item, shadowPersona, { replies, splitIds, signal: AbortSignal.any([signal, stopper.signal]), onModel, onText })
        })
      }
    }
    catch (error) {
      if (isPageLeft)
        return
      if (!isStopped)
        tellFailure(id, replies, error)
      else if (items.value.includes(item))
        failures.set(id, { message: '', replies: readReplies(id) })
    }
    finally {
      limit.stop()
      silence.stop()
      run.value = undefined
    }
    await dropItems(({ id }) => id === item.id)
    void runQueue()
  }

  const isWaiting = computed(() => items.value.some(item => item.conversationId === conversationId.value && item.id !== run.value?.id))

  /** Puts a run behind those that wait. */
  async function queueProcessing(triggerType: 'manual' | 'auto' = 'manual'): Promise<void> {
    const { id, isTransient, title } = session.activeConversation
    if (!attached.value || isTransient)
      return
    if (items.value.length >= MOST_ITEMS) {
      return useAppToast().add({
        severity: 'warn',
        summary: t('shadowPersonas.queueFullToast.summary'),
        detail: t('shadowPersonas.queueFullToast.detail'),
        life: 5000,
      })
    }
    const now = new Date().toISOString()
    const item: ShadowPersonaQueueRow = {
      id: generateId(),
      conversationId: id,
      shadowPersonaId: attached.value.id,
      status: 'queued',
      priority: triggerType === 'manual' ? 'high' : 'normal',
      contextSnapshot: {
        messageCountAtQueue: readReplies(id),
        monitoredSplits: [...watchedSplits.value],
        triggerMessageIds: newReplies.get(id) ?? [],
        triggerType,
        queuedAt: now,
        lastProcessedAt: settings.value?.lastProcessedAt,
      },
      conversationSnapshot: { isTransient, conversationTitle: title },
      processingMetadata: null,
      estimatedProcessingTimeMs: null,
      positionInQueue: null,
      createdAt: now,
      updatedAt: now,
    }
    newReplies.delete(id)
    items.value = [...items.value, item]
    const added = await addToShadowPersonaQueue(item)
    // An item that could not be stored runs all the same, unless the program ends first.
    if (added.isErr)
      logError('A run of a shadow persona could not be stored', added.error)
    await runQueue()
  }

  /** One waiting run is enough: it reads all that was said before it begins. */
  const triggerProcessing = (triggerType?: 'manual' | 'auto') => isWaiting.value ? runQueue() : queueProcessing(triggerType)

  /** Counts a reply that has begun. The replies of a turnstile count once, when it stops running. */
  async function onReplyBegun(
    { conversationId: id, chatSplitId, messageId }: { conversationId: string, chatSplitId: string, messageId: string },
  ): Promise<void> {
    const { isRunning } = useSplitTurnstileQueue(chatSplitId)
    if (isRunning.value) {
      if (inSteps.has(chatSplitId))
        return
      inSteps.add(chatSplitId)
      await until(isRunning).toBe(false)
      inSteps.delete(chatSplitId)
    }
    const isShown = conversationId.value === id
    if (isShown && !settings.value?.isActive)
      return
    const splits = isShown ? [...watchedSplits.value] : undefined
    const counted = await changeSettings(id, (settings) => {
      const monitoredSplits = splits ?? settings?.monitoredSplits
      if (!settings?.isActive || !monitoredSplits?.includes(chatSplitId))
        return settings
      newReplies.set(id, [...newReplies.get(id) ?? [], messageId])
      return { ...settings, monitoredSplits, messageCountSinceProcess: (settings.messageCountSinceProcess ?? 0) + 1 }
    })
    if (counted.isErr)
      logError('A reply could not be counted for the shadow persona', counted.error)
  }

  /** After a failure, the next run waits for another reply. */
  const isEnoughSaid = computed(() => {
    const replies = readReplies(conversationId.value)
    const read = run.value?.conversationId === conversationId.value ? run.value.replies : 0
    return attached.value !== undefined && settings.value?.isActive === true && !session.activeConversation.isTransient && !isWaiting.value
      && !lock.isWorkspaceLocked
      && failures.get(conversationId.value)?.replies !== replies
      && isRunDue(attached.value.config, replies - read)
  })
  const isQuiet = computed(() => !watchedSplits.value.some(id => isSplitBusy(id) || useSplitTurnstileQueue(id).isRunning.value))
  watch([isEnoughSaid, isQuiet, conversationId], ([isEnoughSaid, isQuiet], _, onCleanup) => {
    if (!isEnoughSaid || !isQuiet)
      return
    const timer = setTimeout(() => void triggerProcessing('auto'), QUIET_MS)
    onCleanup(() => clearTimeout(timer))
  }, { immediate: true })
  watch([conversationId, () => lock.isWorkspaceLocked], runQueue, { immediate: true })

  onScopeDispose(onDeleted('conversation', (ids) => {
    ids.forEach(id => newReplies.delete(id))
    return dropItems(item => ids.includes(item.conversationId))
  }))

  return {
    /** The run for the conversation on the screen. */
    run: computed(() => run.value?.conversationId === conversationId.value ? run.value : undefined),
    runText,
    /** What runs and waits for the conversation on the screen. */
    queue: computed(() => items.value.filter(item => item.conversationId === conversationId.value)),
    isWaiting,
    isWaitingForCompletion: computed(() => isEnoughSaid.value && !isQuiet.value),
    failure: computed(() => failures.get(conversationId.value)?.message),
    onReplyBegun,
    triggerProcessing,
    queueProcessing: () => queueProcessing(),
    cancelQueueItem: (id: string) => dropItems(item => item.id === id),
    /** Stops and forgets all runs of the conversation, and tells the user how many were still waiting. */
    async clearQueue(id: string): Promise<void> {
      failures.delete(id)
      const count = await dropItems(item => item.conversationId === id)
      if (count > 0) {
        useAppToast().add({
          severity: 'info',
          summary: t('shadowPersonas.queueClearedToast.summary'),
          detail: t('shadowPersonas.queueClearedToast.detail', { cancelledCount: count }, count),
          life: NOTICE_LIFE_MS,
        })
      }
    },
    /** For a shadow persona that no longer runs by itself. Runs that the user has asked for stay. */
    async dropAutomaticRuns(shadowPersonaId: string): Promise<void> {
      const count = await dropItems(item =>
        item.shadowPersonaId === shadowPersonaId && item.contextSnapshot?.triggerType === 'auto' && item.id !== run.value?.id,
      )
      if (count > 0) {
        useAppToast().add({
          severity: 'info',
          summary: t('shadowPersonas.queueUpdatedToast.summary'),
          detail: t('shadowPersonas.queueUpdatedToast.detail', { cancelledCount: count }, count),
          life: NOTICE_LIFE_MS,
        })
      }
    },
    dropRunsOf: (shadowPersonaId: string) => dropItems(item => item.shadowPersonaId === shadowPersonaId),
  }
}
