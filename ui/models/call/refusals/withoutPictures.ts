import type { LanguageModelV4Prompt } from '@ai-sdk/provider'
import type { Mend } from './askAgain.ts'

/** How servers say that a model cannot see. What they say about the size or format of a picture is for the user to read. */
const REFUSALS = [
  /(?:vision|image inputs?) (?:is|are) not (?:supported|enabled)/i,
  /(?:does not|doesn't) support (?:the )?(?:images?|vision)\b(?! (?:format|type|size|url))/i,
  /support image input|image_url is only supported by|at most 0 image/i,
  /unknown variant .?image_url/i,
  /not a multimodal model|requires multimodal|missing data required for image input/i,
  /content must be a string|input should be a valid string|only 'text' content type/i,
  /content\.type\b.{1,40}\['text'\]/s,
]

/** How servers say how many pictures they take. Some write ">" as "\u003e". */
const LIMITS = [
  /at most (\d+) image/i,
  /too many (?:url )?images.{0,60}?(?:(?:>|\\u003e) ?|up to |max\w*\D{0,4})(\d+)/is,
  /maximum of (\d+) (?:images|allowed)/i,
]
const NOTE = { type: 'text', text: '[A picture that you cannot see; the user sees it]' } as const

type UserContent = Extract<LanguageModelV4Prompt[number], { role: 'user' }>['content']

const isPicture = (part: { type: string, mediaType?: string }) => part.type === 'file' && part.mediaType?.startsWith('image')
function countPictures(prompt: LanguageModelV4Prompt) {
  return prompt.reduce((count, { role, content }) => count + (role === 'user' ? content.filter(isPicture).length : 0), 0)
}

/** Joins texts: adapters send plain text only for a single part, and some of these servers take nothing else. */
function joinTexts(parts: UserContent): UserContent {
  const texts = parts.flatMap(part => part.type === 'text' ? [part.text] : [])
  return texts.length === parts.length ? [{ type: 'text', text: texts.join('\n\n') }] : parts
}

/** Keeps the latest pictures, as many as `most`. */
function leaveOutPictures(prompt: LanguageModelV4Prompt, most: number): LanguageModelV4Prompt {
  let surplus = countPictures(prompt) - most
  return prompt.map(message => message.role === 'user'
    ? { ...message, content: joinTexts(message.content.map(part => isPicture(part) && surplus-- > 0 ? NOTE : part)) }
    : message)
}

/** How many pictures a server would take, if it took fewer than were sent. The question itself must keep all of its own: else the model would answer about pictures that it did not get. */
function readLimit(refusal: string, prompt: LanguageModelV4Prompt): number | undefined {
  const limit = Number(LIMITS.map(pattern => pattern.exec(refusal)?.[1]).find(Boolean))
  const question = prompt.findLast(({ role }) => role === 'user')
  return limit < countPictures(prompt) && question && countPictures([question]) <= limit ? limit : undefined
}

/** A model that cannot see is asked once more without the pictures: which ones can, only their servers know. One that sees only so many gets the latest. */
export function withoutPictures(onLeftOut?: () => void): Mend {
  return {
    changeFor(refusal, { prompt }) {
      if (countPictures(prompt) === 0)
        return undefined
      const isBlind = REFUSALS.some(pattern => pattern.test(refusal))
      const most = isBlind ? 0 : readLimit(refusal, prompt)
      if (most === undefined)
        return undefined
      if (isBlind)
        onLeftOut?.()
      return params => ({ ...params, prompt: leaveOutPictures(params.prompt, most) })
    },
  }
}
