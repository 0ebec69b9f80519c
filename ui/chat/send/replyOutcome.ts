import type { MessageExtras } from '#ui/data/schema/messageExtras.ts'
import type { ShortenedPrompt } from '#ui/data/schema/messageRecords.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatNumber } from '#ui/core/i18n/languageFormats.ts'

/** Why a reply ended before its end; nothing for one that is whole or has failed. */
export function reasonOfEnd({ status, endReason }: MessageExtras = {}): string {
  return status === 'aborted' ? t('message.stopped') : endReason && endReason !== 'refused' ? t(`message.ended.${endReason}`) : ''
}

/** Whether a reply never came to its end. A whole reply may have been cut off when it was continued. */
export function isFragment({ isStreaming, status, endReason, wasWhole }: MessageExtras = {}): boolean {
  return !isStreaming && !wasWhole && (status === 'aborted' || status === 'error' || endReason === 'empty')
}

/** Says that a model has read only a part of the conversation. */
export function textOfShortened({ promptTokens, contextSize }: ShortenedPrompt): string {
  return promptTokens && contextSize
    ? t('message.shortened', { tokens: formatNumber(promptTokens), size: formatNumber(contextSize) })
    : t('message.shortenedUnmeasured')
}
