import type { Component } from 'vue'
import type { Lazy } from '#ui/core/room.ts'
import type { MessageEditMode } from '../../send/editedContent.ts'
import type { MessageNode } from '../../tree/messageNode.ts'
import { computed, inject, nextTick, watch } from 'vue'
import { isMacPlatform } from '#ui/core/desktop.ts'
import { isFieldInUse } from '#ui/core/page/attention.ts'
import { lateComponent } from '#ui/core/page/lateComponent.ts'
import { answerOf } from '#ui/core/room.ts'
import { useDraft } from '#ui/core/typing/drafts.ts'
import { EDIT_MODES, editDraftKey } from '../../send/editedContent.ts'
import { useActiveTextConversationSession } from '../../session/activeTextConversationSession.ts'
import { focusMessage } from '../branches/scrollToMessage.ts'
import { holdInPlace } from '../holdInPlace.ts'
import { messageIsRendered } from '../renderedMessage.ts'
import { requestedMessageEdit } from './editRequests.ts'
import MessageEditor from './MessageEditor.vue'
import { useMessageContentEdit } from './useMessageContentEdit.ts'

declare module '#ui/core/room.ts' {
  interface Answers {
    /** Edits a message as a document, in place of the message, and saves it. Gets `node` and `isBranch`; its event `close` ends the edit. */
    forgeEditor: Lazy<Component>
    /** The text of a message whose document was changed. */
    writeDocument: (node: MessageNode, html: string) => Promise<string>
  }
}

/** The editing of one message, with the rules of when it may begin. */
export function useMessageEditing(node: () => MessageNode) {
  const session = useActiveTextConversationSession()
  const edit = useMessageContentEdit()
  const canEdit = computed(() => !node().forgeContent?.text && node().extras?.isStreaming !== true)

  function enterEditMode(mode: MessageEditMode): void {
    const isPossible = mode.endsWith('forge') ? answerOf('forgeEditor') && node().extras?.isStreaming !== true : canEdit.value
    if (isPossible && !(mode.startsWith('branch-') && session.isCrewSession))
      edit.contentEditMode.value = mode
  }

  // Opens an edit again that the user has left unfinished.
  const unfinished = EDIT_MODES.find(mode => useDraft(() => editDraftKey(node().id, mode)).value !== undefined)
  if (unfinished)
    enterEditMode(unfinished)

  watch(requestedMessageEdit, (id) => {
    if (id !== node().id)
      return
    requestedMessageEdit.value = undefined
    enterEditMode(session.isCrewSession ? 'markdown' : 'branch-markdown')
  }, { immediate: true })

  // The editor is drawn at once, so the message need not keep the height of its text.
  const reportRendered = inject(messageIsRendered, () => {})
  watch(edit.isEditingContent, isEditing => isEditing && reportRendered(), { immediate: true })

  const findMessage = () => document.getElementById(`message-${node().id}`)
  const findPlace = () => findMessage()?.getBoundingClientRect().top
  /** Where a message stood whose beginning was out of sight. The markdown editor is much shorter than a long text, so that the list moves. */
  let placeBefore: number | undefined
  watch(edit.contentEditMode, async (mode) => {
    const { top, bottom } = findMessage()?.getBoundingClientRect() ?? { top: 0, bottom: 0 }
    if (mode?.endsWith('markdown')) {
      placeBefore = top < 0 ? top : undefined
      return
    }
    const kept = placeBefore ?? top
    placeBefore = undefined
    // While the text is being saved, the user may go on reading elsewhere.
    const isInSight = bottom > 0 && top < innerHeight
    if (isInSight)
      holdInPlace(findMessage(), findPlace, kept)
    await nextTick()
    // Else the focus would go to the first button of the message, out of sight, and the list with it.
    if (!mode && (kept < 0 || !isInSight) && !isFieldInUse())
      focusMessage(node().id)
  })

  // Continuing a reply stores its open edit, so the editor closes.
  watch(
    () => node().extras?.isStreaming,
    isStreaming => isStreaming && edit.contentEditMode.value && !edit.isEditingAsBranch.value && edit.handleExitContentEditMode(),
  )

  return {
    ...edit,
    canEdit,
    enterEditMode,
    /** Shows in place of the message. */
    editor: computed(() => edit.contentEditMode.value?.endsWith('forge') ? lateComponent(answerOf('forgeEditor')!) : MessageEditor),
    /** Ctrl, or Command, with Alt and a click on the message opens the editor. */
    onMessageClick(event: MouseEvent): void {
      if (event.altKey && (isMacPlatform ? event.metaKey : event.ctrlKey) && !edit.isEditingContent.value)
        enterEditMode('markdown')
    },
  }
}
