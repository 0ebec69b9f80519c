/*
 * Holds the edit mode in one ref, where null means no edit, and derives both flags from it, so
 * they cannot disagree with the mode.
 */
import type { MessageEditMode } from '../../send/editedContent.ts'
import { computed, ref } from 'vue'

/** Whether and how a message is being edited. */
export function useMessageContentEdit() {
  const contentEditMode = ref<MessageEditMode | null>(null)
  return {
    contentEditMode,
    isEditingContent: computed(() => contentEditMode.value !== null),
    isEditingAsBranch: computed(() => contentEditMode.value?.startsWith('branch-') ?? false),
    handleExitContentEditMode: () => void (contentEditMode.value = null),
  }
}
