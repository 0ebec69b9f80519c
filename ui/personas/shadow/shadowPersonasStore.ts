import type { ShadowPersonaSettings } from '#ui/data/schema/personaRecords.ts'
import type { ShadowPersonaOutputRow, ShadowPersonaQueueRow, ShadowPersonaRow } from '#ui/data/schema/schema.ts'
import type { NewShadowPersona } from '#ui/data/shadowPersonas/shadowPersonas.ts'
import { defineStore } from 'pinia'
import { computed, onScopeDispose, ref, shallowReactive, shallowRef, watch } from 'vue'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { runJob } from '#ui/core/jobs.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { useStreamingFlag } from '#ui/core/streamingFlag.ts'
import { useAppToast } from '#ui/core/toast.ts'
import {
  addToShadowPersonaQueue,
  changeShadowPersonaSettings,
  createShadowPersonaOutput,
  createShadowPersonaRecord,
  deleteShadowPersonaOutput,
  deleteShadowPersonaRecord,
  listShadowPersonaOutputs,
  listShadowPersonaQueue,
  listShadowPersonas,
  removeFromShadowPersonaQueue,
  updateShadowPersonaRecord,
} from '#ui/data/shadowPersonas/shadowPersonas.ts'
import { untilAborted } from '#ui/models/call/untilAborted.ts'
import { formatModelErrorMessage } from '#ui/models/oneShot/modelErrorMessages.ts'
import { isRunDue } from './shadowContext.ts'

type Settings = ShadowPersonaSettings | null
type Trigger = 'manual' | 'auto'

interface ShadowRun {
  /** That of its queue item. */
  id: string
  conversationId: string
  /** The replies that it has read. */
  replies: number
  stop: () => void
}

/** Replies may follow each other, as those of a crew do: one run reads them all. */
const QUIET_MS = 1000
/** A model on the own machine needs it, whatever the shadow persona says. */
const LEAST_TIME_LIMIT_MS = 60_000
const ERROR_LIFE_MS = 7000

const keyOf = (conversationId: string, shadowPersonaId: string) => `${conversationId}-${shadowPersonaId}`

/** Shadow personas, what they noticed, and their runs: one at a time, for the conversation on the screen. */
export const useShadowPersonasStore = defineStore('shadowPersonas', () => {
  const session = useActiveTextConversationSession()
  const shadowPersonas = shallowRef<readonly ShadowPersonaRow[]>([])
  const queue = shallowRef<readonly ShadowPersonaQueueRow[]>([])
  const outputs = shallowReactive(new Map<string, readonly ShadowPersonaOutputRow[]>())
  const run = shallowRef<ShadowRun>()
  const runText = ref('')
  /** By conversation, until its next run. */
  const failures = shallowReactive(new Map<string, { message: string, replies: number }>())
  const isPanelOpen = ref(false)

  async function loadShadowPersonas(): Promise<void> {
    shadowPersonas.value = (await listShadowPersonas()).unwrap()
  }
  const loaded = Promise.all([loadShadowPersonas(), listShadowPersonaQueue().then(rows => queue.value = [...rows.unwrap(), ...queue.value])])
    .catch(error => logError('Shadow personas could not be read', error))

  const conversationId = computed(() => session.activeConversation.id)
  const settings = computed(() => session.activeConversation.shadowPersonaSettings ?? null)
  const attached = computed(() => shadowPersonas.value.find(({ id }) => id === settings.value?.shadowPersonaId))

  /** Copies of a conversation name the splits of the original; then, and where none is named, all that show are watched. */
  const watchedSplits = computed(() => {
    const named = settings.value?.monitoredSplits.filter(id => session.availableSplits.some(split => split.id === id)) ?? []
    return named.length > 0 ? named : session.visibleSplits.map(({ id }) => id)
  })

  /** In the row and on the screen; a conversation that is not saved yet takes it along into its row. */
  async function changeSettings(id: string, change: (settings: Settings) => Settings): Promise<Result<unknown>> {
    const { activeConversation } = session
    if (activeConversation.id === id && activeConversation.isTransient) {
      activeConversation.shadowPersonaSettings = change(activeConversation.shadowPersonaSettings ?? null)
      return Result.ok(true)
    }
    const changed = await changeShadowPersonaSettings(id, change)
    if (changed.isOk && session.activeConversation.id === id)
      session.activeConversation.shadowPersonaSettings = changed.value
    return changed
  }

  async function loadOutputs(id: string, shadowPersonaId: string): Promise<void> {
    const rows = await listShadowPersonaOutputs(id, shadowPersonaId)
    if (rows.isOk)
      outputs.set(keyOf(id, shadowPersonaId), rows.value)
    else
      logError('What a shadow persona has written could not be read', rows.error)
  }

  async function dropItems(matches: (item: ShadowPersonaQueueRow) => boolean): Promise<void> {
    const dropped = queue.value.filter(matches)
    queue.value = queue.value.filter(item => !matches(item))
    await Promise.all(dropped.map(({ id }) => removeFromShadowPersonaQueue(id)))
  }

  const readReplies = (id: string) => conversationId.value === id ? settings.value?.messageCountSinceProcess ?? 0 : 0

  async function process(item: ShadowPersonaQueueRow, shadowPersona: ShadowPersonaRow, { replies, splitIds, signal }: { replies: number, splitIds: string[], signal: AbortSignal }): Promise<void> {
    const { runShadowPersona } = await import('./runShadowPersona.ts')
    const output = await untilAborted(runShadowPersona({ shadowPersona, conversationId: item.conversationId, splitIds, signal, onText: text => runText.value = signal.aborted ? '' : text }), signal)
    if (!(await createShadowPersonaOutput({ ...output, triggerMessageIds: item.contextSnapshot?.triggerMessageIds })).unwrap())
      return
    // Replies that came meanwhile count for the next run.
    await changeSettings(item.conversationId, settings => settings?.shadowPersonaId === shadowPersona.id
      ? { ...settings, lastProcessedAt: new Date().toISOString(), messageCountSinceProcess: Math.max(0, (settings.messageCountSinceProcess ?? 0) - replies) }
      : settings)
    await loadOutputs(item.conversationId, shadowPersona.id)
  }

  function tellFailure(id: string, error: unknown): void {
    const { message, severity } = formatModelErrorMessage({ errorMessage: error, contextLimitMessage: t('conversation.contextSizeError.detail'), fallbackMessage: t('conversation.sendErrorMessage.summary') })
    failures.set(id, { message, replies: readReplies(id) })
    useAppToast().add({ severity, summary: t('shadowPersonas.failed'), detail: message, life: ERROR_LIFE_MS })
  }

  /** Runs what waits for the conversation on the screen. A run that the end of the page cuts off begins anew with the next page. */
  async function runQueue(): Promise<void> {
    await loaded
    const item = queue.value.find(item => item.conversationId === conversationId.value)
    if (run.value || !item)
      return
    const { conversationId: id } = item
    const shadowPersona = shadowPersonas.value.find(({ id }) => id === item.shadowPersonaId)
    const stopper = new AbortController()
    let isStopped = false
    const replies = readReplies(id)
    const splitIds = [...watchedSplits.value]
    run.value = {
      id: item.id,
      conversationId: id,
      replies,
      stop() {
        isStopped = true
        stopper.abort()
      },
    }
    const timer = setTimeout(() => stopper.abort(new Error('Processing timeout')), Math.max(shadowPersona?.config.maxProcessingTimeMs ?? 0, LEAST_TIME_LIMIT_MS))
    runText.value = ''
    failures.delete(id)
    let isPageLeft = false
    try {
      if (shadowPersona) {
        await runJob({ name: shadowPersona.name, isQuiet: true, leaving: 'stop' }, ({ signal }) => {
          signal.addEventListener('abort', () => isPageLeft = true)
          return process(item, shadowPersona, { replies, splitIds, signal: AbortSignal.any([signal, stopper.signal]) })
        })
      }
    }
    catch (error) {
      if (isPageLeft)
        return
      if (isStopped)
        failures.set(id, { message: '', replies: readReplies(id) })
      else
        tellFailure(id, error)
    }
    finally {
      clearTimeout(timer)
      run.value = undefined
    }
    await dropItems(({ id }) => id === item.id)
    void runQueue()
  }

  const isWaiting = computed(() => queue.value.some(item => item.conversationId === conversationId.value && item.id !== run.value?.id))

  async function triggerProcessing(triggerType: Trigger = 'manual'): Promise<void> {
    const { id, isTransient, title } = session.activeConversation
    if (!attached.value || isTransient)
      return
    if (!isWaiting.value) {
      const now = new Date().toISOString()
      const item: ShadowPersonaQueueRow = {
        id: generateId(),
        conversationId: id,
        shadowPersonaId: attached.value.id,
        status: 'queued',
        priority: triggerType === 'manual' ? 'high' : 'normal',
        contextSnapshot: { messageCountAtQueue: readReplies(id), monitoredSplits: [...watchedSplits.value], triggerMessageIds: [], triggerType, queuedAt: now, lastProcessedAt: settings.value?.lastProcessedAt },
        conversationSnapshot: { isTransient, conversationTitle: title },
        processingMetadata: null,
        estimatedProcessingTimeMs: null,
        positionInQueue: null,
        createdAt: now,
        updatedAt: now,
      }
      queue.value = [...queue.value, item]
      const added = await addToShadowPersonaQueue(item)
      // It runs all the same, only not after the end of the program.
      if (added.isErr)
        logError('A run of a shadow persona could not be stored', added.error)
    }
    await runQueue()
  }

  /** Counts a reply that has begun. */
  async function onReplyBegun({ conversationId: id, chatSplitId }: { conversationId: string, chatSplitId: string }): Promise<void> {
    const isShown = conversationId.value === id
    if (isShown && !settings.value?.isActive)
      return
    const splits = isShown ? watchedSplits.value : undefined
    const counted = await changeSettings(id, settings => settings?.isActive && (splits ?? settings.monitoredSplits).includes(chatSplitId)
      ? { ...settings, messageCountSinceProcess: (settings.messageCountSinceProcess ?? 0) + 1 }
      : settings)
    if (counted.isErr)
      logError('A reply could not be counted for the shadow persona', counted.error)
  }

  /** Enough was said, and the watched splits are quiet. After a failure the next reply has to come first. */
  const isDue = computed(() => {
    const replies = readReplies(conversationId.value)
    const read = run.value?.conversationId === conversationId.value ? run.value.replies : 0
    return attached.value !== undefined && settings.value?.isActive === true && !session.activeConversation.isTransient && !isWaiting.value
      && failures.get(conversationId.value)?.replies !== replies
      && isRunDue(attached.value.config, replies - read)
      && !watchedSplits.value.some(id => useStreamingFlag(id).value)
  })
  watch([isDue, conversationId], ([isDue], _, onCleanup) => {
    if (!isDue)
      return
    const timer = setTimeout(() => void triggerProcessing('auto'), QUIET_MS)
    onCleanup(() => clearTimeout(timer))
  }, { immediate: true })

  watch(conversationId, () => {
    // Where it would cover the chat it opens only when it is asked for.
    isPanelOpen.value = settings.value?.isSidebarOpen === true && matchMedia('(min-width: 1024px)').matches
    void runQueue()
  }, { immediate: true })
  watch([conversationId, () => settings.value?.shadowPersonaId], ([id, shadowPersonaId]) => {
    if (shadowPersonaId)
      void loadOutputs(id, shadowPersonaId)
  }, { immediate: true })

  onScopeDispose(onDeleted('conversation', (ids) => {
    if (run.value && ids.includes(run.value.conversationId))
      run.value.stop()
    return dropItems(item => ids.includes(item.conversationId))
  }))

  /** What the user does to the conversation on the screen. */
  const change = (changes: Partial<ShadowPersonaSettings>) => changeSettings(conversationId.value, settings => settings && { ...settings, ...changes })

  async function letGo(matches: (item: ShadowPersonaQueueRow) => boolean): Promise<void> {
    if (queue.value.some(item => item.id === run.value?.id && matches(item)))
      run.value?.stop()
    await dropItems(matches)
  }

  return {
    shadowPersonas,
    attached,
    settings,
    watchedSplits,
    isPanelOpen: computed(() => isPanelOpen.value),
    /** The run for the conversation on the screen. */
    run: computed(() => run.value?.conversationId === conversationId.value ? run.value : undefined),
    runText,
    isWaiting,
    failure: computed(() => failures.get(conversationId.value)?.message),
    /** The newest first. */
    outputs: computed(() => outputs.get(keyOf(conversationId.value, settings.value?.shadowPersonaId ?? '')) ?? []),
    onReplyBegun,
    triggerProcessing,
    updateConversationSettings: change,
    togglePanel(isOpen = !isPanelOpen.value): void {
      isPanelOpen.value = isOpen
      if (settings.value)
        void change({ isSidebarOpen: isOpen })
    },
    async attachShadowPersona(shadowPersonaId: string, monitoredSplits: string[] = watchedSplits.value): Promise<Result<unknown>> {
      const id = conversationId.value
      await letGo(item => item.conversationId === id)
      failures.delete(id)
      isPanelOpen.value = true
      return changeSettings(id, () => ({ shadowPersonaId, isActive: true, monitoredSplits: [...monitoredSplits], messageCountSinceProcess: 0, isSidebarOpen: true }))
    },
    async detachShadowPersona(): Promise<Result<unknown>> {
      const id = conversationId.value
      await letGo(item => item.conversationId === id)
      failures.delete(id)
      return changeSettings(id, () => null)
    },
    /** Creates it, or changes the one with that id. */
    async saveShadowPersona(shadowPersona: NewShadowPersona): Promise<Result<ShadowPersonaRow>> {
      const { id, ...changes } = shadowPersona
      const saved = await (id ? updateShadowPersonaRecord(id, changes) : createShadowPersonaRecord(shadowPersona))
      if (saved.isOk)
        await loadShadowPersonas()
      return saved
    },
    async deleteShadowPersona(id: string): Promise<Result<unknown>> {
      const deleted = await deleteShadowPersonaRecord(id)
      if (deleted.isErr)
        return deleted
      await letGo(item => item.shadowPersonaId === id)
      if (settings.value?.shadowPersonaId === id)
        session.activeConversation.shadowPersonaSettings = null
      await loadShadowPersonas()
      return deleted
    },
    async deleteOutput({ id, conversationId, shadowPersonaId }: ShadowPersonaOutputRow): Promise<Result<unknown>> {
      const deleted = await deleteShadowPersonaOutput(id)
      await loadOutputs(conversationId, shadowPersonaId)
      return deleted
    },
  }
})
