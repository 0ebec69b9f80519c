import type { MediaOutcome, MediaRequest } from '../generate/mediaRequest.ts'
import type { MakeVideo, VideoPictures } from './makeVideo.ts'
import { fetchSavedCallSettings } from '#ui/chat/split/callSettings.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { describeModelError } from '#ui/models/call/describeModelError.ts'
import { parseProviderOptions, providerOptionsKeyFor } from '#ui/models/call/modelParams.ts'
import { encodeFrame } from './encodeFrame.ts'
import { planPictures, videoAbilities } from './videoAbilities.ts'

const makers: Record<string, () => Promise<MakeVideo>> = {
  xai: async () => (await import('./makeXaiVideo.ts')).makeXaiVideo,
  googleGenerative: async () => (await import('./makeGeminiVideo.ts')).makeGeminiVideo,
  openRouter: async () => (await import('./makeOpenRouterVideo.ts')).makeOpenRouterVideo,
  fal: async () => (await import('./makeQueueVideo.ts')).makeQueueVideo,
}

async function encodePictures({ input, session }: MediaRequest, abilities: NonNullable<ReturnType<typeof videoAbilities>>): Promise<VideoPictures> {
  const { start, end, references } = planPictures(input.pictures.map(({ id }) => id), session.frameRoles, abilities)
  const encode = async (id: string) => encodeFrame(input.pictures.find(picture => picture.id === id)!.dataUrl)
  return { start: start && await encode(start), end: end && await encode(end), references: await Promise.all(references.map(encode)) }
}

/** Videos one after the other; each is kept as soon as it is there. */
export async function generateVideos(request: MediaRequest): Promise<MediaOutcome> {
  const { model, provider, input, count, signal, keep } = request
  const { providerId: vendorId } = provider.metadata
  const abilities = videoAbilities(vendorId, model)
  if (!abilities || !makers[vendorId])
    return { errorMessage: t('mediaStudio.errors.unknownVideoService') }
  const access = provider.metadata.coreInferenceProvider().direct
  if (!access)
    return { errorMessage: t('mediaStudio.errors.noKey', { model: model.name }) }
  try {
    const pictures = await encodePictures(request, abilities)
    if (abilities.needsStart && !pictures.start)
      return { errorMessage: t('mediaStudio.errors.noStart', { model: model.name }) }
    const saved = parseProviderOptions((await fetchSavedCallSettings(model)).unwrap(settings => settings.providerOptions, () => undefined)) ?? {}
    const options = parseProviderOptions(saved[providerOptionsKeyFor(vendorId)]) ?? saved
    const make = await makers[vendorId]()
    for (let made = 0; made < count; made++) {
      signal.throwIfAborted()
      const video = await make({ model, provider, prompt: input.imagePrompt, pictures, access, options, signal })
      const errorMessage = await keep([video], 'video')
      if (errorMessage)
        return { errorMessage }
    }
    return {}
  }
  catch (error) {
    return signal.aborted ? { isAborted: true } : { errorMessage: describeModelError(error).message }
  }
}
