import type { ServerResponse } from 'node:http'
import type { RecordedRequest, StandIn } from './standIn.ts'
import { clip } from './mediaFiles.ts'
import { answerChatCompletion } from './openaiCompatible.ts'
import { answerPictures } from './pictures.ts'
import { modelIds } from './replies.ts'
import { sendJson, startStandIn } from './standIn.ts'

const architecture = { modality: 'text->text', input_modalities: ['text'], output_modalities: ['text'] }

/** The model `m-reason` always thinks. */
const reasoningOf = (id: string) => id === 'm-reason' ? { reasoning: { mandatory: true, supported_efforts: ['high', 'medium', 'low'] } } : {}

const videoModels = [{ id: 'v-ok', supported_frame_images: ['first_frame', 'last_frame'], supported_durations: [4, 5] }, { id: 'v-refusing', supported_frame_images: [] }]

/** Videos are jobs. Where one is looked for is told now as a path, now as an address. */
function answerVideos({ path, method, body, headers }: RecordedRequest, response: ServerResponse, jobs: { model: string, looks: number }[]): void {
  if (!headers.authorization)
    return sendJson(response, { error: { code: 401, message: 'No auth credentials found' } }, 401)
  const [, number, isContent] = /^\/api\/v1\/videos\/gen-vid-(\d+)(\/content\?index=0)?$/.exec(path) ?? []
  const index = method === 'POST' ? jobs.push({ model: body.model, looks: 0 }) - 1 : Number(number)
  const job = jobs[index]
  if (!job)
    return sendJson(response, { error: { code: 404, message: `Unknown path ${path}` } }, 404)
  if (isContent)
    return void response.writeHead(200, { 'Content-Type': 'video/mp4' }).end(clip)
  const own = `/api/v1/videos/gen-vid-${index}`
  const address = `http://${headers.host}${own}`
  const answer = { id: `gen-vid-${index}`, polling_url: index % 2 ? address : own }
  if (method === 'POST')
    return sendJson(response, { ...answer, status: 'pending' }, 202)
  if (job.looks++ === 0)
    return sendJson(response, { ...answer, status: 'in_progress' })
  sendJson(response, job.model === 'v-refusing' ? { ...answer, status: 'failed', error: 'Content policy violation' } : { ...answer, status: 'completed', unsigned_urls: [`${address}/content?index=0`] })
}

/** An OpenRouter with its three model lists. */
export function startOpenRouter({ port }: { port?: number } = {}): Promise<StandIn> {
  const jobs: { model: string, looks: number }[] = []
  return startStandIn((request, response) => {
    const { path, method, body } = request
    const { pathname } = new URL(path, 'http://localhost')
    if (method === 'POST' && body.model === 'm-reason' && body.reasoning?.enabled === false)
      return sendJson(response, { error: { code: 400, message: 'Reasoning is mandatory for this endpoint and cannot be disabled.' } }, 400)
    if (method === 'POST' && pathname === '/api/v1/chat/completions')
      return answerChatCompletion(body, response)
    if (method === 'GET' && pathname === '/api/v1/models')
      return sendJson(response, { data: modelIds.map(id => ({ id, name: id, architecture, ...reasoningOf(id) })) })
    if (method === 'GET' && pathname === '/api/v1/key')
      return request.headers.authorization === 'Bearer wrong' ? sendJson(response, { error: { code: 401, message: 'User not found.' } }, 401) : sendJson(response, { data: { label: 'key' } })
    if (method === 'GET' && pathname === '/api/v1/embeddings/models')
      return sendJson(response, { data: [] })
    if (method === 'GET' && pathname === '/api/v1/videos/models')
      return sendJson(response, { data: videoModels })
    if (pathname.startsWith('/api/v1/videos'))
      return answerVideos(request, response, jobs)
    if (method === 'POST' && pathname === '/api/v1/images')
      return answerPictures(request, response)
    sendJson(response, { error: { code: 404, message: `Unknown path ${pathname}` } }, 404)
  }, port)
}
