/*
 * Builds the menu of one project and carries out what its entries ask for. Starting conversations
 * is left to the new item menu, whose kinds and start function are handed in, with this project as
 * the target. Both deletions take the same path: the contents are described from the loaded tree,
 * the user confirms, and `destroy` runs the step and leaves the page if the open conversation went
 * with it. How deep the project lies in the tree decides which entries are disabled.
 */
import type { ConversationTextProjectRow } from '#ui/data/schema/schema.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import type { useNewItemMenu } from './useNewItemMenu.ts'
import { useRoute, useRouter } from 'vue-router'
import { importConversationInto } from '#ui/chat/conversationActions/importConversationInto.ts'
import { kindOfMnemonic } from '#ui/core/conversations/conversationKinds.ts'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatSentences } from '#ui/core/i18n/languageFormats.ts'
import { useUiFlags } from '#ui/core/page/uiFlags.ts'
import { collectTreeLineage, findTreeNode } from '#ui/core/treeNodes.ts'
import { hasFiles } from '#ui/data/conversations/hasFiles.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { DEPTH_WITH_CONTENTS } from '#ui/data/projects/projectTree.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { conversationsIn, describeContents } from './projectContents.ts'
import { tellFailure, withTitle } from './treeFeedback.ts'
import { useArchive } from './useArchive.ts'

const action = (name: string) => t(`studio3.conversation.actions.${name}`)
/**
 * The count is passed twice: as a value to print in the text and as the number that picks the
 * plural form.
 */
const dialog = (name: string, count = 1) => t(`studio3.conversation.dialogs.${name}`, { count }, count)

/** What the menu of a project in the sidebar offers. */
export function useProjectNodeActions({ kinds, startConversation }: ReturnType<typeof useNewItemMenu>) {
  const route = useRoute()
  const router = useRouter()
  const projects = useConversationTextProjectsStore()
  const { openShellProjectEditor } = useUiFlags()
  const { confirmDelete } = useConfirmDialogs()
  const { archive } = useArchive()

  /** Runs a deletion, which answers whether it has also deleted the open conversation. */
  async function destroy(step: () => Promise<boolean>): Promise<void> {
    try {
      // Only a step that answers true leads away, because the page would otherwise go on showing a
      // conversation that has been deleted. After any other deletion the user stays where they
      // are.
      if (await step())
        await router.push(conversationRoute({}))
    }
    catch (error) {
      tellFailure('deleteFailed', error)
    }
  }

  async function moveToRoot(id: string): Promise<void> {
    // The failure comes back as a result here instead of being thrown, so it is checked and not
    // caught as in `destroy`.
    const moved = await projects.promoteProjectToRoot(id)
    if (moved.isErr)
      tellFailure('projectMoveFailed', moved.error)
  }

  async function describeDeletion({ id, name }: ConversationTextProjectRow, message: string, { isDeep }: { isDeep: boolean }): Promise<string> {
    // A project missing from the tree counts as empty.
    const children = findTreeNode(id, projects.treeData, 'project')?.children ?? []
    // Without `isDeep` child projects are left out, so that the question speaks only of the
    // conversations lying directly in the project. Deleting the project itself passes them all on.
    const contents = isDeep ? children : children.filter(({ type }) => type === 'conversation')
    const ids = conversationsIn(contents)
    // Becomes `false` instead of a sentence when none of these conversations has files.
    const filesStay = await hasFiles(ids) && dialog('filesStay', ids.length)
    return withTitle(name, formatSentences([dialog(message), describeContents(contents), dialog('isFinal'), filesStay]))
  }

  // The message is awaited before `confirmDelete` is called: the dialog opens with its full text,
  // and not at all if the description fails.
  const deleteConversations = async (project: ConversationTextProjectRow) => confirmDelete({
    header: dialog('deleteDirectConversationsTitle'),
    message: await describeDeletion(project, 'deleteDirectConversationsMessage', { isDeep: false }),
    // This store call answers with an object, of which `destroy` needs only the flag;
    // `deleteProjectNode` below answers with the boolean itself.
    onConfirm: () => destroy(async () => (await projects.deleteAllConversationsUnderProject(project.id)).activeConversationRemoved),
  })

  const deleteProject = async (project: ConversationTextProjectRow) => confirmDelete({
    header: dialog('deleteProjectTitle'),
    message: await describeDeletion(project, 'deleteProjectMessage', { isDeep: true }),
    onConfirm: () => destroy(() => projects.deleteProjectNode(project.id)),
  })

  // A plain function, not a computed value: route, tree and default project are read when it is
  // called, so the items show the state of that moment.
  function getProjectMenuItems(project: ConversationTextProjectRow): MenuItem[] {
    const { id, projectParentId } = project
    // Taken when the items are built; both entries that open the editor hand on this same path.
    const originPath = route.fullPath
    // The lineage includes the project itself, so a project at the root has depth 1.
    const depth = collectTreeLineage(id, projects.treeData).length
    // What is put deeper would not be listed after the next start.
    const isTooDeep = depth > DEPTH_WITH_CONTENTS
    const canvas = kindOfMnemonic('fc')
    // Plain conversations and the canvas have entries of their own. If there is no canvas kind,
    // its id is undefined and excludes nothing. The `id` in this callback is that of a kind and
    // hides the project's.
    const otherKinds = kinds.filter(({ id }) => id !== 'conversation' && id !== canvas?.id)
    // Here `id` is the project's again, so every start from this menu goes into this project and
    // not to where new items go by default.
    const start = (kindId: string) => void startConversation(kindId, id)
    return [
      {
        label: t('studio3.conversation.create.newConversation'),
        icon: 'tabler:message-circle-plus',
        disabled: isTooDeep,
        command: () => start('conversation'),
      },
      {
        label: t('knowledgeStack.addTo.label'),
        icon: 'tabler:stack-2',
        visible: isRunningAsApp,
        // The module is loaded at the click, so the sidebar does not have to carry it from the
        // start.
        command: () => void import('#ui/knowledge/addTo/addToStack.ts').then(m => m.addProjectToStack(project)),
      },
      { label: action('importConversation'), icon: 'tabler:file-import', disabled: isTooDeep, command: () => importConversationInto(project) },
      {
        label: t('studio3.conversation.create.newForgeCanvas'),
        icon: 'tabler:writing',
        visible: canvas !== undefined,
        disabled: isTooDeep,
        // `visible` already hides the entry without a canvas kind; the check is what lets the type
        // checker accept `canvas.id`.
        command: () => canvas && start(canvas.id),
      },
      {
        label: t('studio3.conversation.create.otherKinds'),
        icon: 'tabler:plus',
        visible: otherKinds.length > 0,
        disabled: isTooDeep,
        items: otherKinds.map(({ id, icon, label }) => ({ label: t(label), icon, command: () => start(id) })),
      },
      {
        label: action('newChildProject'),
        icon: 'tabler:folder-plus',
        disabled: depth >= DEPTH_WITH_CONTENTS,
        // The project of this menu becomes the parent of the one being created.
        command: () => openShellProjectEditor({ originPath, projectParentId: id }),
      },
      { label: action('editProject'), icon: 'tabler:pencil', command: () => openShellProjectEditor({ originPath, editProjectInFlight: project }) },
      projects.defaultProjectId === id
        ? { label: action('clearDefaultProject'), icon: 'tabler:star-off', command: () => void projects.clearDefaultProjectForNewConversations() }
        : {
            label: action('setDefaultProject'),
            icon: 'tabler:star',
            disabled: isTooDeep,
            command: () => void projects.setDefaultProjectForNewConversations(id),
          },
      { label: action('moveToRoot'), icon: 'tabler:corner-left-up', visible: Boolean(projectParentId), command: () => void moveToRoot(id) },
      { separator: true },
      { label: action('archiveDirectConversations'), icon: 'tabler:archive', command: () => void archive(projects.archiveAllConversationsUnderProject(id)) },
      { label: action('deleteDirectConversations'), icon: 'tabler:trash', color: 'error', command: () => void deleteConversations(project) },
      { label: action('deleteProject'), icon: 'tabler:folder-x', color: 'error', command: () => void deleteProject(project) },
    ]
  }

  return { getProjectMenuItems }
}
