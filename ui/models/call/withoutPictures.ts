import type { LanguageModelV4Prompt } from '@ai-sdk/provider'
import type { LanguageModelMiddleware } from 'ai'
import { askAgainMiddleware } from './askAgain.ts'

/** How servers say that a model cannot see. What they say about the size or format of a picture is for the user to read. */
const REFUSALS = [
  /(?:vision|image inputs?) (?:is|are) not (?:supported|enabled)/i,
  /(?:does not|doesn't) support (?:the )?(?:images?|vision)\b(?! (?:format|type|size|url))/i,
  /support image input|image_url is only supported by|at most 0 image/i,
  /unknown variant .?image_url/i,
  /not a multimodal model|requires multimodal|missing data required for image input/i,
  /content must be a string|input should be a valid string/i,
]
const NOTE = { type: 'text', text: '[A picture that you cannot see; the user sees it]' } as const

type UserContent = Extract<LanguageModelV4Prompt[number], { role: 'user' }>['content']

const isPicture = (part: { type: string, mediaType?: string }) => part.type === 'file' && part.mediaType?.startsWith('image')
const holdsPictures = (prompt: LanguageModelV4Prompt) => prompt.some(({ role, content }) => role === 'user' && content.some(isPicture))

/** Joins texts: adapters send plain text only for a single part, and some of these servers take nothing else. */
function joinTexts(parts: UserContent): UserContent {
  const texts = parts.flatMap(part => part.type === 'text' ? [part.text] : [])
  return texts.length === parts.length ? [{ type: 'text', text: texts.join('\n\n') }] : parts
}

function leaveOutPictures(prompt: LanguageModelV4Prompt): LanguageModelV4Prompt {
  return prompt.map(message => message.role === 'user'
    ? { ...message, content: joinTexts(message.content.map(part => isPicture(part) ? NOTE : part)) }
    : message)
}

/** A model that cannot see is asked once more without the pictures: which ones can, only their servers know. */
export function withoutPicturesMiddleware(onLeftOut?: () => void): LanguageModelMiddleware {
  return askAgainMiddleware((params) => {
    let isLeftOut = false
    return (refusal) => {
      if (isLeftOut || !REFUSALS.some(pattern => pattern.test(refusal)) || !holdsPictures(params.prompt))
        return undefined
      isLeftOut = true
      onLeftOut?.()
      return { ...params, prompt: leaveOutPictures(params.prompt) }
    }
  })
}
