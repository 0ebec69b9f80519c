/*
 * Orders a video with one POST, looks at its status address until the job has an outcome, and
 * downloads the result. orderVideo repeats the order just for a busy service, while untilMade also
 * bears lost connections, since looking again costs nothing more. The key goes along with a look
 * if the status address shares the origin of the base address.
 */
import type { MakeVideo } from './makeVideo.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { findExplanation } from '#ui/models/call/describeModelError.ts'
import { downloadVideo } from './downloadVideo.ts'
import { orderVideo, requestJson, untilMade } from './videoJob.ts'

const imageOf = (url: string) => ({ type: 'image_url', image_url: { url } })

/**
 * Frames win over references: a start picture with three references sends one entry in
 * frame_images and no input_references. With no pictures at all, false is spread, which adds
 * nothing.
 */
function bodyOf({ start, end, references }: Parameters<MakeVideo>[0]['pictures']): object {
  const frames = [...start ? [{ ...imageOf(start), frame_type: 'first_frame' }] : [], ...end ? [{ ...imageOf(end), frame_type: 'last_frame' }] : []]
  return { ...frames.length > 0 ? { frame_images: frames } : references.length > 0 && { input_references: references.map(imageOf) } }
}

/** By hand: the vendor's own client orders a second video when one look at the first one fails. */
export const makeOpenRouterVideo: MakeVideo = async ({ model: { id, name }, prompt, pictures, access, options, signal }) => {
  const { baseURL, headers } = access
  // The user's options come first in the body, so they cannot replace the model, the prompt or the
  // pictures chosen here.
  const job = await orderVideo(() => requestJson(`${baseURL}/videos`, { method: 'POST', headers, body: { ...options, model: id, prompt, ...bodyOf(pictures) }, signal }), { vendor: 'OpenRouter', model: name, signal })
  if (!job.polling_url && !job.id)
    throw new Error(findExplanation(job) ?? t('mediaStudio.errors.noJob', { model: name }))
  // Absolute, or a path from the root of the server.
  const statusAddress = new URL(job.polling_url ?? `${baseURL}/videos/${encodeURIComponent(job.id)}`, baseURL).href
  const address = await untilMade(async () => {
    const { status, error, unsigned_urls: ownAddresses, urls } = await requestJson(statusAddress, { headers: new URL(statusAddress).origin === new URL(baseURL).origin ? headers : {}, signal })
    // A plain Error does not count as passing, so untilMade gives up at once instead of looking
    // again.
    if (['failed', 'cancelled', 'canceled', 'expired'].includes(status))
      throw new Error(findExplanation({ error }) ?? t('mediaStudio.errors.videoFailed', { model: name }))
    // To untilMade, undefined means not finished yet, so any other status leads to another look.
    if (status !== 'completed')
      return undefined
    const found: string | undefined = ownAddresses?.[0] ?? urls?.[0]
    if (!found)
      throw new Error(t('mediaStudio.errors.noVideo', { model: name }))
    return new URL(found, baseURL).href
  }, { model: name, signal })
  return downloadVideo(address, { access, signal })
}
