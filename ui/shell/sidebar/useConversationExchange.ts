import type { ConversationTextRow } from '#ui/data/schema/schema.ts'
import type { WorkspaceSyncDetails } from '#ui/kit/WorkspaceSyncDialog.vue'
import { ref, shallowRef } from 'vue'
import { useRouter } from 'vue-router'
import { conversationRoute } from '#ui/core/conversationRoute.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/toast.ts'
import { exportConversationAsJson, exportConversationAsZip } from '#ui/data/exchange/conversationExport.ts'
import { cloneConversation, copyConversationToWorkspace } from '#ui/data/exchange/copyConversation.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useShellSidebar } from '#ui/kit/studio/useShellSidebar.ts'
import { useSidebarConversationsStore } from './sidebarConversationsStore.ts'
import { tellFailure, tellSuccess } from './treeFeedback.ts'

const copyText = (name: string, values: Record<string, unknown> = {}, count?: number) => t(`copyOrMoveItemToWorkspace.${name}`, values, count)

/** Takes conversations of the sidebar to files and other workspaces. */
export function useConversationExchange() {
  const router = useRouter()
  const projects = useConversationTextProjectsStore()
  const toast = useAppToast()
  const { closeAfterNavigation } = useShellSidebar()
  /** What waits for the user's choice of workspaces. */
  const leaving = shallowRef<ConversationTextRow>()
  const isBusy = ref(false)

  async function show(conversation: ConversationTextRow): Promise<void> {
    await projects.insertConversationTextInProjectTree(conversation)
    await router.push(conversationRoute({ cid: conversation.id }))
    closeAfterNavigation()
  }

  async function clone({ id }: ConversationTextRow): Promise<void> {
    const cloned = await cloneConversation(id)
    if (cloned.isErr)
      return tellFailure('cloneFailed', cloned.error)
    await show(cloned.value)
  }

  async function exportAs({ id }: ConversationTextRow, format: 'json' | 'zip'): Promise<void> {
    const exported = await (format === 'json' ? exportConversationAsJson(id) : exportConversationAsZip(id))
    // "AbortError": the user has stopped it.
    if (exported.isErr)
      return exported.error.name === 'AbortError' ? undefined : tellFailure('exportFailed', exported.error)
    tellSuccess('exportedConversation')
  }

  async function copyOrMove({ selectedWorkspaces, action }: WorkspaceSyncDetails): Promise<void> {
    const conversation = leaving.value
    // Without a target nothing would be copied, and a move would only delete.
    if (!conversation || !selectedWorkspaces.length || isBusy.value)
      return
    const kind = action === 'move' ? 'move' : 'copy'
    const item = t('conversation.title')
    const count = selectedWorkspaces.length
    isBusy.value = true
    if (kind === 'move')
      await projects.stopReplies(id => id === conversation.id)
    const outcome = await copyConversationToWorkspace(conversation.id, { selectedWorkspaces, action: kind })
    isBusy.value = false
    if (outcome.isErr || outcome.value.failed.length === count)
      return toast.add({ severity: 'error', summary: t('error'), detail: copyText(`errorMessage.${kind}Detail`, { item }, count), life: 5000 })

    const { copied, skipped, failed } = outcome.value
    if (failed.length) {
      leaving.value = undefined
      return toast.add({ severity: 'error', summary: t('error'), detail: copyText(`errorMessage.${kind}Partly`, { item, done: [...copied, ...skipped].join(', '), failed: failed.join(', ') }), life: 15_000 })
    }
    if (skipped.length)
      toast.add({ severity: 'info', summary: copyText(copied.length ? 'partialCopyWarningMessage.summary' : 'alreadyCopied'), detail: copyText('existingCopiesInfo', { workspaces: skipped.join(', '), item: item.toLowerCase() }), life: 5000 })
    else
      toast.add({ severity: 'success', summary: t('done'), detail: copyText(`successMessage.${kind}Detail`, { item }, count), life: 3000 })
    leaving.value = undefined
    if (kind === 'move')
      await removeMoved(conversation)
  }

  async function removeMoved({ id, projectId }: ConversationTextRow): Promise<void> {
    const deleted = await projects.deleteConversationNodes([id])
    if (deleted.isErr)
      return tellFailure('deleteFailed', deleted.error)
    await useSidebarConversationsStore().forget([id])
    await router.push(conversationRoute({ projectId: await projects.resolveProjectIdForNewConversation({ activeProjectId: projectId }) }))
  }

  return { leaving, isBusy, clone, exportAs, copyOrMove }
}
