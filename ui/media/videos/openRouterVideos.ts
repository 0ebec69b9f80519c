/*
 * Splits the making of a video into an order, which returns a job holding just a status address,
 * and a fetch, which needs nothing but that job and the access. This lets a later page finish what
 * an earlier one has ordered. There is no cancel, so after a stop fetchOrdered merely ends the
 * wait.
 */
import type { VideoPictures, VideoService } from './makeVideo.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { findExplanation } from '#ui/models/call/refusals/describeModelError.ts'
import { downloadVideo } from './downloadVideo.ts'
import { ownAddress, requestJson, untilMade } from './videoJob.ts'

const imageOf = (url: string) => ({ type: 'image_url', image_url: { url } })

/**
 * Without frames the references are sent, and without either the body gets no picture field, since
 * spreading false adds nothing.
 */
function bodyOf({ start, end, references }: VideoPictures): object {
  const frames = [...start ? [{ ...imageOf(start), frame_type: 'first_frame' }] : [], ...end ? [{ ...imageOf(end), frame_type: 'last_frame' }] : []]
  return { ...frames.length > 0 ? { frame_images: frames } : references.length > 0 && { input_references: references.map(imageOf) } }
}

/** By hand: the vendor's own client orders a second video when one look at the first one fails. */
export const openRouterVideos: VideoService = {
  name: 'OpenRouter',
  // The signal is not handed to the request: orderAndFetch needs the answer even after a stop, to
  // note the job.
  async order({ model: { id, name }, prompt, pictures, access: { baseURL, headers }, options }) {
    const job = await requestJson(`${baseURL}/videos`, { method: 'POST', headers, body: { ...options, model: id, prompt, ...bodyOf(pictures) } })
    // Either field is enough, because the status address can be built from the id.
    if (!job.polling_url && !job.id)
      throw new Error(findExplanation(job) ?? t('mediaStudio.errors.noJob', { model: name }))
    // The address may be a path from the server's root.
    return { statusAddress: job.polling_url ?? `${baseURL}/videos/${encodeURIComponent(job.id)}` }
  },
  async fetch({ statusAddress }, { model: { name }, access, signal }) {
    const { baseURL, headers } = access
    const address = await untilMade(async () => {
      // The address comes from a stored job, so ownAddress resolves it against the base address
      // and throws on a foreign origin before the key is sent.
      const { status, error, unsigned_urls: ownAddresses, urls } = await requestJson(ownAddress(statusAddress, baseURL, name), { headers, signal })
      if (['failed', 'cancelled', 'canceled', 'expired'].includes(status))
        throw new Error(findExplanation({ error }) ?? t('mediaStudio.errors.videoFailed', { model: name }))
      if (status !== 'completed')
        return undefined
      const found: string | undefined = ownAddresses?.[0] ?? urls?.[0]
      if (!found)
        throw new Error(t('mediaStudio.errors.noVideo', { model: name }))
      // A path is completed with the server's origin; an absolute address stays as it is.
      // downloadVideo decides by origin whether the key goes along.
      return new URL(found, baseURL).href
    }, { model: name, signal })
    return downloadVideo(address, { access, signal })
  },
}
