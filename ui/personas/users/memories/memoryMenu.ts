/*
 * Builds the menu entry that opens the memory dialog for a chat message, or an empty menu when the
 * split has no user persona or the message holds nothing but whitespace.
 */
import type { MessageAddOnContext } from '#ui/chat/messages/actions/messageAddOns.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import { useOverlay } from '@nuxt/ui/composables'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { textOfMessage } from '#ui/data/conversations/messageContent.ts'

/** Offers to remember a message, when the split has a user persona. */
export function memoryMenu({ node, splitId }: MessageAddOnContext): MenuItem[] {
  const { availableSplits, activeConversation: { id: conversationId } } = useActiveTextConversationSession()
  const userPersonaId = availableSplits.find(({ id }) => id === splitId)?.userPersonaInfo?.id
  if (!userPersonaId || !textOfMessage(node).trim())
    return []
  async function open(): Promise<void> {
    // Imported when the entry is chosen, so building the menu does not load the dialog. The ids
    // were read earlier, with the menu.
    const { default: MemoryDialog } = await import('./MemoryDialog.vue')
    await useOverlay().create(MemoryDialog, { destroyOnClose: true }).open({ userPersonaId: userPersonaId!, message: { node, splitId, conversationId } })
  }
  return [{ label: t('userPersonas.memories.addMessage'), icon: 'tabler:brain', command: () => void open() }]
}
