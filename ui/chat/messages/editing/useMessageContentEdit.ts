import { computed, ref } from 'vue'

/** As markdown or as a document, in place or as a new branch beside the message. */
export const EDIT_MODES = ['markdown', 'branch-markdown', 'forge', 'branch-forge'] as const
export type MessageEditMode = typeof EDIT_MODES[number]

export const editDraftKey = (messageId: string, mode: MessageEditMode): string => `edit:${mode}:${messageId}`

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
