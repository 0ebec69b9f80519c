/*
 * Gives the attachment library one entry for each kind of conversation record that can refer to an
 * attachment: chat splits, messages and projects. An entry finds the records that hold an
 * attachment and gives them a readable name. It can also take one attachment off one record, or
 * many deleted attachments off all records of its kind. Single removals from splits and messages
 * go through detachFromChat.ts, which also changes the open conversation, while the bulk removals
 * go straight to the stored references.
 */
import type { AttachmentHolder } from '#ui/data/attachments/attachmentHolders.ts'
import { useEventBus } from '@vueuse/core'
import { stripSourceMarkersFromText } from '#ui/chat/citations/sourceMarkers.ts'
import { setChatNavigation } from '#ui/chat/session/chatNavigation.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { folderName } from '#ui/core/texts/folderName.ts'
import * as references from '#ui/data/conversations/attachmentReferences.ts'
import { fetchConversationTextChatSplitById, fetchConversationTextWithChatSplits, findChatSplitsUsingAttachment, inSplitOrder } from '#ui/data/conversations/chatSplits.ts'
import { fetchConversationTextById } from '#ui/data/conversations/conversationTexts.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'

const MAX_NAME = 80
/**
 * The import runs only when a reference is removed, so loading this list does not itself pull in
 * the active session and the message tree.
 */
const ofChat = () => import('./detachFromChat.ts')

/** Records of the conversations that refer to attachments. Open splits and messages are told of deletions by themselves. */
export const dataHolders: AttachmentHolder[] = [
  {
    id: 'split',
    label: 'attachments.holders.split',
    icon: 'tabler:columns-2',
    order: 10,
    find: async attachmentId =>
      Promise.all((await findChatSplitsUsingAttachment(attachmentId)).map(async ({ id, conversationTitle, conversationId, conversationSplits }) => {
        const splits = inSplitOrder((await fetchConversationTextWithChatSplits(conversationId)).unwrap().chatSplits, conversationSplits)
        // The label counts from 1 in the conversation's own split order, so the split at index 2
        // is shown as number 3.
        const number = splits.findIndex(split => split.id === id) + 1
        return {
          id,
          name: t('labelled', { label: t('chatSplit.label', { number }), value: conversationTitle ?? '' }),
          extras: { conversationId, chatSplitId: id },
        }
      })),
    routeTo: ({ extras }) => conversationRoute({ cid: extras?.conversationId as string }),
    remove: ({ id }, attachmentId) => Result.from(async () => (await ofChat()).detachFromSplit(id, attachmentId)),
    removeAll: references.removeAttachmentsFromChatSplits,
  },
  {
    id: 'message',
    label: 'attachments.holders.message',
    icon: 'tabler:message',
    order: 20,
    async find(attachmentId) {
      const messages = await references.fetchMessagesWithAttachment(attachmentId)
      return Promise.all(messages.map(async ({ id, content, chatSplitId }) => {
        // With the fallback, a split that cannot be loaded becomes undefined. The message is then
        // still listed, but without a conversation id.
        const split = (await fetchConversationTextChatSplitById(chatSplitId)).unwrap(row => row, () => undefined)
        // Markers and outer blanks go before the cut, so they use up none of the 80 characters,
        // and a message of blanks alone counts as having no text.
        const text = stripSourceMarkersFromText(getMessageContentText(content)).trim()
        // Files may have been sent without a word.
        const name = text.slice(0, MAX_NAME) || (split && (await fetchConversationTextById(split.conversationId)).unwrap(row => row?.title, () => undefined))
        return { id, name: name || t('conversation.untitled'), extras: { chatSplitId, conversationId: split?.conversationId } }
      }))
    },
    // The message and split to show are set before the route is returned, so they are already in
    // place when the caller navigates.
    routeTo({ id, extras }) {
      setChatNavigation({ chatMessageToScrollTo: id, chatSplitId: extras?.chatSplitId as string })
      return conversationRoute({ cid: extras?.conversationId as string })
    },
    remove: ({ id, extras }, attachmentId) => Result.from(async () => (await ofChat()).detachFromMessage(id, extras?.chatSplitId as string, attachmentId)),
    removeAll: references.removeAttachmentsFromMessages,
  },
  {
    id: 'project',
    label: 'attachments.holders.project',
    icon: 'tabler:folder',
    order: 30,
    find: async id => (await references.fetchProjectsWithAttachment(id)).map(({ id, name }) => ({ id, name: folderName({ id, name }) })),
    // The order matters: the store reloads only after the reference is gone, and the event comes
    // last, so listeners meet the reloaded projects.
    remove: ({ id }, attachmentId) => Result.from(async () => {
      await references.removeAttachmentFromProject(id, attachmentId)
      await useConversationTextProjectsStore().forceLoadProjects()
      // The open conversation would still send the attachment.
      useEventBus(BUS_MESSAGES.CONVERSATION_PROJECT_UPDATED).emit({})
    }),
    // The projects are loaded again only when the removal reports at least one changed project.
    async removeAll(ids) {
      if ((await references.removeAttachmentsFromProjects(ids)).length > 0)
        await useConversationTextProjectsStore().forceLoadProjects()
    },
  },
]
