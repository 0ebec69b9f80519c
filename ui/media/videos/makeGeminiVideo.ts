import type { MakeVideo } from './makeVideo.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { downloadVideo } from './downloadVideo.ts'
import { orderVideo } from './videoJob.ts'

/** Frames are pictures like all others: the prompt says which they are. */
function explainFrames({ start, end }: Parameters<MakeVideo>[0]['pictures']): string {
  if (start && end)
    return 'The first picture is the first frame of the video, the second one its last frame.\n\n'
  return start ? 'The picture is the first frame of the video.\n\n' : end ? 'The picture is the last frame of the video.\n\n' : ''
}

/** One request, which is answered when the video is ready. A repeat would be paid for again. */
export const makeGeminiVideo: MakeVideo = async ({ model: { id, name }, provider, prompt, pictures, access, options, signal }) => {
  const { generateText } = await import('ai')
  const images = [pictures.start, pictures.end, ...pictures.references].flatMap(picture =>
    picture ? [{ type: 'file' as const, data: picture, mediaType: 'image/jpeg' }] : [],
  )
  const { files, text } = await orderVideo(() => generateText({
    model: provider.metadata.coreInferenceProvider().interactions!(id),
    messages: [{ role: 'user', content: [...images, { type: 'text', text: explainFrames(pictures) + prompt }] }],
    providerOptions: { google: { responseFormat: [{ type: 'video', delivery: 'uri' }], ...options as object } },
    maxRetries: 0,
    abortSignal: signal,
    experimental_download: requested => Promise.all(requested.map(async ({ url }) => {
      const file = await downloadVideo(url.href, { access, signal })
      return { data: await file.bytes(), mediaType: file.type }
    })),
  }), { vendor: 'Gemini', model: name, signal })
  const video = files.find(({ mediaType }) => mediaType.startsWith('video/'))
  // Gemini refuses with an answer that has no video, not with an error.
  if (!video)
    throw new Error(text.trim() || t('mediaStudio.errors.noVideo', { model: name }))
  return new File([video.uint8Array as Uint8Array<ArrayBuffer>], 'video', { type: video.mediaType })
}
