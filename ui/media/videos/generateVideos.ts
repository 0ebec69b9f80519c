/*
 * Turns a request for videos into saved files, or into an outcome that says why there are none.
 * Both entry points run inside withService, which finds the service by provider id, requires
 * direct access and turns whatever is thrown into an outcome. A service is either a function that
 * answers with the video or an object that takes orders, and typeof tells them apart. For the
 * latter a job is noted while it runs, so that fetchVideoOfJob can later pick it up.
 */
import type { MediaOutcome, MediaRequest } from '../generate/mediaRequest.ts'
import type { VideoJob } from '../session/mediaState.ts'
import type { MakeVideo, VideoPictures, VideoService } from './makeVideo.ts'
import { fetchSavedCallSettings } from '#ui/chat/split/callSettings.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { describeModelError } from '#ui/models/call/refusals/describeModelError.ts'
import { parseProviderOptions, providerOptionsKeyFor } from '#ui/models/call/request/modelParams.ts'
import { encodeFrame } from './encodeFrame.ts'
import { fetchOrdered, orderAndFetch } from './orderedVideo.ts'
import { planPictures, videoAbilities } from './videoAbilities.ts'
import { isPassing } from './videoJob.ts'

/**
 * Each service is imported when it is first needed. The keys have to match the vendor ids that
 * videoAbilities knows, because generateVideos relies on getting abilities for every service found
 * here.
 */
const services: Record<string, () => Promise<VideoService | MakeVideo>> = {
  xai: async () => (await import('./xaiVideos.ts')).xaiVideos,
  googleGenerative: async () => (await import('./makeGeminiVideo.ts')).makeGeminiVideo,
  openRouter: async () => (await import('./openRouterVideos.ts')).openRouterVideos,
  fal: async () => (await import('./queuedVideos.ts')).queuedVideos,
}

/**
 * Sends what planPictures has chosen; pictures it leaves out are neither encoded nor sent. The
 * lookup by id cannot miss, since the planned ids come from the same input.pictures.
 */
async function encodePictures({ input, session }: MediaRequest, abilities: NonNullable<ReturnType<typeof videoAbilities>>): Promise<VideoPictures> {
  const { start, end, references } = planPictures(input.pictures.map(({ id }) => id), session.frameRoles, abilities)
  const encode = async (id: string) => encodeFrame(input.pictures.find(picture => picture.id === id)!.dataUrl)
  return { start: start && await encode(start), end: end && await encode(end), references: await Promise.all(references.map(encode)) }
}

type Asked = Pick<MediaRequest, 'model' | 'provider' | 'signal'>

/** Works with the service of a model, and turns its failures into an answer. */
async function withService(
  { model, provider, signal }: Asked,
  work: (service: VideoService | MakeVideo, access: Parameters<MakeVideo>[0]['access']) => Promise<MediaOutcome>,
): Promise<MediaOutcome> {
  const loadService = services[provider.metadata.providerId]
  if (!loadService)
    return { errorMessage: t('mediaStudio.errors.unknownVideoService') }
  const access = provider.metadata.coreInferenceProvider().direct
  if (!access)
    return { errorMessage: t('mediaStudio.errors.noKey', { model: model.name }) }
  try {
    return await work(await loadService(), access)
  }
  catch (error) {
    // The signal is asked first, as a stop makes running requests fail too and must not show up as
    // an error. Otherwise isUnreached marks failures such as a lost connection, a 429 or a 500,
    // which say nothing about the video itself.
    return signal.aborted ? { isAborted: true } : { errorMessage: describeModelError(error).message, ...isPassing(error) && { isUnreached: true } }
  }
}

/** Videos one after the other; each is kept as soon as it is there. */
export function generateVideos(request: MediaRequest): Promise<MediaOutcome> {
  return withService(request, async (service, access) => {
    const { model, provider, input, count, signal, keep, noteJob } = request
    const { providerId: vendorId } = provider.metadata
    const abilities = videoAbilities(vendorId, model)!
    const pictures = await encodePictures(request, abilities)
    // Checked before anything is ordered, so a model that needs a first frame costs nothing
    // without one.
    if (abilities.needsStart && !pictures.start)
      return { errorMessage: t('mediaStudio.errors.noStart', { model: model.name }) }
    const saved = parseProviderOptions((await fetchSavedCallSettings(model)).unwrap(settings => settings.providerOptions, () => undefined)) ?? {}
    // Saved options may be nested under the vendor's key or lie flat; without a nested part the
    // whole object is used.
    const options = parseProviderOptions(saved[providerOptionsKeyFor(vendorId)]) ?? saved
    const order = { model, provider, prompt: input.imagePrompt, pictures, access, options, signal }
    for (let made = 0; made < count; made++) {
      // Throws into withService, which answers isAborted. Videos of earlier rounds have already
      // been kept by then.
      signal.throwIfAborted()
      const video = typeof service === 'function' ? await service(order) : await orderAndFetch(service, order, noteJob)
      const errorMessage = await keep([video], 'video')
      // The note goes after the video is kept. The other way round, a page that closed in between
      // would leave neither the video nor a job to fetch it by.
      await noteJob(undefined)
      if (errorMessage)
        return { errorMessage }
    }
    return {}
  })
}

/** The video of a job that an earlier page has ordered. */
export function fetchVideoOfJob(job: VideoJob, { keep, ...request }: Asked & Pick<MediaRequest, 'keep'>): Promise<MediaOutcome> {
  // A service that is a plain function has no jobs to ask about, so it yields an error. Otherwise
  // the message of keep is passed on, and undefined means success.
  return withService(request, async (service, access) => {
    const errorMessage = typeof service === 'function'
      ? t('mediaStudio.errors.noVideo', { model: request.model.name })
      : await keep([await fetchOrdered(service, job, { ...request, access })], 'video')
    return { errorMessage }
  })
}
