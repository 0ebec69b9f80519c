import type { RegistryModel } from '#ui/models/providers/languageModelProvider.ts'
import type { OutputKeeper } from '../outputs/outputKeeper.ts'
import type { MediaRun, MediaSession } from '../session/mediaSession.ts'
import type { MediaStudioHistoryItem, MediaStudioPromptEntry, NewOutput } from '../session/mediaState.ts'
import type { MediaOutcome } from './mediaRequest.ts'
import { useEventBus } from '@vueuse/core'
import { restoreIfArchived } from '#ui/chat/conversationActions/restoreIfArchived.ts'
import { useSplitTurn } from '#ui/chat/send/splitTurn.ts'
import { setSplitStreamingFlag } from '#ui/chat/send/streamingSplits.ts'
import { useSplitPrompt } from '#ui/chat/session/splitState.ts'
import { promptDraftKey } from '#ui/chat/split/useStoredPrompt.ts'
import { PAGE_LEAVES, runJob } from '#ui/core/background/jobs.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'
import { applyNewOutputsToContext } from '../context/contextOutputs.ts'
import { deriveOutputTitle } from '../outputs/outputTitle.ts'
import { hydrateMediaStudioState, keepExisting, persistMediaStudioState, showOutputs } from '../session/mediaSession.ts'
import { addGeneration, lastOutputs } from '../session/mediaState.ts'
import { refreshSessionTitle } from '../session/nameSession.ts'
import { storeSession } from '../session/storeSession.ts'

export interface ModelResult extends MediaOutcome { model: RegistryModel, items: NewOutput[] }

/** Without a time it stays until it is closed. */
export const warn = (detail: string, life?: number): void => useAppToast().add({ severity: 'warn', summary: t('warning'), detail, life })

/** The prompt has been answered: nobody should pay for it again by mistake. What was written since stays. */
function clearPrompt({ splitId }: MediaSession, answered: string): void {
  const written = useSplitPrompt(splitId)
  if (written.value.trim() === answered)
    written.value = ''
  // The draft does not follow the prompt while another conversation is open.
  const draft = useDraft(() => promptDraftKey(splitId))
  if (draft.value?.trim() === answered)
    draft.value = undefined
}

/** Says why something is missing, beside what the run has given, or else beside the outputs before it. */
function showFailure(session: MediaSession, message: string, outputIds: string[] = []): void {
  session.failure = { message, outputIds: outputIds.length > 0 ? outputIds : lastOutputs(session.state.history) }
  // While an earlier output is shown, nothing else tells of the failure.
  warn(message, session.isRunShown ? 3500 : undefined)
  if (session.isRunShown)
    showOutputs(session, session.failure.outputIds)
}

/** Gives outputs their place in the session and with their prompt. */
async function addOutputs(session: MediaSession, entry: MediaStudioPromptEntry, outputs: readonly NewOutput[]): Promise<MediaStudioHistoryItem[]> {
  // A file that came early may have been deleted meanwhile, and a drawing may have become an output of its own.
  const items = addGeneration(session.state, await keepExisting(outputs))
  const stored = session.state.promptHistory.find(({ id }) => id === entry.id)
  if (stored && items.length > 0)
    stored.historyAttachmentId = items.at(-1)!.attachmentId
  return items
}

/** Outputs enter the session all at once, those of models that were done before a stop as well. */
async function takeIn(session: MediaSession, entry: MediaStudioPromptEntry, results: readonly ModelResult[], isStopped: boolean): Promise<void> {
  const { state } = session
  const items = await addOutputs(session, entry, results.flatMap(({ items }) => items))
  const ids = items.map(({ attachmentId }) => attachmentId)
  const responseText = [...new Set(results.flatMap(({ responseText }) => responseText ?? []))].join('\n\n')
  const errors = results.flatMap(({ errorMessage, isAborted }) => errorMessage && !isAborted ? errorMessage : [])
  const stored = state.promptHistory.find(({ id }) => id === entry.id)
  if (stored && responseText)
    stored.responseText = responseText

  if (items.length > 0) {
    clearPrompt(session, entry.prompt)
    await applyNewOutputsToContext(session, items)
    await refreshSessionTitle(session)
  }
  else if (responseText && !isStopped) {
    session.answer = { text: responseText, modelName: results.find(result => result.responseText)!.model.name }
  }
  if (errors.length > 0)
    showFailure(session, errors.join('\n'), ids)
  // If the user looks at an earlier output, it stays on the stage.
  else if (session.isRunShown && items.length > 0)
    showOutputs(session, ids)
}

/** Pictures that come after a stop are outputs like all others. They have a job of their own: the run does not wait for them. */
export function takeInLate(
  session: MediaSession,
  entry: MediaStudioPromptEntry,
  { items, keep }: ReturnType<OutputKeeper['ofModel']>,
  late: Promise<readonly unknown[]>,
  giveUp: () => void,
): void {
  const { state, conversationId, splitId } = session
  runJob({ name: t('mediaStudio.run.job', { title: deriveOutputTitle(entry.prompt) }), writesInto: [conversationId, splitId] }, async ({ signal }) => {
    signal.addEventListener('abort', giveUp)
    const files = await late
    if (files.length === 0)
      return
    const notKept = await keep(files, 'image')
    const outputs = await addOutputs(session, entry, items)
    if (notKept)
      warn(notKept)
    if (!session.isGenerating && state.spotlightImageIds.length === 0)
      showOutputs(session, outputs.map(({ attachmentId }) => attachmentId))
    await refreshSessionTitle(session)
    await persistMediaStudioState(session)
  }).catch(error => logError('A picture that came after a stop could not be taken in', error))
}

/** No service keeps a video for longer. */
const LONGEST_KEPT_MS = 7 * 24 * 3_600_000

/** Whether it is worth asking for its video another time, after a try that failed for want of a connection. */
export const canStillCome = ({ run }: MediaStudioPromptEntry): boolean => run?.job !== undefined && Date.now() - run.startedAt < LONGEST_KEPT_MS

/** Whether the run goes on when the session is opened again: only a video that is still being made can be fetched later. */
function goesOn(entry: MediaStudioPromptEntry, { isLeaving, isUnreached }: { isLeaving: boolean, isUnreached: boolean }): boolean {
  return isLeaving ? entry.run?.job !== undefined : isUnreached && canStillCome(entry)
}

interface RunOptions {
  /** The first model is named during the run. */
  models: readonly Pick<RegistryModel, 'name' | 'metadata'>[]
  /** How many outputs are to come. */
  count: number
}

type Work = (signal: AbortSignal) => Promise<ModelResult[]>

/** Does the work of a run that has begun. The stored session knows of it as long as it goes on. */
async function workOff(session: MediaSession, entry: MediaStudioPromptEntry, work: Work, signal: AbortSignal): Promise<void> {
  const { state } = session
  const findStored = () => state.promptHistory.find(({ id }) => id === entry.id)
  if (!findStored())
    state.promptHistory.push(entry)
  // Stored with its `run`, the entry tells the next start if this run was cut off.
  await persistMediaStudioState(session)
  let isUnreached = false
  try {
    const results = await work(signal)
    isUnreached = results.some(result => result.isUnreached)
    await takeIn(session, entry, results, signal.aborted)
  }
  finally {
    const stored = findStored()
    if (stored && !goesOn(stored, { isLeaving: signal.reason === PAGE_LEAVES, isUnreached }))
      delete stored.run
    await persistMediaStudioState(session)
  }
}

/** Runs what one prompt has ordered, as a job that outlives the screen. Everything shows in the session. */
export async function runMedia(session: MediaSession, entry: MediaStudioPromptEntry, { models: [model], count }: RunOptions, work: Work): Promise<void> {
  const { splitId } = session
  if (session.isGenerating)
    return
  // Set at once, so that the second of two quick presses finds it.
  session.isGenerating = true
  const title = deriveOutputTitle(entry.prompt)
  const stopper = new AbortController()
  const release = useSplitTurn(splitId).hold()
  const stopListening = useEventBus(BUS_MESSAGES.FORCE_STOP_STREAMING).on(({ splitIds }) => (!splitIds || splitIds.includes(splitId)) && stopper.abort())
  try {
    await hydrateMediaStudioState(session)
    if (!await storeSession(session, title))
      return warn(t('mediaStudio.errors.notStored'), 2500)
    const { conversationId } = session
    await restoreIfArchived(conversationId)
    await runJob({ name: t('mediaStudio.run.job', { title }), writesInto: [conversationId, splitId] }, async ({ signal: leaving }) => {
      session.failure = undefined
      const run: MediaRun = {
        prompt: entry.prompt,
        modelName: model!.name,
        makesVideos: model!.metadata.purpose?.video === true,
        count,
        startedAt: Date.now(),
        arrived: [],
        frames: {},
        stop: () => stopper.abort(),
      }
      Object.assign(session, { run, isRunShown: true, isComparing: false })
      void setSplitStreamingFlag({ chatSplitId: splitId, conversationId, isStreaming: true })
      await workOff(session, entry, work, AbortSignal.any([leaving, stopper.signal]))
    })
  }
  catch (error) {
    if ((error as Error).name === 'AbortError')
      return
    logError('A media run has failed', error)
    showFailure(session, (error as Error).message || t('mediaStudio.errors.failed'))
  }
  finally {
    stopListening()
    const arrived = session.run?.arrived ?? []
    session.run = undefined
    session.isRunShown = false
    session.isGenerating = false
    arrived.forEach(({ url }) => URL.revokeObjectURL(url))
    void setSplitStreamingFlag({ chatSplitId: splitId, conversationId: session.conversationId, isStreaming: false })
    release()
  }
}

/** Notes in the stored session where a video that is being made can be fetched. */
export async function noteJob(session: MediaSession, { id }: MediaStudioPromptEntry, job: NonNullable<MediaStudioPromptEntry['run']>['job']): Promise<void> {
  const run = session.state.promptHistory.find(entry => entry.id === id)?.run
  if (!run || run.job === job)
    return
  run.job = job
  await persistMediaStudioState(session)
}
