import type { MessageExtras } from '#ui/chat/tree/messageNode.ts'
import { t } from '#ui/core/i18n/i18n.ts'

/** Why a reply ended before its end; nothing for one that is whole or has failed. */
export function reasonOfEnd({ status, endReason }: MessageExtras = {}): string {
  return status === 'aborted' ? t('message.stopped') : endReason && endReason !== 'refused' ? t(`message.ended.${endReason}`) : ''
}
