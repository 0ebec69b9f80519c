/*
 * Plays a service that takes video jobs, reports on them and hands out one fixed clip. A POST
 * stores a job and returns the addresses for it; each look at the status moves the job on, and the
 * result is given only after enough looks, so progress depends on requests and not on time. The
 * jobs live as long as the server.
 */
import type { StandIn } from './standIn.ts'
import { clip } from './mediaFiles.ts'
import { sendJson, startStandIn } from './standIn.ts'

/** A queue of video jobs, as fal has it. Prompts with "forbidden" are refused, those with "forever" never end. */
export async function startVideoQueue({ port }: { port?: number } = {}): Promise<StandIn> {
  const jobs = new Map<string, { prompt: string, looks: number }>()
  const server: StandIn = await startStandIn(({ method, path, headers, body }, response) => {
    // Comes before the key check, so the clip can be loaded without a key.
    if (path === '/files/clip.mp4')
      return void response.writeHead(200, { 'Content-Type': 'video/mp4' }).end(clip)
    if (!headers.authorization?.toString().startsWith('Key '))
      return sendJson(response, { detail: 'Authentication is required' }, 401)
    if (method === 'POST' && /^\/bytedance\/seedance-2\.\d\/(?:\w+\/)?[\w-]+-to-video$/.test(path)) {
      const id = `job-${jobs.size + 1}`
      jobs.set(id, { prompt: body.prompt, looks: 0 })
      // Only owner and model are in the address, without the rest of the path.
      const address = `${server.address}/${path.split('/').slice(1, 3).join('/')}/requests/${id}`
      return sendJson(response, { status: 'IN_QUEUE', request_id: id, queue_position: 0, response_url: address, status_url: `${address}/status`, cancel_url: `${address}/cancel` })
    }
    // An address that does not fit gives an empty id, which no job has, and so ends in 404.
    const [, id = '', action] = /^\/[^/]+\/[^/]+\/requests\/([^/]+)(?:\/(\w+))?$/.exec(path) ?? []
    const job = jobs.get(id)
    if (!job)
      return sendJson(response, { detail: 'Not found' }, 404)
    if (action === 'cancel' && method === 'PUT')
      return sendJson(response, { status: 'CANCELLATION_REQUESTED' }, 202)
    // Worked out before looks is raised: the first and second look report IN_PROGRESS, the third
    // COMPLETED.
    const isDone = job.looks > 1 && !job.prompt.includes('forever')
    // A refused job still ends as COMPLETED; the refusal comes only when the result is fetched.
    const isRefused = job.prompt.includes('forbidden')
    if (action === 'status') {
      job.looks++
      const addresses = { response_url: `${server.address}${path.replace('/status', '')}` }
      return isDone ? sendJson(response, { status: 'COMPLETED', request_id: id, ...addresses }) : sendJson(response, { status: 'IN_PROGRESS', request_id: id, ...addresses }, 202)
    }
    if (!isDone)
      return sendJson(response, { detail: 'Request is still in progress' }, 400)
    if (isRefused)
      return sendJson(response, { detail: [{ loc: ['body', 'prompt'], msg: 'The content was flagged by a content checker.', type: 'content_policy_violation' }] }, 422)
    sendJson(response, { video: { url: `${server.address}/files/clip.mp4`, content_type: 'video/mp4' }, seed: 42 })
  }, port)
  return server
}
