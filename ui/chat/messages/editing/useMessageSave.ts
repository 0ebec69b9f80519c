import type { ToastMessage } from '#ui/core/notices/toast.ts'
import type { Result } from '#ui/core/result.ts'
import type { MessageNode } from '../../tree/messageNode.ts'
import { watchOnce } from '@vueuse/core'
import { inject } from 'vue'
import { USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { useStreamingFlag } from '#ui/core/conversations/streamingFlag.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { editedContent } from '../../send/editedContent.ts'
import { reportSendError, SEND_ERROR_LIFE_MS } from '../../send/reportSendError.ts'
import { useActiveTextConversationSession } from '../../session/activeTextConversationSession.ts'
import { SPLIT_SERVICES } from '../../split/splitServices.ts'

const TOAST_TIME = 3000
/** Long enough to press its button. */
const TOAST_TIME_WITH_BUTTON = 8000

/** Stores an edited message. Outside a split nothing can be stored. */
export function useMessageSave() {
  const toast = useAppToast()
  const session = useActiveTextConversationSession()
  const updateNode = inject(SPLIT_SERVICES.UPDATE_MESSAGE_NODE, undefined)
  const saveUserBranch = inject(SPLIT_SERVICES.SAVE_USER_MESSAGE_AS_BRANCH, undefined)
  const saveAssistantBranch = inject(SPLIT_SERVICES.SAVE_ASSISTANT_MESSAGE_AS_BRANCH, undefined)
  const resend = inject(SPLIT_SERVICES.RESEND_MESSAGE, undefined)

  function report(result: Result<unknown> | undefined): boolean {
    if (!result)
      return false
    if (result.isErr)
      toast.add({ severity: 'error', summary: t('forge.saveChanges.failure'), detail: result.error.message, life: TOAST_TIME })
    return result.isOk
  }

  /** Below a corrected question still stands the answer to the old one: the message offers to ask again. */
  function tellSaved(node: MessageNode): void {
    const saved: ToastMessage = { severity: 'success', summary: t('forge.saveChanges.success'), life: TOAST_TIME }
    const isAnswering = useStreamingFlag(node.chatSplitId)
    // Another conversation may have been opened while the message was saved.
    const isOpen = session.availableSplits.some(({ id }) => id === node.chatSplitId)
    const canResend = resend && node.role === USER_ROLE && isOpen && !session.isCrewSession && !isAnswering.value
    if (!canResend)
      return toast.add(saved)
    const offer = { ...saved, life: TOAST_TIME_WITH_BUTTON, action: { label: t('message.resend'), run: () => void resend(node) } }
    toast.add(offer)
    watchOnce([() => session.activeConversation.id, isAnswering], () => toast.remove(offer))
  }

  return {
    /** Answers whether the message now says what the draft says. */
    async saveInPlace(node: MessageNode, draft: string): Promise<boolean> {
      const isSaved = report(await updateNode?.(node.id, { content: editedContent(node.content, draft) }))
      if (isSaved)
        tellSaved(node)
      return isSaved
    },
    /** Answers whether the draft now stands beside the message, without waiting for a reply to it. */
    async saveAsBranch({ id, role, content }: MessageNode, draft: string): Promise<boolean> {
      const edit = { originalMessageId: id, editedContent: editedContent(content, draft) }
      if (role !== USER_ROLE)
        return report(await saveAssistantBranch?.(edit))
      return new Promise((resolve) => {
        let isSaved = false
        const onStreamingNodeCreated = () => resolve(isSaved = true)
        void Promise.resolve(saveUserBranch?.({ ...edit, onStreamingNodeCreated })).then((answer) => {
          if (!isSaved)
            return resolve(report(answer))
          // Once the reply has begun, it shows its errors itself: only a user who is elsewhere is told.
          if (answer?.isErr)
            reportSendError(answer.error, SEND_ERROR_LIFE_MS)
        })
      })
    },
  }
}
