/*
 * Clones, exports, copies and moves conversations and tells the user how it went. For a copy or
 * move, `leaving` is set first, then `copyOrMove` reads it, writes the copies and reports on them,
 * while `cancel` may abort the run through a shared controller. A move is a copy followed by a
 * deletion: the original is removed only after the checks on the outcome have passed, and its
 * unsent drafts are carried over just before that.
 */
import type { ConversationTextRow } from '#ui/data/schema/schema.ts'
import type { WorkspaceSyncDetails } from '#ui/kit/WorkspaceSyncDialog.vue'
import { ref, shallowRef } from 'vue'
import { useRouter } from 'vue-router'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { CONVERSATION_TEXT_TYPE_AGENT_MODE, CONVERSATION_TEXT_TYPE_IMAGE_STUDIO } from '#ui/core/conversations/conversationTypes.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList, formatSentences } from '#ui/core/i18n/languageFormats.ts'
import { tellExported } from '#ui/core/notices/tellExported.ts'
import { tellDone, tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { takeDraftsAlong } from '#ui/core/typing/drafts.ts'
import { hasFiles } from '#ui/data/conversations/hasFiles.ts'
import { exportConversationAsJson, exportConversationAsZip } from '#ui/data/exchange/conversationExport.ts'
import { cloneConversation, copyConversationToWorkspace } from '#ui/data/exchange/copyConversation.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { hasDynamicSelection } from '#ui/data/projects/dynamicSelection.ts'
import { useShellSidebar } from '#ui/kit/studio/useShellSidebar.ts'
import { useSidebarConversationsStore } from './sidebarConversationsStore.ts'
import { tellFailure } from './treeFeedback.ts'

const copyText = (name: string, values: Record<string, unknown> = {}, count?: number) => t(`copyOrMoveItemToWorkspace.${name}`, values, count)

/** Takes conversations of the sidebar to files and other workspaces. */
export function useConversationExchange() {
  const router = useRouter()
  const projects = useConversationTextProjectsStore()
  const toast = useAppToast()
  const { closeAfterNavigation } = useShellSidebar()
  /** The conversation for which the user is choosing workspaces. */
  const leaving = shallowRef<ConversationTextRow>()
  const isBusy = ref(false)
  // The controller of the latest run; an aborted one cannot be reused, so each run makes its own.
  let stopping: AbortController | undefined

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
    tellExported(t('studio3.conversation.feedback.exportedConversation'), exported.value.missing)
  }

  /** Also stops a running copy or move. */
  function cancel(): void {
    leaving.value = undefined
    stopping?.abort()
  }

  // Settles one choice of workspaces. When all of them fail, `leaving` stays set, so that the user
  // can try again with the same conversation. Once at least one has worked it is cleared, even if
  // a later check keeps a move from deleting the original.
  async function copyOrMove({ selectedWorkspaces, action }: WorkspaceSyncDetails): Promise<void> {
    const conversation = leaving.value
    // Without a target nothing would be copied, and a move would only delete.
    if (!conversation || !selectedWorkspaces.length || isBusy.value)
      return
    const kind = action === 'move' ? 'move' : 'copy'
    // The local `signal` keeps belonging to this run even when `stopping` is replaced later.
    const { signal } = stopping = new AbortController()
    isBusy.value = true
    // Replies still streaming could add to the conversation while it is copied, and a conversation
    // that has grown is not removed.
    if (kind === 'move')
      await projects.stopReplies(id => id === conversation.id)
    const outcome = await copyConversationToWorkspace(conversation.id, { selectedWorkspaces, action: kind, signal })
    isBusy.value = false
    // A cancelled move keeps the conversation, and copies that were already made.
    if (signal.aborted)
      return outcome.unwrap(({ copied }) => copied.length ? tellCopied('copy', copied.length) : undefined, () => undefined)

    const item = t('conversation.title')
    if (outcome.isErr || outcome.value.failed.length === selectedWorkspaces.length)
      return tellError(copyText(`errorMessage.${kind}Detail`, { item }, selectedWorkspaces.length))
    leaving.value = undefined
    // Three targets with one copied, one skipped and one failed make `done` a list of two names; a
    // move then stops at the next check and the original stays.
    const { copied, skipped, failed, leftBehind, copies, hasGrown, writersLeftBehind } = outcome.value
    const done = formatList([...copied, ...skipped])
    if (failed.length)
      return tellError(copyText(`errorMessage.${kind}Partly`, { item, done, failed: formatList(failed) }), 15_000)
    if (hasGrown)
      return tellError(copyText('errorMessage.moveGrown', { item, done }), 15_000)
    if (writersLeftBehind.length)
      return tellError(copyText('errorMessage.moveWritersStay', { item, done, names: formatList(writersLeftBehind) }), 15_000)
    // A skipped target already has the conversation, so it counts as arrived, and a move goes on
    // to delete the original.
    if (skipped.length) {
      toast.add({
        severity: 'info',
        summary: copyText(copied.length ? 'partialCopyWarningMessage.summary' : 'alreadyCopied'),
        detail: copyText('existingCopiesInfo', { workspaces: formatList(skipped) }),
        life: 5000,
      })
    }
    else {
      // For a move, the files are asked about here because removeMoved deletes the conversation
      // further down.
      tellCopied(kind, copied.length, [...leftBehind, ...await nameProjectFiles(conversation)], kind === 'move' && await hasFiles([conversation.id]))
    }
    if (kind === 'copy')
      return
    // Drafts are kept per workspace id while the copies are listed by slug, hence the lookup among
    // the chosen workspaces. It runs before the deletion, while the original still exists.
    for (const { slug, newIds } of copies)
      takeDraftsAlong(selectedWorkspaces.find(workspace => workspace.slug === slug)!.id, newIds)
    await removeMoved(conversation)
  }

  /** The files and folders that a project hands to its chats stay with it. Agents and the media studio get none. */
  async function nameProjectFiles({ projectId, type }: ConversationTextRow): Promise<string[]> {
    if (type === CONVERSATION_TEXT_TYPE_AGENT_MODE || type === CONVERSATION_TEXT_TYPE_IMAGE_STUDIO)
      return []
    const { currentProject, inheritedProjectAttachments, inheritedProjectDynamicSelection } = await projects.collectInheritedOptions(projectId ?? '')
    // Either fixed attachments or a dynamic selection is enough to name the project, as in 'Weber
    // (Attachments)'.
    const handsOver = inheritedProjectAttachments.length > 0 || hasDynamicSelection(inheritedProjectDynamicSelection)
    return currentProject && handsOver ? [t('noted', { text: currentProject.name, note: t('attachments.title') })] : []
  }

  // The short toast is enough when nothing stays behind. Otherwise a left-behind name, such as
  // 'Mail', makes it a warning, whereas files alone keep it a success with a button to the Context
  // Studio.
  function tellCopied(kind: 'copy' | 'move', count: number, leftBehind: string[] = [], leavesFiles = false): void {
    const done = copyText(`successMessage.${kind}Detail`, { item: t('conversation.title') }, count)
    if (leftBehind.length === 0 && !leavesFiles)
      return tellDone(done)
    toast.add({
      severity: leftBehind.length > 0 ? 'warn' : 'success',
      summary: done,
      detail: formatSentences([leavesFiles && copyText('filesStay'), leftBehind.length > 0 && copyText('leftBehind', { names: formatList(leftBehind) })]),
      life: 15_000,
      action: leavesFiles ? { label: t('commandPalette.commands.openContextStudio.label'), run: () => void router.push('/context-studio') } : undefined,
    })
  }

  async function removeMoved({ id, projectId }: ConversationTextRow): Promise<void> {
    // Ends here on failure: the copies remain, and neither the sidebar's lists nor the route are
    // touched.
    const deleted = await projects.deleteConversationNodes([id])
    if (deleted.isErr)
      return tellFailure('deleteFailed', deleted.error)
    await useSidebarConversationsStore().forget([id])
    await router.push(conversationRoute({ projectId: await projects.resolveProjectIdForNewConversation({ activeProjectId: projectId }) }))
  }

  return { leaving, isBusy, clone, exportAs, copyOrMove, cancel }
}
