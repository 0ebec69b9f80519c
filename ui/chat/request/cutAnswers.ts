/** More than any model reads; a server may answer with a whole disk. */
export const ANSWER_LIMIT = 400_000

const TEXT_NOTE = 'more characters were left out]'
export const FILE_NOTE = '[A file was left out: the answer is too large]'

/** A text that models can read, which says what it lacks. */
export function cutAnswer(text: string, limit = ANSWER_LIMIT): string {
  return text.length > limit ? `${text.slice(0, limit)}\n[The answer is too long; ${text.length - limit} ${TEXT_NOTE}` : text
}

/** Whether the model got only a part of what a tool has answered. */
export function isCutAnswer(answer: unknown): boolean {
  if (typeof answer === 'string')
    return answer.includes(TEXT_NOTE) || answer.includes(FILE_NOTE)
  return typeof answer === 'object' && answer !== null && Object.values(answer).some(isCutAnswer)
}
