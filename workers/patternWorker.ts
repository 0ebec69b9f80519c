import type { PatternSearch } from '#ui/prompts/steps/patterns.ts'
import { findMatch } from '#ui/prompts/steps/patterns.ts'

/** The worker first tells that it has started, then what was found. */
export type PatternAnswer = 'ready' | ReturnType<typeof findMatch>

const answer = (message: PatternAnswer) => globalThis.postMessage(message)

globalThis.addEventListener('message', ({ data }: MessageEvent<PatternSearch>) => answer(findMatch(data)))
answer('ready')
