import type { MessageExtras } from '#ui/data/schema/messageExtras.ts'
import type { MessagePart } from '#ui/data/schema/messageParts.ts'
import type { StreamingMessageUpdate } from './streamingMessageUpdate.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'

export type EndReason = Exclude<NonNullable<MessageExtras['endReason']>, 'refused'>

/** Adapters take these for an end like any other, or do not know them. Claude rests in a long search, Gemini gives up in the middle of a text, other servers fail. */
const BROKEN_OFF = [
  'pause_turn',
  'LANGUAGE',
  'OTHER',
  'MALFORMED_RESPONSE',
  'UNEXPECTED_TOOL_CALL',
  'TOO_MANY_TOOL_CALLS',
  'error',
  'abort',
  'insufficient_system_resource',
  'malformed_model_output',
  'malformed_tool_use',
]
const TOO_LONG = /^(?:model_length|max_tokens|model_context_window_exceeded)$/i

/** Why a reply ended. "error" means that there would have been more, and that the provider can be asked to go on. */
export function finishReasonOf({ finishReason, rawFinishReason = '' }: { finishReason: string, rawFinishReason?: string }): string {
  if (finishReason === 'interrupted' || BROKEN_OFF.includes(rawFinishReason))
    return 'error'
  return TOO_LONG.test(rawFinishReason) ? 'length' : finishReason
}

/** Why a reply is not all that the model could have said, though nothing failed. */
export function endReasonOf({ finishReason, files }: Pick<StreamingMessageUpdate, 'finishReason' | 'files'>, parts: readonly MessagePart[]): EndReason | null {
  if (files?.length)
    return null
  if (finishReason === 'length' || finishReason === 'content-filter')
    return finishReason
  // The run reached its limit of calls before the model could answer.
  if (finishReason === 'tool-calls' && parts.at(-1)?.type === 'tool-call')
    return 'steps'
  return finishReason !== 'aborted' && !parts.some(part => part.type !== 'reasoning' && (part.type !== 'text' || part.text.trim())) ? 'empty' : null
}

/** Says why a reply ended, for places without a "Continue" button. */
export const textOfEndReason = (reason: EndReason): string => reason === 'length' ? t('oneShot.cutOff') : t(`message.ended.${reason}`)

/** What a model has answered, by the last report of its run. Throws where that is only a part, unless the caller can use one. */
export function textAtEnd({ error, parts, ...end }: StreamingMessageUpdate, takesPart = false): string {
  if (error)
    throw error
  const reason = endReasonOf(end, parts)
  if (reason && reason !== 'empty' && !takesPart)
    throw new Error(textOfEndReason(reason))
  return getMessageContentText(parts)
}
