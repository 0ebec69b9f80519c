import type { MediaSession } from '../session/mediaSession.ts'
import type { MediaStudioPromptEntry } from '../session/mediaState.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { createOutputKeeper } from '../outputs/outputKeeper.ts'
import { deriveOutputTitle, withoutAssets } from '../outputs/outputTitle.ts'
import { persistMediaStudioState } from '../session/mediaSession.ts'
import { canStillCome, runMedia } from './mediaRun.ts'

/** Goes on waiting for a video that was being made when an earlier page ended: it is paid for. */
export async function resumeVideo(session: MediaSession, entry: MediaStudioPromptEntry): Promise<void> {
  if (session.isGenerating)
    return
  const registry = useLanguageModelsRegistryStore()
  await registry.ensureInferenceProvidersReady(entry.run?.providerId)
  // Another screen of the session may have fetched the video meanwhile.
  if (!entry.run?.job)
    return
  const { modelId, providerId, job, startedAt, count = 1 } = entry.run
  const { model, provider } = registry.findModelAndProvider({ modelId, providerId })
  if (!model || !provider) {
    // Offline, or while the keys are locked, a provider may not know its models.
    if (!canStillCome(entry))
      delete entry.run
    session.failure = { message: t('mediaStudio.run.cut', {}, 0), outputIds: session.state.spotlightImageIds }
    return persistMediaStudioState(session)
  }
  await runMedia(session, entry, { models: [model], count: 1 }, async (signal) => {
    const keeper = createOutputKeeper({ session, title: deriveOutputTitle(entry.prompt), prompt: entry.prompt, source: 'generation' })
    const { items, keep } = keeper.ofModel(model)
    const { fetchVideoOfJob } = await import('../videos/generateVideos.ts')
    const outcome = await fetchVideoOfJob(job, { model, provider, signal, keep })
    // Of several videos, the others were never ordered. Other prompts may have been answered meanwhile.
    const others = session.state.history
      .filter(({ createdAt, outputType, prompt }) => createdAt >= startedAt && outputType === 'video' && withoutAssets(prompt) === entry.prompt)
    const arrived = others.length + items.length
    return [{ ...outcome, errorMessage: outcome.errorMessage ?? (arrived < count ? t('mediaStudio.run.cut', {}, arrived) : undefined), model, items }]
  })
}

/** One after the other: a session has one run at a time. */
export async function resumeVideos(session: MediaSession): Promise<void> {
  for (const entry of session.state.promptHistory.filter(({ run }) => run?.job))
    await resumeVideo(session, entry)
}
