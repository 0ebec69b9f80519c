import type { ShortenedPrompt } from '#ui/data/schema/messageRecords.ts'
import type { Mend } from './askAgain.ts'
import { isOverContext } from '../../oneShot/modelErrorMessages.ts'
import { lengthOf, roundedDown, shortenPrompt } from './shortenPrompt.ts'
import { withoutCopies } from './withoutCopies.ts'

/** Keeps a little room, since tokens are not spread evenly over a text. */
const CAUTION = 0.95

/** How servers say what was asked and what fits. */
const REFUSALS = [
  /(?:n_prompt_tokens|n_keep)\D+(?<promptTokens>\d+)\D+n_ctx\D+(?<contextSize>\d+)/,
  /maximum (?:context|prompt) length is (?<contextSize>\d+)\D+(?<promptTokens>\d+)/,
  /prompt is too long: (?<promptTokens>\d+) tokens > (?<contextSize>\d+)/,
  /token count \((?<promptTokens>\d+)\) exceeds the maximum number of tokens allowed \((?<contextSize>\d+)/,
]

/** What a refusal says about a prompt that is too long, with figures or without; nothing about any other. */
function readRefusal(text: string): ShortenedPrompt | undefined {
  // Some servers write ">" in this way, whose digits would be taken for a figure.
  const said = text.replaceAll('\\u003e', '>')
  const figures = REFUSALS.map(pattern => pattern.exec(said)?.groups).find(groups => groups)
  if (figures)
    return { promptTokens: Number(figures.promptTokens), contextSize: Number(figures.contextSize) }
  return isOverContext(said) ? {} : undefined
}

/** Which part of a refused prompt fits together with a reply. */
function fittingPart({ promptTokens, contextSize }: ShortenedPrompt, maxOutputTokens = Infinity): number {
  return promptTokens && contextSize ? (contextSize - Math.min(contextSize / 4, maxOutputTokens)) / promptTokens * CAUTION : 2 / 3
}

interface PromptFitting {
  strategy?: unknown
  /** Sends a file with each prompt to which it is attached, until that is too long. */
  sendsCopies?: boolean
  /** How often a prompt is shortened anew. Where the server tells no figures, a third goes each time. */
  tries?: number
  onShortened?: (prompt: ShortenedPrompt) => void
}

/** Sends a model all that there is, and shortens only what its server refuses as too long: it alone knows how much fits. */
export function fitPrompt({ strategy = 'truncate-middle', sendsCopies = false, tries = 4, onShortened }: PromptFitting): Mend {
  return {
    tries,
    first: sendsCopies ? undefined : params => ({ ...params, prompt: withoutCopies(params.prompt) }),
    changeFor(text, { prompt, maxOutputTokens }) {
      const refusal = strategy === 'none' ? undefined : readRefusal(text)
      const part = refusal && fittingPart(refusal, maxOutputTokens)
      if (!part || part >= 1)
        return undefined
      onShortened?.(refusal)
      const fitting = lengthOf(prompt) * part
      // A part of a growing conversation would end elsewhere for each prompt.
      const length = refusal.contextSize ? fitting : roundedDown(fitting)
      return params => ({ ...params, prompt: shortenPrompt(params.prompt, length, strategy === 'truncate-old') })
    },
  }
}
