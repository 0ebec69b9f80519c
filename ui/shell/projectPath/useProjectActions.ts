/*
 * Builds the menu of a project and carries out what its items start. Archiving and deleting ask
 * first and do their work only in onConfirm, while moving a project to the root happens at once.
 * Each of these calls the projects store, stops with a logged error and a message if that fails,
 * and otherwise reports success. Deletions may also lead to another route, since the page on
 * display can depend on what is gone.
 */
import type { ProjectNode } from '#ui/data/projects/projectTree.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import { useRouter } from 'vue-router'
import { importConversationInto } from '#ui/chat/conversationActions/importConversationInto.ts'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatSentences } from '#ui/core/i18n/languageFormats.ts'
import { logError } from '#ui/core/log/log.ts'
import { tellDone, tellError, useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { describeContents } from '../sidebar/projectContents.ts'

/**
 * Puts "project." before the key, so the names below are only the ends of message keys.
 */
const text = (name: string, values?: Record<string, unknown>, count?: number) => t(`project.${name}`, values, count)

/** Actions for the project of a new conversation, each with its question and the message of its result. */
export function useProjectActions() {
  const router = useRouter()
  const toast = useAppToast()
  const projects = useConversationTextProjectsStore()
  const { confirmAction, confirmDelete } = useConfirmDialogs()

  const tell = (detail: string, life: number) => toast.add({ severity: 'info', summary: t('done'), detail, life })

  // The error itself goes to the log, and the user sees only the detail. Callers return right
  // after it, so no success message can follow.
  function fail(error: Error, detail: string): void {
    logError(detail, error)
    tellError(detail, 4000)
  }

  // Takes only the data of the node, as the question names the project but does not list its
  // contents.
  const archiveConversations = ({ id, name: projectName }: ProjectNode['data']) => confirmAction({
    header: text('archiveAllConversations.title'),
    message: text('archiveAllConversations.description', { projectName }),
    acceptLabel: text('archiveAllConversations.confirmLabel'),
    acceptSeverity: 'secondary',
    async onConfirm() {
      const archived = await projects.archiveAllConversationsUnderProject(id)
      // This store call gives back a Result by itself, so it needs no wrapping. The error's own
      // message comes first, and the general text steps in when that message is empty.
      if (archived.isErr)
        return fail(archived.error, archived.error.message || text('archiveAllConversations.errorMessage.detail'))
      // The number of archived conversations is handed over as the count, apart from the named
      // values.
      tell(text('archiveAllConversations.successMessage.detail', {}, archived.value.length), 2000)
    },
  })

  const deleteConversations = ({ id, name: projectName }: ProjectNode['data']) => confirmDelete({
    header: text('deleteAllConversations.title'),
    message: text('deleteAllConversations.description', { projectName }),
    async onConfirm() {
      // Result.from turns a rejected call into an error value, so a failure ends in the message
      // below and not in an unhandled rejection.
      const deleted = await Result.from(() => projects.deleteAllConversationsUnderProject(id))
      if (deleted.isErr)
        return fail(deleted.error, text('deleteAllConversations.errorMessage.detail'))
      const { deletedCount, activeConversationRemoved } = deleted.value
      // A count of 0 is a success too, but gets a text of its own.
      tell(deletedCount ? text('deleteAllConversations.successMessage.detail', {}, deletedCount) : text('deleteAllConversations.successMessage.empty'), 2000)
      // The conversation on display is gone in this case, so a new one in the same project takes
      // its place. Otherwise the user stays on the page.
      if (activeConversationRemoved)
        await router.push(conversationRoute({ projectId: id }))
    },
  })

  // Needs the whole node, because the question also describes the children that the project holds.
  const deleteProject = ({ data: { id, name: projectName }, children }: ProjectNode) => confirmDelete({
    header: text('deleteConfirmation.header'),
    message: formatSentences([text('deleteConfirmation.message', { projectName }), describeContents(children)]),
    async onConfirm() {
      const deleted = await Result.from(() => projects.deleteProjectNode(id))
      if (deleted.isErr)
        return fail(deleted.error, text('deleteConfirmation.errorMessage.detail'))
      tell(text('deleteConfirmation.successMessage.detail'), 2000)
      // The new conversation was to go into this project, or into one below it.
      await router.push(conversationRoute({}))
    },
  })

  // Asks no question before it acts.
  async function moveToRoot({ id }: ProjectNode['data']): Promise<void> {
    const moved = await projects.promoteProjectToRoot(id)
    if (moved.isErr)
      return fail(moved.error, moved.error.message || text('promoteToRoot.errorMessage.detail'))
    tellDone(text('promoteToRoot.successMessage.detail'))
  }

  // Makes the items anew for each node, so that they fit its present data and children. The item
  // for moving to the root shows only if the project has a parent.
  return (node: ProjectNode): MenuItem[] => {
    const { data: project, children } = node
    // Looks at direct children only. A project that holds nothing but other projects counts as
    // empty here, which disables archiving and deleting all conversations, while deleting the
    // project stays possible.
    const isEmpty = !children.some(({ type }) => type === 'conversation')
    return [
      {
        label: t('knowledgeStack.addTo.label'),
        icon: 'tabler:stack-2',
        visible: isRunningAsApp,
        // The module is loaded on the first click, so the menu does not have to wait for it.
        command: () => void import('#ui/knowledge/addTo/addToStack.ts').then(m => m.addProjectToStack(project)),
      },
      { label: text('importConversation.title'), icon: 'tabler:file-import', command: () => importConversationInto(project) },
      { label: text('promoteToRoot.title'), icon: 'tabler:corner-left-up', visible: Boolean(project.projectParentId), command: () => void moveToRoot(project) },
      { separator: true },
      { label: text('archiveAllConversations.title'), icon: 'tabler:archive', disabled: isEmpty, command: () => void archiveConversations(project) },
      {
        label: text('deleteAllConversations.title'),
        icon: 'tabler:trash',
        color: 'error',
        disabled: isEmpty,
        command: () => void deleteConversations(project),
      },
      { label: text('deleteProject'), icon: 'tabler:folder-x', color: 'error', command: () => void deleteProject(node) },
    ]
  }
}
