import type { RegistryModel } from '#ui/models/providers/languageModelProvider.ts'
import type { MediaSession } from '../session/mediaSession.ts'
import type { MediaStudioPromptEntry, NewOutput } from '../session/mediaState.ts'
import type { MediaOutcome } from './mediaRequest.ts'
import { useEventBus } from '@vueuse/core'
import { useSplitTurn } from '#ui/chat/send/splitTurn.ts'
import { setSplitStreamingFlag } from '#ui/chat/send/streamingSplits.ts'
import { selectedAttachments } from '#ui/chat/split/splitChoices.ts'
import { useSplitPrompt } from '#ui/chat/split/splitState.ts'
import { useSplitAttachmentsStore } from '#ui/context/store/splitAttachmentsStore.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { runJob } from '#ui/core/jobs.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/toast.ts'
import { untilAborted } from '#ui/models/call/untilAborted.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { applyNewOutputsToContext } from '../context/contextOutputs.ts'
import { createOutputKeeper } from '../outputs/outputKeeper.ts'
import { deriveOutputTitle } from '../outputs/outputTitle.ts'
import { hydrateMediaStudioState, keepExisting, persistMediaStudioState, showOutputs } from '../session/mediaSession.ts'
import { addGeneration } from '../session/mediaState.ts'
import { refreshSessionTitle } from '../session/nameSession.ts'
import { storeSession } from '../session/storeSession.ts'
import { planPictures } from '../videos/videoAbilities.ts'
import { generateMediaForModel } from './generateMediaForModel.ts'
import { buildMediaGenerationInput } from './generationInput.ts'
import { abilitiesOf } from './mediaModels.ts'

interface ModelResult extends MediaOutcome { model: RegistryModel, items: NewOutput[] }

const warn = (detail: string, life = 2500) => useAppToast().add({ severity: 'warn', summary: t('warning'), detail, life })

/** Providers work side by side, the models of one provider in turn. In the order of the providers. */
async function askModels(session: MediaSession, models: readonly RegistryModel[], { entry, count, signal }: { entry: MediaStudioPromptEntry, count: number, signal: AbortSignal }): Promise<ModelResult[]> {
  await untilAborted(useSplitAttachmentsStore(session.splitId).attachmentsStore.untilArrived(), signal)
  const input = await buildMediaGenerationInput({ prompt: entry.prompt, attachmentIds: selectedAttachments(session.splitId).map(({ id }) => id) })
  const keeper = createOutputKeeper({ session, title: deriveOutputTitle(entry.prompt), prompt: input.historyPrompt, source: 'generation' })
  const abilities = session.run?.makesVideos ? abilitiesOf(models[0]!) : undefined
  if (abilities)
    session.run!.frames = planPictures(input.pictures.map(({ id }) => id), session.frameRoles, abilities)
  const groups = [...Map.groupBy(models, ({ providerId }) => providerId)]
  const results = await Promise.all(groups.map(async ([providerId, ofProvider]) => {
    const provider = useLanguageModelsRegistryStore().findLanguageModelProvider({ providerId })
    const done: ModelResult[] = []
    for (const model of ofProvider) {
      const { items, keep } = keeper.ofModel(model)
      const outcome = !provider ? { errorMessage: t('modelCall.modelNotFound') } : await generateMediaForModel({ session, model, provider, input, count, signal, keep }).catch((error: Error): MediaOutcome => signal.aborted ? { isAborted: true } : { errorMessage: error.message || t('mediaStudio.errors.failed') })
      done.push({ ...outcome, model, items: items.map(item => outcome.responseText ? { ...item, responseText: outcome.responseText } : item) })
      if (outcome.isAborted)
        break
    }
    return done
  }))
  return results.flat()
}

/** Outputs enter the session all at once, those of models that were done before a stop as well. */
async function takeIn(session: MediaSession, entry: MediaStudioPromptEntry, results: readonly ModelResult[], isStopped: boolean): Promise<void> {
  const { state, splitId } = session
  // A file that came early may have been deleted meanwhile, and a drawing may have become an output of its own.
  const items = addGeneration(state, await keepExisting(results.flatMap(({ items }) => items)))
  const ids = items.map(({ attachmentId }) => attachmentId)
  const responseText = [...new Set(results.flatMap(({ responseText }) => responseText ?? []))].join('\n\n')
  const errors = results.flatMap(({ errorMessage, isAborted }) => errorMessage && !isAborted ? errorMessage : [])
  const stored = state.promptHistory.find(({ id }) => id === entry.id)
  if (stored)
    Object.assign(stored, ids.length > 0 && { historyAttachmentId: ids.at(-1) }, responseText && { responseText })

  if (items.length > 0) {
    const prompt = useSplitPrompt(splitId)
    if (prompt.value.trim() === entry.prompt)
      prompt.value = ''
    await applyNewOutputsToContext(session, items)
    await refreshSessionTitle(session)
  }
  else if (responseText && !isStopped) {
    session.answer = { text: responseText, modelName: results.find(result => result.responseText)!.model.name }
  }
  if (errors.length > 0) {
    session.failure = { message: errors.join('\n'), outputIds: ids }
    warn(errors[0]!, 3500)
  }
  // Who looks at an earlier output meanwhile goes on doing so.
  if (session.isRunShown && (items.length > 0 || errors.length > 0))
    showOutputs(session, ids)
}

/** Asks the models for outputs of what stands in the prompt. Everything shows in the session. */
export async function generateMedia(session: MediaSession, models: readonly RegistryModel[]): Promise<void> {
  const { splitId, state } = session
  const prompt = useSplitPrompt(splitId).value.trim()
  const [model] = models
  if (session.isGenerating)
    return
  if (!prompt)
    return warn(t('mediaStudio.errors.noPrompt'))
  if (!model)
    return warn(t('mediaStudio.errors.noModel'))

  // At once: the second of two quick presses must find it.
  session.isGenerating = true
  const stopper = new AbortController()
  const turn = useSplitTurn(splitId)
  const release = turn.hold()
  const stopListening = useEventBus(BUS_MESSAGES.FORCE_STOP_STREAMING).on(({ splitIds }) => (!splitIds || splitIds.includes(splitId)) && stopper.abort())
  // What is changed from now on is for the next one.
  const count = state.imagesPerModel
  const entry: MediaStudioPromptEntry = { id: generateId(), prompt, run: { startedAt: Date.now(), modelId: model.id, providerId: model.providerId } }
  try {
    await hydrateMediaStudioState(session)
    if (!await storeSession(session, deriveOutputTitle(prompt)))
      return warn(t('mediaStudio.errors.notStored'))
    const { conversationId } = session
    await runJob({ name: t('mediaStudio.run.job', { title: deriveOutputTitle(prompt) }), writesInto: [conversationId, splitId] }, async ({ signal: leaving }) => {
      const signal = AbortSignal.any([leaving, stopper.signal])
      session.failure = undefined
      session.run = { prompt, modelName: model.name, makesVideos: model.metadata.purpose?.video === true, count: count * models.length, startedAt: Date.now(), arrived: [], frames: {}, stop: () => stopper.abort() }
      session.isRunShown = true
      state.promptHistory.push(entry)
      void setSplitStreamingFlag({ chatSplitId: splitId, conversationId, isStreaming: true })
      // Who finds the entry like this later knows that the run was cut.
      await persistMediaStudioState(session)
      try {
        await takeIn(session, entry, await askModels(session, models, { entry, count, signal }), signal.aborted)
      }
      finally {
        const stored = state.promptHistory.find(({ id }) => id === entry.id)
        delete stored?.run
        await persistMediaStudioState(session)
      }
    })
  }
  catch (error) {
    if ((error as Error).name === 'AbortError')
      return
    logError('A media run has failed', error)
    session.failure = { message: (error as Error).message || t('mediaStudio.errors.failed'), outputIds: [] }
    showOutputs(session, [])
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
