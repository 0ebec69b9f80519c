/*
 * Puts a video into a queue and keeps the three addresses from the answer as its job: one for the
 * status, one for the result, one to cancel. fetch waits on the first and then reads the second,
 * which names the file to download. Each of these addresses passes through ownAddress before a
 * request with the key is made.
 */
import type { VideoService } from './makeVideo.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { findExplanation } from '#ui/models/call/refusals/describeModelError.ts'
import { downloadVideo } from './downloadVideo.ts'
import { insist, ownAddress, requestJson, untilMade } from './videoJob.ts'

/** A queue of jobs, whose answers say where to go on. */
export const queuedVideos: VideoService = {
  name: 'fal',
  async order({ model: { id, name }, prompt, pictures: { start, end, references }, access: { baseURL, headers }, options }) {
    // Later fields overwrite the user's options. A missing picture adds no key, so an option of
    // that name would then stay.
    const body = {
      ...options,
      prompt,
      ...start && { image_url: start },
      ...end && { end_image_url: end },
      ...references.length > 0 && { image_urls: references },
    }
    const job = await requestJson(`${baseURL}/${id}`, { method: 'POST', headers, body })
    const { status_url, response_url, cancel_url } = job
    // cancel_url is not required here, as the video can be fetched without it.
    if (!status_url || !response_url)
      throw new Error(findExplanation(job) ?? t('mediaStudio.errors.noJob', { model: name }))
    return { status_url, response_url, cancel_url }
  },
  async fetch(job, { model: { name }, access, signal }) {
    const { baseURL, headers } = access
    const ask = (address: string | undefined) => requestJson(ownAddress(address, baseURL, name), { headers, signal })
    await untilMade(async () => {
      const state = await ask(job.status_url)
      if (state.error || ['FAILED', 'CANCELLED', 'ERROR'].includes(state.status))
        throw new Error(findExplanation(state) ?? t('mediaStudio.errors.videoFailed', { model: name }))
      // The false of an unfinished job has to become undefined, or untilMade would take it for an
      // outcome and stop waiting.
      return state.status === 'COMPLETED' || undefined
    }, { model: name, signal })
    // The video is made by now, so passing failures are tried up to 20 times, with pauses growing
    // from 2 to 15 seconds.
    const { video } = await insist(() => ask(job.response_url), signal)
    if (typeof video?.url !== 'string')
      throw new TypeError(t('mediaStudio.errors.noVideo', { model: name }))
    return downloadVideo(video.url, { access, signal })
  },
  // Sent without the signal, which has already fired when fetchOrdered calls this and would end
  // the request at once.
  cancel: ({ cancel_url: address }, { model: { name }, access: { baseURL, headers } }) =>
    requestJson(ownAddress(address, baseURL, name), { method: 'PUT', headers }),
}
