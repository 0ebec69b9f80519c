/*
 * Plays a video service on two local servers: one takes jobs and reports on them, the other hands
 * out the clip. A POST stores a job under a new id, and each GET of that id moves it one step
 * along a fixed path: an empty 202, a 429, a pending answer, and from the fourth look on the
 * result. The model named in the POST decides that result.
 */
import type { StandIn } from './standIn.ts'
import { clip } from './mediaFiles.ts'
import { answerPictures } from './pictures.ts'
import { sendJson, startStandIn } from './standIn.ts'

/** The clips lie on a server of their own, which knows no key and calls them streams of bytes. */
export interface XaiStandIn extends StandIn { files: StandIn }

/** Videos of xAI. The models `…-refusing` and `…-failing` do as they are called. */
export async function startXai({ port }: { port?: number } = {}): Promise<XaiStandIn> {
  const files = await startStandIn((_, response) => void response.writeHead(200, { 'Content-Type': 'application/octet-stream' }).end(clip))
  const jobs = new Map<string, { model: string, looks: number }>()
  const server = await startStandIn((request, response) => {
    const { method, path, body, headers } = request
    // Any key will do. The check comes before the paths, so an unknown path without a key answers
    // 401 and not 404.
    if (!headers.authorization?.toString().startsWith('Bearer '))
      return sendJson(response, { code: 'unauthenticated', error: 'Missing API key' }, 401)
    if (method === 'POST' && path === '/v1/images/generations')
      return answerPictures(request, response)
    if (method === 'POST' && path === '/v1/videos/generations') {
      // Seven reference pictures pass, eight do not, and `image` excludes even one. Without
      // `reference_images` the comparison with undefined is false.
      if (body.reference_images?.length > 7 || (body.reference_images && body.image))
        return sendJson(response, { code: 'Client specified an invalid argument', error: 'Too many pictures' }, 400)
      // Jobs are never removed, so the size of the map gives each a new number.
      const id = `job-${jobs.size + 1}`
      jobs.set(id, { model: body.model, looks: 0 })
      return sendJson(response, { request_id: id })
    }
    const job = method === 'GET' ? jobs.get(/^\/v1\/videos\/([^/]+)$/.exec(path)?.[1] ?? '') : undefined
    if (!job)
      return sendJson(response, { code: 'not-found', error: `Unknown path ${path}` }, 404)
    job.looks++
    if (job.looks === 1)
      return void response.writeHead(202).end()
    if (job.looks === 2) {
      response.setHeader('Retry-After', '0.05')
      return sendJson(response, { code: 'rate-limit', error: 'Too many requests' }, 429)
    }
    if (job.looks === 3)
      return sendJson(response, { status: 'pending', progress: 40 }, 202)
    if (job.model.includes('failing'))
      return sendJson(response, { status: 'failed', error: { code: 'invalid_argument', message: 'The picture is too small' } })
    const isRefused = job.model.includes('refusing')
    // A refused video is `done` as well: callers must look at `respect_moderation`, not at the
    // status alone.
    sendJson(response, { status: 'done', video: { url: isRefused ? '' : `${files.address}/clip.mp4`, duration: 8, respect_moderation: !isRefused }, model: job.model })
  }, port)
  // `stop` stands after the spread, as it must replace the one of the first server and end both.
  return { ...server, files, stop: async () => void await Promise.all([server.stop(), files.stop()]) }
}
