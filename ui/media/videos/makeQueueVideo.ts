import type { MakeVideo } from './makeVideo.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError } from '#ui/core/log/log.ts'
import { findExplanation } from '#ui/models/call/describeModelError.ts'
import { untilAborted } from '#ui/models/call/untilAborted.ts'
import { downloadVideo } from './downloadVideo.ts'
import { insist, orderVideo, requestJson, untilMade } from './videoJob.ts'

/** Whoever stops may be about to leave the page, and a job that nobody cancels is paid for. */
const LONGEST_CANCEL_MS = 2000

interface QueuedJob { status_url: string, response_url: string, cancel_url: string }

/** A queue of jobs. One that nobody wants any more has to be cancelled there, or it goes on and costs. */
export const makeQueueVideo: MakeVideo = async ({ model: { id, name }, prompt, pictures: { start, end, references }, access, options, signal }) => {
  const { baseURL, headers } = access
  const ask = (address: string, request: Partial<Parameters<typeof requestJson>[1]> = {}) => {
    // The answers say where to go on: not with the key to somebody else.
    if (new URL(address, baseURL).origin !== new URL(baseURL).origin)
      throw new Error(t('mediaStudio.errors.videoFailed', { model: name }))
    return requestJson(new URL(address, baseURL).href, { headers, ...request })
  }
  const cancel = ({ cancel_url: address }: QueuedJob) => ask(address, { method: 'PUT' }).catch(error => logError('A queued video could not be cancelled', error))
  const untilCancelled = (ordered: Promise<QueuedJob>) => Promise.race([ordered.then(cancel, () => {}), new Promise(resolve => setTimeout(resolve, LONGEST_CANCEL_MS))])

  const body = { ...options, prompt, ...start && { image_url: start }, ...end && { end_image_url: end }, ...references.length > 0 && { image_urls: references } }
  // Not cut off by a stop: without the answer nobody could cancel the job.
  const ordering = orderVideo(() => ask(`${baseURL}/${id}`, { method: 'POST', body }) as unknown as Promise<QueuedJob>, { vendor: 'fal', model: name, signal })
  const job = await untilAborted(ordering, signal).catch(async (error) => {
    if (signal.aborted)
      await untilCancelled(ordering)
    throw error
  })
  if (!job.status_url || !job.response_url)
    throw new Error(findExplanation(job) ?? t('mediaStudio.errors.noJob', { model: name }))

  try {
    await untilMade(async () => {
      const state = await ask(job.status_url, { signal })
      if (state.error || ['FAILED', 'CANCELLED', 'ERROR'].includes(state.status))
        throw new Error(findExplanation(state) ?? t('mediaStudio.errors.videoFailed', { model: name }))
      return state.status === 'COMPLETED' || undefined
    }, { model: name, signal })
  }
  catch (error) {
    if (signal.aborted)
      await untilCancelled(ordering)
    throw error
  }
  const { video } = await insist(() => ask(job.response_url, { signal }), signal)
  if (typeof video?.url !== 'string')
    throw new TypeError(t('mediaStudio.errors.noVideo', { model: name }))
  return downloadVideo(video.url, { access, signal })
}
