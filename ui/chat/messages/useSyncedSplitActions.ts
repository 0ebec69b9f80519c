import type { MessageActionTarget } from '../messageActions/messageRenderingActions.ts'
import { useKeyModifier } from '@vueuse/core'
import { isMacPlatform } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { takesOverFrom } from '../split/syncedNeighbours.ts'

/** With Alt held, what menus do to one message is done in all splits in sync. */
export function useSyncedSplitActions(splitId: string) {
  const session = useActiveTextConversationSession()
  const isForAllSyncedSplits = useKeyModifier('Alt', { initial: false })
  return {
    targetOf: (id: string): MessageActionTarget => ({ id, isForAllSyncedSplits: isForAllSyncedSplits.value }),
    /** The text of a menu entry, which tells of Alt where there are splits in sync. */
    labelOf(text: string): string {
      const hasFollowers = session.availableSplits.some(({ id }) => takesOverFrom(id, splitId))
      return hasFollowers ? t('contextShield.inSyncedSplits', { text, key: isMacPlatform ? '⌥' : 'Alt' }) : text
    },
  }
}
