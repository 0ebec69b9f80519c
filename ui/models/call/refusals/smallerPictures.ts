import type { LanguageModelV4CallOptions, LanguageModelV4Prompt } from '@ai-sdk/provider'
import type { Mend } from './askAgain.ts'
import { withoutPictureNotes } from '../request/withoutPictureNotes.ts'
import { fitPicture, MOST_BYTES, mostBytesEach } from './fitPicture.ts'
import { lengthOf } from './shortenPrompt.ts'

const MOST_PIXELS = /image dimensions exceed max allowed size[^:]*: (\d+) pixels/i
/** Said of a single picture, which may also have too many pixels. */
const IS_ONE_TOO_LARGE = /image exceeds [\d.]+ ?MB maximum/i
const ARE_TOO_LARGE = /request_too_large|payload size exceeds|max bytes to request body/i

interface Picture { type: 'file', mediaType: string, data: { type: 'data', data: string | Uint8Array } }

function isPicture(part: { type: string, mediaType?: string, data?: { type: string } }): part is Picture {
  return part.type === 'file' && part.mediaType?.startsWith('image') === true && part.data?.type === 'data'
}

/** Changes the pictures of the user and of tools. */
function withChangedPictures(prompt: LanguageModelV4Prompt, change: (picture: Picture) => Picture): LanguageModelV4Prompt {
  const changed = <T extends { type: string }>(parts: T[]) => parts.map(part => isPicture(part) ? change(part) as unknown as T : part)
  return prompt.map((message) => {
    if (message.role === 'user')
      return { ...message, content: changed(message.content) }
    if (message.role !== 'tool')
      return message
    const content = message.content.map(part =>
      part.type === 'tool-result' && part.output.type === 'content' ? { ...part, output: { ...part.output, value: changed(part.output.value) } } : part,
    )
    return { ...message, content }
  })
}

function picturesOf(prompt: LanguageModelV4Prompt): Picture[] {
  const pictures: Picture[] = []
  withChangedPictures(prompt, (picture) => {
    pictures.push(picture)
    return picture
  })
  return pictures
}

const sizeOf = ({ data: { data } }: Picture) => typeof data === 'string' ? data.length * 3 / 4 : data.length

/** Behind its name, a PNG says whether its points have a strength. A table of clear colours stands before the first point. */
function mayHaveClearParts(bytes: Uint8Array): boolean {
  const beginning = new TextDecoder('latin1').decode(bytes.subarray(0, 100_000))
  return beginning.startsWith('PNG', 1) && ((bytes[25]! & 4) > 0 || beginning.includes('tRNS'))
}

interface Limits { isTooLarge: boolean, mostBytes: number, maxSide?: number, signal?: AbortSignal }

/** The picture as a model can see it: small enough, with a ground below its clear parts, and without notes. */
async function fit(picture: Picture, { isTooLarge, mostBytes, maxSide, signal }: Limits): Promise<Picture> {
  const { data } = picture.data
  const bytes = typeof data === 'string' ? Uint8Array.fromBase64(data) : new Uint8Array(data)
  const isClear = mayHaveClearParts(bytes)
  let [seen, mediaType] = [bytes, picture.mediaType]
  if (isTooLarge || isClear) {
    const source = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)).toHex()
    // As PNG, many pictures would be too large again, as would some with few colours once they have a ground.
    const form = isTooLarge
      ? { isPhoto: true, mostBytes: Math.min(MOST_BYTES, mostBytes), maxSide }
      : { isPhoto: false, mostBytes: Math.min(Math.max(MOST_BYTES, bytes.length), mostBytes), maxSide: Infinity }
    // What cannot be drawn stays as it is.
    const fitted = await fitPicture(new Blob([bytes], { type: mediaType }), { source, isClear, ...form }, signal).catch(() => undefined)
    if (fitted)
      [seen, mediaType] = [new Uint8Array(await fitted.arrayBuffer()), fitted.type]
  }
  const sent = withoutPictureNotes(seen)
  // Sent as Base64: adapters turn bytes into text one by one.
  return sent.length === bytes.length && mediaType === picture.mediaType ? picture : { ...picture, mediaType, data: { type: 'data', data: sent.toBase64() } }
}

/** The most bytes of pictures that each service has taken, where it had refused more. */
const takenBefore = new Map<string, number>()

/** Sends pictures as large as they may be together, and smaller ones where a server finds them too large. `service` names the provider and the model. */
export function smallerPictures(service: string): Mend {
  let mostTogether = takenBefore.get(service)
  let maxSide: number | undefined
  let refusedBytes = Infinity

  async function fitAll(params: LanguageModelV4CallOptions): Promise<LanguageModelV4CallOptions> {
    const pictures = picturesOf(params.prompt)
    const mostBytes = mostBytesEach(pictures.map(sizeOf), mostTogether)
    const fitted = new Map(await Promise.all(pictures.map(async (picture) => {
      const isTooLarge = maxSide !== undefined || sizeOf(picture) > mostBytes
      return [picture, await fit(picture, { isTooLarge, mostBytes, maxSide, signal: params.abortSignal })] as const
    })))
    return fitted.size > 0 ? { ...params, prompt: withChangedPictures(params.prompt, picture => fitted.get(picture) ?? picture) } : params
  }

  return {
    tries: Infinity,
    first: fitAll,
    changeFor(refusal, { prompt }, status) {
      const bytes = picturesOf(prompt).reduce((sum, picture) => sum + sizeOf(picture), 0)
      const most = Number(MOST_PIXELS.exec(refusal)?.[1] ?? (IS_ONE_TOO_LARGE.test(refusal) ? 8000 : Infinity))
      if (bytes > 0 && most < (maxSide ?? Infinity)) {
        maxSide = most
        return fitAll
      }
      // Some servers answer status 413 where a text has too many tokens.
      const isTooMuch = ARE_TOO_LARGE.test(refusal) || (status === 413 && !/token/i.test(refusal))
      // Where the text is too long, smaller pictures would not help.
      if (!isTooMuch || bytes >= refusedBytes || bytes <= lengthOf(prompt))
        return undefined
      refusedBytes = bytes
      mostTogether = bytes / 2
      return fitAll
    },
    whenTaken() {
      if (mostTogether)
        takenBefore.set(service, mostTogether)
    },
  }
}
