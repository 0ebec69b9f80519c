/*
 * Makes xAI videos in two steps that can lie far apart. order starts the generation and returns
 * the operation as a JSON string; fetch parses that string, asks through untilMade until there is
 * an address, and passes it to downloadVideo.
 */
import type { Experimental_VideoModelV4 } from '@ai-sdk/provider'
import type { VideoAccess, VideoPictures, VideoService } from './makeVideo.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { downloadVideo } from './downloadVideo.ts'
import { untilMade } from './videoJob.ts'

/** Frames and references exclude each other. */
function inputsOf({ start, end, references }: VideoPictures) {
  // A single frame is enough to drop the references: an end frame with two references sends just
  // the last_frame.
  const frameImages = [...start ? [{ image: start, frameType: 'first_frame' as const }] : [], ...end ? [{ image: end, frameType: 'last_frame' as const }] : []]
  return frameImages.length > 0
    ? { frameImages }
    : references.length > 0
      ? { inputReferences: references.map(data => ({ data, mediaType: 'image/jpeg' })) }
      : {}
}

const modelOf = ({ model, provider }: VideoAccess): Experimental_VideoModelV4 => provider.metadata.coreInferenceProvider().video!(model.id)

export const xaiVideos: VideoService = {
  name: 'xAI',
  async order(order) {
    const { experimental_startVideo: startVideo } = await import('ai')
    // Without retries a start whose answer was lost is not sent again, which could order a second
    // video.
    const { operation } = await startVideo({
      model: modelOf(order),
      prompt: order.prompt,
      ...inputsOf(order.pictures),
      providerOptions: { xai: order.options as never },
      maxRetries: 0,
    })
    return { operation: JSON.stringify(operation) }
  },
  async fetch({ operation }, order) {
    const { model: { name }, access, signal } = order
    const { experimental_getVideoStatus: getVideoStatus } = await import('ai')
    const address = await untilMade(async () => {
      // The SDK's own retries are off because untilMade already repeats the question.
      const job = await getVideoStatus(modelOf(order), { operation: tryParseJson(operation) as never, maxRetries: 0, abortSignal: signal })
      if (job.status === 'error')
        throw new Error(job.error)
      // Undefined tells untilMade that there is no address yet.
      const video = job.status === 'completed' ? job.videos[0] : undefined
      return video?.type === 'url' ? video.url : undefined
    }, { model: name, signal })
    return downloadVideo(address, { access, signal })
  },
}
