/*
 * Starts a video through the client library, asks for its status until an address is there, and
 * downloads the file. The operation returned by the start is what each look refers to. Both calls
 * switch off the library's own retries, which leaves the decision to orderVideo and untilMade.
 */
import type { Experimental_VideoModelV4 } from '@ai-sdk/provider'
import type { MakeVideo } from './makeVideo.ts'
import { downloadVideo } from './downloadVideo.ts'
import { orderVideo, untilMade } from './videoJob.ts'

/** Frames and references exclude each other. */
function inputsOf({ start, end, references }: Parameters<MakeVideo>[0]['pictures']) {
  const frameImages = [...start ? [{ image: start, frameType: 'first_frame' as const }] : [], ...end ? [{ image: end, frameType: 'last_frame' as const }] : []]
  // A single frame is enough to drop the references: an end picture with two references sends one
  // entry in frameImages.
  return frameImages.length > 0 ? { frameImages } : references.length > 0 ? { inputReferences: references.map(data => ({ data, mediaType: 'image/jpeg' })) } : {}
}

export const makeXaiVideo: MakeVideo = async ({ model: { id, name }, provider, prompt, pictures, access, options, signal }) => {
  const { experimental_startVideo: startVideo, experimental_getVideoStatus: getVideoStatus } = await import('ai')
  const model: Experimental_VideoModelV4 = provider.metadata.coreInferenceProvider().video!(id)
  // With retries in the library, a start that failed halfway could be sent and paid for twice.
  // orderVideo repeats it after a 429 alone, three attempts in all.
  const { operation } = await orderVideo(() => startVideo({ model, prompt, ...inputsOf(pictures), providerOptions: { xai: options as never }, maxRetries: 0, abortSignal: signal }), { vendor: 'xAI', model: name, signal })
  const address = await untilMade(async () => {
    const job = await getVideoStatus(model, { operation, maxRetries: 0, abortSignal: signal })
    // Thrown as a plain Error, which untilMade does not take for a passing failure, so the wait
    // ends here.
    if (job.status === 'error')
      throw new Error(job.error)
    const video = job.status === 'completed' ? job.videos[0] : undefined
    return video?.type === 'url' ? video.url : undefined
  }, { model: name, signal })
  return downloadVideo(address, { access, signal })
}
