import type { PatternSearch } from '#ui/prompts/steps/patterns.ts'
import { findMatch } from '#ui/prompts/steps/patterns.ts'

/** Texts that only have to be gone through, to see whether that takes too long. */
interface PatternTrial { texts: string[], pattern: RegExp }

/** The worker first tells that it has started, then what was found. */
export type PatternAnswer = 'ready' | ReturnType<typeof findMatch>

const answer = (message: PatternAnswer) => globalThis.postMessage(message)

globalThis.addEventListener('message', ({ data }: MessageEvent<PatternSearch | PatternTrial>) => {
  if (!('texts' in data))
    return answer(findMatch(data))
  data.texts.forEach(text => text.replace(data.pattern, ''))
  answer(undefined)
})
answer('ready')
