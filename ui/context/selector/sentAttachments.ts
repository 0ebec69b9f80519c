import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { ToastMessage } from '#ui/core/notices/toast.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import { computed } from 'vue'
import { selectScopedNodes } from '#ui/chat/request/scopedMessages.ts'
import { onSplitCleanup } from '#ui/chat/session/splitState.ts'
import { useSplitChoices } from '#ui/chat/split/splitChoices.ts'
import { activeDescendants } from '#ui/chat/tree/messageNode.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'

const goesAlong = ({ isSelected }: AttachmentReference) => isSelected !== false

/** The attachments that went with earlier prompts of the shown branch: the model gets them again with each request. */
export function useSentAttachments(splitId: string) {
  const { messageTree, activeLineagePath, updateMessageAttachments } = useMessageTree(splitId)

  const lineage = (): MessageNode[] => messageTree.value ? activeDescendants(messageTree.value, activeLineagePath.value) : []

  /** The prompts that go along with the next one: a context shield keeps those before it from the model. */
  function knownPrompts(): MessageNode[] {
    const next = { id: '', role: USER_ROLE } as MessageNode
    const personaContext = useSplitChoices(splitId).chosen.personaInfo ?? undefined
    return selectScopedNodes({ lineageMessageNodes: [...lineage(), next], personaContext }).nodes.filter(({ role }) => role === USER_ROLE)
  }

  const sentIds = computed(() => new Set(knownPrompts().flatMap(({ attachments }) => attachments?.filter(goesAlong) ?? []).map(({ id }) => id)))
  const isSent = (id: string): boolean => sentIds.value.has(id)

  async function leaveOut(ids: readonly string[]): Promise<void> {
    const isLeftOut = (reference: AttachmentReference) => ids.includes(reference.id) && goesAlong(reference)
    for (const { id: messageId, role, attachments } of lineage()) {
      if (role === USER_ROLE && attachments?.some(isLeftOut)) {
        await updateMessageAttachments({
          messageId,
          attachments: attachments.map(reference => isLeftOut(reference) ? { ...reference, isSelected: false } : reference),
        })
      }
    }
  }

  /** For after files were detached: their messages still have them, until the user says otherwise. */
  function offerToLeaveOut(ids: readonly string[]): void {
    const sent = ids.filter(isSent)
    if (sent.length === 0)
      return
    const offer: ToastMessage = {
      severity: 'info',
      summary: t('attachments.stillSent', {}, sent.length),
      life: 8000,
      action: { label: t('attachments.leaveOut'), run: () => void leaveOut(sent) },
    }
    useAppToast().add(offer)
    // Without its messages, the button would do nothing.
    onSplitCleanup(splitId, () => useAppToast().remove(offer))
  }

  return { isSent, offerToLeaveOut }
}
