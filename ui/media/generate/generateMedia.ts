/*
 * Turns the prompt of a split into pictures or videos, or goes back to a video that was already
 * ordered with the same prompt, model and attachments. generateMedia checks what it was given,
 * writes a history entry for the run and hands askModels to runMedia, which supplies the abort
 * signal. askModels builds one input for all models and gives each a request whose callbacks store
 * files and job notes. The entry is shared: askModels adds the attachments to it, and a later call
 * compares them to recognise a repeated order.
 */
import type { RegistryModel } from '#ui/models/providers/languageModelProvider.ts'
import type { MediaSession } from '../session/mediaSession.ts'
import type { MediaStudioPromptEntry, MediaStudioRun } from '../session/mediaState.ts'
import type { MediaOutcome } from './mediaRequest.ts'
import type { ModelResult } from './mediaRun.ts'
import { untilAborted } from '#shared/untilAborted.ts'
import { useSplitPrompt } from '#ui/chat/session/splitState.ts'
import { selectedAttachments } from '#ui/chat/split/splitChoices.ts'
import { useSplitAttachmentsStore } from '#ui/context/store/splitAttachmentsStore.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { createOutputKeeper } from '../outputs/outputKeeper.ts'
import { deriveOutputTitle } from '../outputs/outputTitle.ts'
import { planPictures } from '../videos/videoAbilities.ts'
import { generateMediaForModel } from './generateMediaForModel.ts'
import { buildMediaGenerationInput } from './generationInput.ts'
import { abilitiesOf } from './mediaModels.ts'
import { noteJob, runMedia, takeInLate, warn } from './mediaRun.ts'
import { resumeVideo } from './resumeVideo.ts'

const untilFilesArrived = ({ splitId }: MediaSession) => useSplitAttachmentsStore(splitId).attachmentsStore.untilArrived()

/** What is sent with a prompt. */
function attachmentsOf({ splitId, frameRoles }: MediaSession): NonNullable<MediaStudioRun['attachments']> {
  // An attachment without a role gets `role: undefined`, which JSON.stringify leaves out, so a
  // list read back from storage still compares equal to a fresh one.
  return selectedAttachments(splitId).map(({ id }) => ({ id, role: frameRoles[id] }))
}

/** Providers work side by side, the models of one provider in turn. In the order of the providers. */
async function askModels(
  session: MediaSession,
  models: readonly RegistryModel[],
  { entry, count, signal }: { entry: MediaStudioPromptEntry, count: number, signal: AbortSignal },
): Promise<ModelResult[]> {
  // The selection is read after this wait, so it may differ from the one at the moment of the
  // press.
  await untilAborted(untilFilesArrived(session), signal)
  const attachments = attachmentsOf(session)
  // Noted before any model is asked: a repeat of the prompt is compared with what really went out.
  entry.run!.attachments = attachments
  const input = await buildMediaGenerationInput({ prompt: entry.prompt, attachmentIds: attachments.map(({ id }) => id) })
  const keeper = createOutputKeeper({ session, title: deriveOutputTitle(entry.prompt), prompt: input.historyPrompt, source: 'generation' })
  // One plan of frames serves the whole run, taken from the abilities of the first model.
  const abilities = session.run?.makesVideos ? abilitiesOf(models[0]!) : undefined
  if (abilities)
    session.run!.frames = planPictures(input.pictures.map(({ id }) => id), session.frameRoles, abilities)
  // Groups keep the order in which providers first appear: models a1, b1, a2 give a: [a1, a2] and
  // b: [b1], so the flat result is a1, a2, b1.
  const groups = [...Map.groupBy(models, ({ providerId }) => providerId)]
  const results = await Promise.all(groups.map(async ([providerId, ofProvider]) => {
    const registry = useLanguageModelsRegistryStore()
    // The provider is looked up after this wait, since a move may change what the registry finds.
    await untilAborted(registry.untilProviderMoved(providerId), signal)
    const provider = registry.findLanguageModelProvider({ providerId })
    const done: ModelResult[] = []
    for (const model of ofProvider) {
      const { items, keep } = keeper.ofModel(model)
      const request = {
        session,
        model,
        input,
        count,
        signal,
        keep,
        keepLate: takeInLate.bind(null, session, entry, keeper.ofModel(model)),
        noteJob: noteJob.bind(null, session, entry),
      }
      // Once the signal is aborted, an error of whatever kind counts as a stop and carries no
      // message.
      const toOutcome = (error: Error): MediaOutcome => signal.aborted ? { isAborted: true } : { errorMessage: error.message || t('mediaStudio.errors.failed') }
      // Failures become outcomes here, so a failing model does not reject the Promise.all that the
      // other providers run in.
      const outcome = provider ? await generateMediaForModel({ ...request, provider }).catch(toOutcome) : { errorMessage: t('modelCall.modelNotFound') }
      // Pushed before the check for an abort, so items of the stopped model are still handed on.
      // The models after it are not asked.
      done.push({ ...outcome, model, items: items.map(item => outcome.responseText ? { ...item, responseText: outcome.responseText } : item) })
      if (outcome.isAborted)
        break
    }
    return done
  }))
  return results.flat()
}

/** Asks the models for outputs of what stands in the prompt. */
export async function generateMedia(session: MediaSession, models: readonly RegistryModel[]): Promise<void> {
  const prompt = useSplitPrompt(session.splitId).value.trim()
  const [model] = models
  if (session.isGenerating)
    return
  if (!prompt)
    return warn(t('mediaStudio.errors.noPrompt'), 2500)
  if (!model)
    return warn(t('mediaStudio.errors.noModel'), 2500)
  // The service may still be making this video: the same order again would make a second one.
  const ordered = session.state.promptHistory.filter(({ prompt: former, run }) =>
    run?.job && former === prompt && run.modelId === model.id && run.providerId === model.providerId,
  )
  // Comparing needs the complete selection. Without a possible repeat, the wait is left to
  // askModels, where a stop can end it.
  if (ordered.length > 0)
    await untilFilesArrived(session)
  const attachments = JSON.stringify(attachmentsOf(session))
  // An entry without noted attachments matches whatever is selected. An empty list does not: '[]'
  // equals only '[]'. The order of attachments counts, too.
  const same = ordered.find(({ run }) => !run?.attachments || JSON.stringify(run.attachments) === attachments)
  if (same)
    return resumeVideo(session, same)
  // Using a model also chooses it.
  session.state.selectedModelKeys = [model.providerSpecificId]
  // Changes from now on count for the next run.
  const perModel = session.state.imagesPerModel
  // The total over all models: 2 per model and 3 models make 6. askModels gets the 2, as it asks
  // each model separately.
  const count = perModel * models.length
  const entry: MediaStudioPromptEntry = { id: generateId(), prompt, run: { startedAt: Date.now(), modelId: model.id, providerId: model.providerId, count } }
  await runMedia(session, entry, { models, count }, signal => askModels(session, models, { entry, count: perModel, signal }))
}
