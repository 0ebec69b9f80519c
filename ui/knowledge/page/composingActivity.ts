/*
 * Sums up the knowledge stacks as one activity entry, read afresh from two stores on each call.
 * Running composes win: followed stacks are counted only when no status is 'processing', and the
 * answer is undefined when neither count is above zero.
 */
import type { EntryActivity } from '#ui/core/room.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useKnowledgeStackV2Store } from '../store/knowledgeStacksStore.ts'
import { useKnowledgeStackV2ProcessingStore } from '../store/processingStore.ts'
import { FOLLOWED_LISTS, followedItemsOf, isFollowing } from '../watching/changedSources.ts'

/** How many stacks are being composed; else how many follow their sources. */
export default function composingActivity(): EntryActivity | undefined {
  const composing = [...useKnowledgeStackV2ProcessingStore().knowledgeStackProcessingStatus.values()].filter(status => status === 'processing').length
  if (composing > 0) {
    return {
      count: composing,
      title: t('knowledgeStack.composingCount', {}, composing),
      subtitle: t('knowledgeStack.page'),
      icon: 'tabler:progress',
      isCounted: true,
    }
  }
  const stacks = [...useKnowledgeStackV2Store().knowledgeStacksById.values()]
  // A stack counts once however many of its lists hold followed items, and not at all when those
  // lists are empty.
  const following = stacks.filter(stack => isFollowing(stack) && FOLLOWED_LISTS.some(list => followedItemsOf(stack, list).length > 0)).length
  return following > 0
    ? { count: following, title: t('knowledgeStack.followingCount', {}, following), subtitle: '', icon: 'tabler:refresh', isLasting: true }
    : undefined
}
