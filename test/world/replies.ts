import { setTimeout as wait } from 'node:timers/promises'
import { markdownReply } from './markdownReply.ts'

/** One piece of what a model says, whatever protocol carries it. */
export type ReplyPiece
  = | { type: 'text' | 'reasoning', text: string }
    | { type: 'tool-call', id: string, name: string, input: unknown }
    /** The server fails in the middle of the reply. */
    | { type: 'error', message: string }

export interface ReplyUsage { promptTokens: number, completionTokens: number }

export interface ReplyRequest {
  modelId: string
  /** What the user asked last. */
  prompt: string
  /** The request carries the result of a tool that this model has called. */
  hasToolResult: boolean
  toolNames: string[]
}

interface Reply { pieces: ReplyPiece[], pauseMs: number }

const words = (text: string): ReplyPiece[] => text.match(/\S+\s*/g)?.map(word => ({ type: 'text', text: word })) ?? []

/** The tokens a second at which `m-markdown` writes. */
export const markdownSpeed = { tokensPerSecond: Number(process.env.WORLD_TOKENS_PER_SECOND) || 200 }

const replies: Record<string, (request: ReplyRequest) => Reply> = {
  'm-ok': ({ prompt }) => ({ pieces: words(`You said: ${prompt}`), pauseMs: 5 }),
  'm-reason': () => ({
    pieces: [{ type: 'reasoning', text: 'First I look ' }, { type: 'reasoning', text: 'at the question.' }, ...words('Here is the answer.')],
    pauseMs: 20,
  }),
  'm-tool': ({ hasToolResult, toolNames }) => ({
    pieces: hasToolResult || toolNames.length === 0
      ? words(hasToolResult ? 'The tool has answered.' : 'There is no tool to call.')
      : [...words('Let me look.'), { type: 'tool-call', id: 'call_1', name: toolNames[0]!, input: { query: 'weather' } }],
    pauseMs: 5,
  }),
  // Calls what the prompt names, such as: echo {"message":"hi"}
  'm-call': (request) => {
    const { prompt, hasToolResult, toolNames } = request
    // Users who connect this provider by hand are offered this model first, so it also talks without tools.
    if (toolNames.length === 0 && !hasToolResult)
      return replies['m-ok']!(request)
    const [, name = '', input = '{}'] = [...prompt.matchAll(/^(\S+) (\{.*\})$/gm)].at(-1) ?? []
    const isKnown = toolNames.includes(name)
    return {
      pieces: hasToolResult || !isKnown ? words(hasToolResult ? 'The tool has answered.' : `I know ${toolNames.join(', ')}.`) : [{ type: 'tool-call', id: `call_${name}_${Date.now()}`, name, input: JSON.parse(input) }],
      pauseMs: 5,
    }
  },
  'm-slow': () => ({ pieces: words('One word after the other, and a long while between them, so that there is time to stop.'), pauseMs: 700 }),
  'm-empty': () => ({ pieces: [], pauseMs: 5 }),
  'm-error': () => ({ pieces: [...words('This will not'), { type: 'error', message: 'The model has run out of memory' }], pauseMs: 5 }),
  'm-markdown': () => ({
    // Four characters are about a token.
    pieces: markdownReply.match(/[\s\S]{1,4}/g)!.map(text => ({ type: 'text', text })),
    pauseMs: 1000 / markdownSpeed.tokensPerSecond,
  }),
}

export const modelIds = Object.keys(replies)

/** The program asks for a title of each new conversation, which follows the instructions. */
const TITLE_REQUEST = /\btitle\b[\s\S]*\n# INPUT:([\s\S]+?)(?=\n# OUTPUT:|$)/

const TAGS = '<output></output>'
/** The sentence about the tags says how to answer, so that no model repeats it. */
const TAGS_SENTENCE = /[^.\n]*<output><\/output>[^.\n]*\.?/

/** As real models do, each puts a remark before what it was asked to put inside tags. */
function insideTags(pieces: ReplyPiece[]): ReplyPiece[] {
  const start = pieces.findIndex(({ type }) => type === 'text')
  return start < 0 ? pieces : [...pieces.slice(0, start), { type: 'text', text: 'Sure, here it is:\n<output>' }, ...pieces.slice(start), { type: 'text', text: '</output>' }]
}

function replyTo(request: ReplyRequest): Reply {
  const conversation = TITLE_REQUEST.exec(request.prompt)?.[1]
  if (conversation)
    return { pieces: words(conversation).slice(0, 6), pauseMs: 5 }
  const answer = replies[request.modelId] ?? replies['m-ok']!
  return answer({ ...request, prompt: request.prompt.includes(TAGS) ? request.prompt.replace(TAGS_SENTENCE, '') : request.prompt })
}

/** What the model says, piece by piece, in its own time. An unknown model speaks as `m-ok`. */
export async function* speak(request: ReplyRequest): AsyncGenerator<ReplyPiece> {
  const { pieces: answer, pauseMs } = replyTo(request)
  const pieces = request.prompt.includes(TAGS) ? insideTags(answer) : answer
  const start = performance.now()
  for (const [index, piece] of pieces.entries()) {
    yield piece
    // Timers are coarse: what is due by now comes at once.
    const pause = start + (index + 1) * pauseMs - performance.now()
    if (pause > 1)
      await wait(pause)
  }
}

export const usageOf = (text: string): ReplyUsage => ({ promptTokens: 11, completionTokens: Math.max(1, Math.ceil(text.length / 4)) })
