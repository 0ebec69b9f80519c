/*
 * Decides when a run that nobody asked for is due, and turns the talk of some splits into one
 * text. buildContextText first has detectShadowContextMode settle the layout, then builds the
 * lines of that layout alone and ends each with a newline. Nothing here keeps state: the results
 * depend on the arguments only.
 */
import type { ModelMessage } from 'ai'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { ShadowPersonaConfig } from '#ui/data/schema/personaRecords.ts'

/** What was said in one split, as plain texts. */
export interface SplitTalk {
  messages: { role: ModelMessage['role'], text: string }[]
  /** The split's messages were too long to be sent whole. */
  isShortened?: boolean
  modelInfo?: ModelInfo | null
  modelName: string
}

type Layout = Exclude<NonNullable<ShadowPersonaConfig['synthesisMode']>, 'auto'>

const DEFAULT_INTERVAL = 5
const COMPARING_WORDS = ['compare', 'better', 'pros and cons', 'versus', 'vs', 'difference', 'side-by-side']
const LABELS: Partial<Record<ModelMessage['role'], string>> = { user: 'User', tool: 'Tool' }

/** Whether enough replies have come for a run that nobody asks for. */
export function isRunDue({ updateTrigger, messageInterval }: ShadowPersonaConfig, replies: number): boolean {
  if (updateTrigger === 'everyMessage')
    return replies >= 1
  // An interval of 0 or none becomes 5 through the ||, and a negative one is raised to 1, so that
  // zero replies are never enough. Any other trigger, such as 'manual', is never due.
  return updateTrigger === 'everyNMessages' && replies >= Math.max(1, messageInterval || DEFAULT_INTERVAL)
}

/** Splits are compared when the user asks for it, or when different models answer in them. */
export function detectShadowContextMode(mode: ShadowPersonaConfig['synthesisMode'], splits: readonly SplitTalk[]): Layout {
  if (mode && mode !== 'auto')
    return mode
  if (splits.length <= 1)
    return 'combined'
  const asksToCompare = splits.some(({ messages }) => {
    // Only the last user message of each split counts: an earlier 'Compare them' no longer matters
    // once 'Sum it up' has followed.
    const question = messages.findLast(({ role }) => role === 'user')?.text.toLowerCase() ?? ''
    return COMPARING_WORDS.some(word => question.includes(word))
  })
  // The provider is part of the key, so one model id at two providers counts as two models. Splits
  // without model info share 'unknown', which differs from the key of a known model.
  const models = new Set(splits.map(({ modelInfo }) => modelInfo ? `${modelInfo.providerId}:${modelInfo.id}` : 'unknown'))
  return asksToCompare || models.size > 1 ? 'comparative' : 'per_split'
}

/** Lays out what the splits said as one text for the model. */
export function buildContextText(mode: ShadowPersonaConfig['synthesisMode'], splits: readonly SplitTalk[]): string {
  const layout = detectShadowContextMode(mode, splits)
  const label = (role: ModelMessage['role'], assistant: string) => role === 'assistant' ? assistant : LABELS[role] ?? 'System'
  const linesOf = ({ messages }: SplitTalk, assistant: string) => messages.flatMap(({ role, text }) => [`${label(role, assistant)}: ${text}`, ''])
  const lines = {
    combined: () => [
      '<ConversationContext>',
      ...splits.flatMap((split, index) => ['', `<!-- Split ${index + 1} (${split.modelName}) -->`, ...linesOf(split, `Assistant (${split.modelName})`)]),
      '</ConversationContext>',
    ],
    per_split: () => [
      '<SplitContexts>',
      ...splits.flatMap((split, index) => [
        `<Split number="${index + 1}">`,
        `<Model>${split.modelName} (${split.modelInfo?.providerId ?? 'Unknown Provider'})</Model>`,
        '<Conversation>',
        ...linesOf(split, 'Assistant'),
        '</Conversation>',
        '</Split>',
        '',
      ]),
      '</SplitContexts>',
    ],
    // Messages are paired by index alone. With splits of 3 and 1 messages there are three
    // exchanges, and the shorter split adds no line to the last two.
    comparative: () => [
      '<ComparativeContext>',
      ...Array.from({ length: Math.max(0, ...splits.map(({ messages }) => messages.length)) }, (_, index) => [
        '',
        `<!-- Exchange ${index + 1} -->`,
        ...splits.flatMap(({ messages, modelName }) => messages[index] ? [`[${label(messages[index].role, modelName)}]: ${messages[index].text}`] : []),
        '',
      ]).flat(),
      '</ComparativeContext>',
    ],
  }[layout]()
  return lines.map(line => `${line}\n`).join('')
}
