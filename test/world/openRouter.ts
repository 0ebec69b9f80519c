import type { StandIn } from './standIn.ts'
import { answerChatCompletion } from './openaiCompatible.ts'
import { modelIds } from './replies.ts'
import { sendJson, startStandIn } from './standIn.ts'

const architecture = { modality: 'text->text', input_modalities: ['text'], output_modalities: ['text'] }

/** The model `m-reason` always thinks. */
const reasoningOf = (id: string) => id === 'm-reason' ? { reasoning: { mandatory: true, supported_efforts: ['high', 'medium', 'low'] } } : {}

/** An OpenRouter with its three model lists. */
export function startOpenRouter({ port }: { port?: number } = {}): Promise<StandIn> {
  return startStandIn(({ path, method, body }, response) => {
    const { pathname } = new URL(path, 'http://localhost')
    if (method === 'POST' && body.model === 'm-reason' && body.reasoning?.enabled === false)
      return sendJson(response, { error: { code: 400, message: 'Reasoning is mandatory for this endpoint and cannot be disabled.' } }, 400)
    if (method === 'POST' && pathname === '/api/v1/chat/completions')
      return answerChatCompletion(body, response)
    if (method === 'GET' && pathname === '/api/v1/models')
      return sendJson(response, { data: modelIds.map(id => ({ id, name: id, architecture, ...reasoningOf(id) })) })
    if (method === 'GET' && ['/api/v1/embeddings/models', '/api/v1/videos/models'].includes(pathname))
      return sendJson(response, { data: [] })
    sendJson(response, { error: { code: 404, message: `Unknown path ${pathname}` } }, 404)
  }, port)
}
