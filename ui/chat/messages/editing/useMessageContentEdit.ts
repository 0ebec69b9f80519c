import { computed, onScopeDispose, ref } from 'vue'
import { useKeyedState } from '#ui/core/keyedState.ts'

/** As markdown or as a document, in place or as a new branch beside the message. */
export const EDIT_MODES = ['markdown', 'branch-markdown', 'forge', 'branch-forge'] as const
export type MessageEditMode = typeof EDIT_MODES[number]

export const editDraftKey = (messageId: string, mode: MessageEditMode): string => `edit:${mode}:${messageId}`

let editors = 0

/** Whether a message is being edited, and whether any message of its split is. */
export function useMessageContentEdit(splitId: string) {
  const owner = `message-content-edit-${++editors}`
  const isAnyMessageEditing = useKeyedState(`is-any-editing-${splitId}`, () => false)
  /** Who entered last: another's end must not end it. */
  const editingOwner = useKeyedState<string | null>(`editing-owner-${splitId}`, () => null)
  const contentEditMode = ref<MessageEditMode | null>(null)

  function handleEnterContentEditMode(mode: MessageEditMode): void {
    contentEditMode.value = mode
    isAnyMessageEditing.value = true
    editingOwner.value = owner
  }

  function handleExitContentEditMode(): void {
    contentEditMode.value = null
    if (editingOwner.value !== owner)
      return
    isAnyMessageEditing.value = false
    editingOwner.value = null
  }

  onScopeDispose(handleExitContentEditMode)

  return {
    contentEditMode,
    isEditingContent: computed(() => contentEditMode.value !== null),
    isEditingAsBranch: computed(() => contentEditMode.value?.startsWith('branch-') ?? false),
    isAnyMessageEditing: computed(() => isAnyMessageEditing.value),
    handleEnterContentEditMode,
    handleExitContentEditMode,
  }
}
