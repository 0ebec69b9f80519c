import type { DynamicAttachmentSelection } from '#ui/data/schema/selections.ts'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useChatSplitOptions } from '#ui/chat/split/chatSplitOptions.ts'
import { defineScopedStore } from '#ui/chat/split/scopedStore.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { collectSubfolderIds } from '#ui/data/attachments/attachmentFolders.ts'
import { hasDynamicSelection, normalizeDynamicSelection, selectionOfSplit } from '#ui/data/projects/dynamicSelection.ts'

function isSame(a: DynamicAttachmentSelection, b: DynamicAttachmentSelection) {
  return a.includeAllAttachments === b.includeAllAttachments && a.folderIds.join() === b.folderIds.join()
}

/**
 * The folders that the model may search by itself. A split has those of its project until the user chooses
 * others, which are stored in its row; the choice of a form is kept in memory only.
 */
export const useDynamicSelection = defineScopedStore((ownerId) => {
  const session = useActiveTextConversationSession()
  const findSplit = () => session.availableSplits.find(({ id }) => id === ownerId)
  const options = findSplit() && useChatSplitOptions(ownerId)
  const ofForm = shallowRef(normalizeDynamicSelection(null))

  const stored = computed(() => options ? selectionOfSplit(findSplit(), options.currentProjectDynamicSelection) : ofForm.value)

  const missingIds = ref<string[]>([])
  watch(() => stored.value.folderIds, async (ids) => {
    const known = ids.length > 0 ? await collectSubfolderIds(ids) : undefined
    missingIds.value = known?.isOk ? ids.filter(id => !known.value.includes(id)) : []
  }, { immediate: true })
  onScopeDispose(onDeleted('attachmentFolder', ids => missingIds.value = [...missingIds.value, ...ids]))

  /** Without folders that were deleted. */
  const selection = computed(() => ({ ...stored.value, folderIds: stored.value.folderIds.filter(id => !missingIds.value.includes(id)) }))

  async function choose(chosen: DynamicAttachmentSelection): Promise<void> {
    const split = findSplit()
    const extras = split?.extras
    if (!split) {
      ofForm.value = chosen
    }
    else if (
      extras?.attachmentsStudioDynamicSelectionOverridesProject !== true || !isSame(normalizeDynamicSelection(extras.attachmentsStudioDynamicSelection), chosen)
    ) {
      await session.setChatSplitAttributesByKey(ownerId, 'extras', {
        ...extras,
        attachmentsStudioDynamicSelection: { ...chosen },
        attachmentsStudioDynamicSelectionOverridesProject: true,
      })
    }
  }

  /** Models that draw or film look into no folders, and coding agents have tools of their own. */
  const isPossible = computed(() => !findSplit() || !(session.activeConversation.isImageStudioSession || session.activeConversation.isAgentMode))

  return { selection, isPossible, isActive: computed(() => isPossible.value && hasDynamicSelection(selection.value)), choose }
})
