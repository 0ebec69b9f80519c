import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { takesOverFrom } from '#ui/chat/split/syncedNeighbours.ts'
import { useStreamingFlag } from '#ui/core/conversations/streamingFlag.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'

const MOST_NAMES = 3

function nameSplits(ids: readonly string[]): string {
  const { visibleSplits } = useActiveTextConversationSession()
  const names = ids.slice(0, MOST_NAMES).map(id => t('chatSplit.label', { number: visibleSplits.findIndex(split => split.id === id) + 1 }))
  return formatList([...names, ...ids.length > MOST_NAMES ? [t('agentMode.sync.more', { count: ids.length - MOST_NAMES })] : []])
}

/**
 * Finds the splits in sync that get a prompt, too; answers nothing when the user would rather wait. An agent
 * at work gets none: it would go out later, when nobody thinks of it. An agent that only starts gets it
 * afterwards.
 */
export async function findReadyFollowers(splitId: string): Promise<{ ids: string[], tellSkipped: () => void } | undefined> {
  const followers = useActiveTextConversationSession().visibleSplits.map(({ id }) => id).filter(id => takesOverFrom(id, splitId))
  const busy = followers.filter(id => useStreamingFlag(id).value)
  const ids = followers.filter(id => !busy.includes(id))
  let isAgreed = busy.length === 0
  if (!isAgreed) {
    const names = nameSplits(busy)
    await useConfirmDialogs().confirmAction({
      header: t('agentMode.sync.busyTitle'),
      message: ids.length > 0 ? t('agentMode.sync.busy', { names, count: ids.length }, ids.length) : t('agentMode.sync.allBusy', { names }),
      acceptLabel: t('agentMode.sync.continue'),
      isAlwaysAsked: true,
      onConfirm: () => (isAgreed = true),
    })
  }
  const tellSkipped = () =>
    void (busy.length > 0
      && useAppToast().add({
        severity: 'warn',
        summary: t('agentMode.sync.skipped'),
        detail: t('agentMode.sync.skippedDetail', { count: busy.length }, busy.length),
        life: 3500,
      }))
  return isAgreed ? { ids, tellSkipped } : undefined
}
