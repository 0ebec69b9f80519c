import type { EntryActivity } from '#ui/core/room.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useKnowledgeStackV2ProcessingStore } from '../store/processingStore.ts'

/** How many stacks are being composed. */
export default function composingActivity(): EntryActivity | undefined {
  const count = [...useKnowledgeStackV2ProcessingStore().knowledgeStackProcessingStatus.values()].filter(status => status === 'processing').length
  return count ? { count, title: t('knowledgeStack.composingCount', {}, count), subtitle: t('knowledgeStack.page'), icon: 'tabler:progress', isCounted: true } : undefined
}
