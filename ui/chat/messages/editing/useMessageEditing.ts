import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { MessageEditMode } from './useMessageContentEdit.ts'
import { computed, watch } from 'vue'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { isMacPlatform } from '#ui/core/desktop.ts'
import { useDraft } from '#ui/core/drafts.ts'
import { requestedMessageEdit } from './editRequests.ts'
import { EDIT_MODES, editDraftKey, useMessageContentEdit } from './useMessageContentEdit.ts'

/** The editing of one message, with the rules of when it may begin. */
export function useMessageEditing(node: () => MessageNode, splitId: string) {
  const session = useActiveTextConversationSession()
  const edit = useMessageContentEdit(splitId)
  const hasForgeContent = computed(() => Boolean(node().forgeContent?.text))
  const canEdit = computed(() => !hasForgeContent.value && node().extras?.isStreaming !== true)

  function enterEditMode(mode: MessageEditMode): void {
    if (canEdit.value && !(mode === 'branch-markdown' && session.isCrewSession))
      edit.handleEnterContentEditMode(mode)
  }

  // Who left in the middle of an edit finds it as it was.
  const unfinished = EDIT_MODES.find(mode => useDraft(() => editDraftKey(node().id, mode)).value !== undefined)
  if (unfinished)
    enterEditMode(unfinished)

  watch(requestedMessageEdit, (id) => {
    if (id !== node().id)
      return
    requestedMessageEdit.value = undefined
    enterEditMode(session.isCrewSession ? 'markdown' : 'branch-markdown')
  }, { immediate: true })

  return {
    ...edit,
    hasForgeContent,
    canEdit,
    enterEditMode,
    /** Ctrl, or Command, with Alt and a click anywhere on the message. */
    onMessageClick(event: MouseEvent): void {
      if (event.altKey && (isMacPlatform ? event.metaKey : event.ctrlKey) && !edit.isEditingContent.value)
        enterEditMode('markdown')
    },
  }
}
