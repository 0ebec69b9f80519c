import type { ServerResponse } from 'node:http'
import type { RecordedRequest } from './standIn.ts'
import { setTimeout as wait } from 'node:timers/promises'
import { drawPicture } from './mediaFiles.ts'
import { sendJson } from './standIn.ts'

/** Makers of pictures, by their names: `slow`, `refusing`, `single` for one a call, `tired` for one that fails after its first answer. */
export const pictureModelIds = ['m-image', 'm-image-slow', 'm-image-refusing', 'm-image-single', 'm-image-single-slow', 'm-image-tired']

let made = 0
const answered = new Set<string>()

/** Pictures to start from come as a form. */
const fieldOf = ({ body }: RecordedRequest, name: string): string | undefined => typeof body === 'string' ? new RegExp(`name="${name}"\\r\\n\\r\\n([^\\r]*)`).exec(body)?.[1] : body[name]

/** Answers a request for pictures in the form of OpenAI's interface. */
export async function answerPictures(request: RecordedRequest, response: ServerResponse): Promise<void> {
  const model = fieldOf(request, 'model') ?? ''
  const wanted = Number(fieldOf(request, 'n') ?? 1)
  const refuse = (message: string, status = 400) => sendJson(response, { error: { message, type: 'invalid_request_error' } }, status)
  if (wanted > 10)
    return refuse('Invalid value for n: at most 10.')
  if (model.includes('refusing'))
    return refuse('Your request was rejected by the safety system.')
  if (model.includes('single') && wanted > 1)
    return refuse('This model only supports n = 1.')
  if (model.includes('slow'))
    await wait(2000)
  const isTired = model.includes('tired')
  if (isTired && answered.delete(model))
    return refuse('The model has run out of memory', 500)
  if (isTired)
    answered.add(model)
  const count = isTired ? 1 : wanted
  sendJson(response, { created: 1, data: Array.from({ length: count }, () => ({ b64_json: drawPicture(++made).toString('base64') })), usage: { input_tokens: 12, output_tokens: 4160, total_tokens: 4172 } })
}
