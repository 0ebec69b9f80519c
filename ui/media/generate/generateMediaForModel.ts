import type { MediaOutcome, MediaRequest } from './mediaRequest.ts'
import { shouldRouteToImageGeneration } from '#ui/models/images/imageRouting.ts'

/** Stands for the prompt: whatever its words, the user wants a picture. */
const WISH = 'Draw'

/** Sends one model to where its kind of output is made. */
export async function generateMediaForModel(request: MediaRequest): Promise<MediaOutcome> {
  const { model, provider, signal } = request
  const { providerId: descriptiveProviderId } = provider.metadata
  if (signal.aborted)
    return { isAborted: true }
  if (model.metadata.purpose?.video)
    return (await import('../videos/generateVideos.ts')).generateVideos(request)
  const { generateImagesWithChatModel, generateImagesWithImageModel } = await import('./pictureCalls.ts')
  return shouldRouteToImageGeneration({ model, descriptiveProviderId, prompt: WISH })
    ? generateImagesWithImageModel(request)
    : generateImagesWithChatModel(request)
}
