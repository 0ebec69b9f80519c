import type { VideoJob } from '../session/mediaState.ts'
import type { VideoAccess, VideoOrder, VideoService } from './makeVideo.ts'
import { untilAborted } from '#shared/untilAborted.ts'
import { PAGE_LEAVES } from '#ui/core/background/jobs.ts'
import { logError } from '#ui/core/log/log.ts'
import { orderVideo } from './videoJob.ts'

/** How long a stop may take: the user may be leaving the page, which waits little longer. */
const LONGEST_GOODBYE_MS = 2000

type NoteJob = (job: VideoJob) => Promise<void>

function soon(work: Promise<unknown>) {
  return Promise.race([
    work.catch(error => logError('A video was left as it was at its service', error)),
    new Promise(resolve => setTimeout(resolve, LONGEST_GOODBYE_MS)),
  ])
}

/** Waits for a video that was ordered, perhaps by an earlier page. */
export async function fetchOrdered(service: VideoService, job: VideoJob, access: VideoAccess): Promise<File> {
  try {
    return await service.fetch(job, access)
  }
  catch (error) {
    // Not when the page is left: the next page fetches the video.
    if (access.signal.aborted && access.signal.reason !== PAGE_LEAVES && service.cancel)
      await soon(service.cancel(job, access))
    throw error
  }
}

/** Orders a video and waits for it. Its job is noted before the first look: from then on it is not lost with the page. */
export async function orderAndFetch(service: VideoService, order: VideoOrder, noteJob: NoteJob): Promise<File> {
  const { signal, model } = order
  // Not cut off by the signal: without the answer nobody could cancel the job or fetch the video later.
  const ordering = orderVideo(() => service.order(order), { vendor: service.name, model: model.name, signal })
  const job = await untilAborted(ordering, signal).catch(async (error) => {
    if (signal.aborted)
      await soon(ordering.then(job => signal.reason === PAGE_LEAVES ? noteJob(job) : service.cancel?.(job, order), () => {}))
    throw error
  })
  await noteJob(job)
  return fetchOrdered(service, job, order)
}
