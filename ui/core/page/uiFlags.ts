/*
 * Keeps the open state of the frame's dialogs, drawers and panels in keyed state: a plain boolean
 * where nothing else is needed, an object with `visibility` beside its data otherwise. The opening
 * methods replace the whole object, so visibility and data change together. Three of the boolean
 * flags also form a list, which is used both to close them before navigation and to discount them
 * when asking whether a page would be covered. The overlay count for that question comes from the
 * overlay stack, which these flags do not feed themselves.
 */
import { computed } from 'vue'
import { useKeyedState } from '../keyedState.ts'
import { useOverlayStack } from './overlayStack.ts'

/**
 * What a caller hands over to open the project editor. `visibility` and `sessionId` are missing,
 * since `openShellProjectEditor` sets them itself.
 */
interface ProjectEditorDetails {
  originPath: string
  projectParentId?: string | null
  editProjectInFlight?: unknown
  startConversationOnCreate?: boolean
}

const visible = (key: string) => useKeyedState(key, () => false)

/** Which dialogs, drawers and panels of the frame are open, and with what. */
export function useUiFlags() {
  const modelHubLanguageModelProviderDetails = useKeyedState('models-hub-language-models-provider-new-ui-visible', () => ({
    visibility: false,
    editModelProviderInFlight: undefined as unknown,
  }))
  const isKeyboardShortcutsHelpVisible = visible('keyboard-shortcuts-help-visible')
  const isLogViewerVisible = visible('log-viewer-visible')
  const isNotificationsVisible = visible('notifications-visible')
  const isInsightsDialogVisible = visible('insights-dialog-visible')
  const isCreateRootProjectVisible = visible('create-root-project-visible')
  const shellProjectEditorDetails = useKeyedState('shell-project-editor-details', () => ({
    sessionId: 0,
    visibility: false,
    originPath: '/',
    projectParentId: undefined as string | null | undefined,
    editProjectInFlight: undefined as unknown,
    startConversationOnCreate: false,
  }))
  const workspaceFormDialogDetails = useKeyedState('workspace-form-dialog-details', () => ({ visibility: false, editWorkspaceInFlight: undefined as unknown }))
  const modelSquadAssignmentDialogDetails = useKeyedState('model-squad-assignment-dialog-details', () => ({ visibility: false, taskType: 'piiScrubbing' }))
  const toolsetEditDrawerDetails = useKeyedState('toolset-edit-drawer-details', () => ({ visibility: false, toolsetId: undefined as string | undefined }))
  const liveContextEditDrawerDetails = useKeyedState('live-context-edit-drawer-details', () => ({
    visibility: false,
    liveContextId: undefined as string | undefined,
  }))

  // Replaces the whole object, so the workspace that was being edited is dropped along with the
  // visibility.
  function hideWorkspaceFormDialog() {
    workspaceFormDialogDetails.value = { visibility: false, editWorkspaceInFlight: undefined }
  }

  /** These surfaces close when another page opens. */
  const navigableSurfaces = [isInsightsDialogVisible, isLogViewerVisible, isNotificationsVisible]
  // `isPageCovered` compares this count with the number of raised navigable flags, which works as
  // long as each raised flag stands for one registered overlay that is not a panel. With two such
  // overlays and one raised flag, 2 > 1 means covered; with one of each, 1 > 1 does not.
  const { coveringCount } = useOverlayStack()

  return {
    modelHubLanguageModelProviderDetails,
    isJinaManageApiKeysUIVisible: visible('jina-manage-api-keys-ui-visible'),
    isKeyboardShortcutsHelpVisible,
    isLogViewerVisible,
    isNotificationsVisible,
    isInsightsDialogVisible,
    isSidebarDrawerVisible: visible('sidebar-drawer-visible'),
    isEnvironmentVariableQuickSelectorVisible: visible('environment-variable-quick-selector-visible'),
    /** Raised to ask for the editing of the current conversation's title. */
    requestEditConversationTitleTick: useKeyedState('request-edit-conversation-title-tick', () => 0),
    isCreateRootProjectVisible,
    shellProjectEditorDetails,
    workspaceFormDialogDetails,
    modelSquadAssignmentDialogDetails,
    toolsetEditDrawerDetails,
    liveContextEditDrawerDetails,

    // Called without a provider, it clears the one left from an earlier opening.
    showLanguageModelProviderDetails(provider?: unknown) {
      modelHubLanguageModelProviderDetails.value = { visibility: true, editModelProviderInFlight: provider }
    },
    openModelSquadAssignmentDialog(taskType: string) {
      modelSquadAssignmentDialogDetails.value = { visibility: true, taskType }
    },
    openToolsetEditDrawer(toolsetId: string) {
      toolsetEditDrawerDetails.value = { visibility: true, toolsetId }
    },
    openLiveContextEditDrawer(liveContextId: string) {
      liveContextEditDrawerDetails.value = { visibility: true, liveContextId }
    },
    openShellProjectEditor({ originPath, projectParentId, editProjectInFlight, startConversationOnCreate = false }: ProjectEditorDetails) {
      // Counts up from 0, so the first opening gets 1 and the next 2, even when all other details
      // are the same.
      const sessionId = shellProjectEditorDetails.value.sessionId + 1
      shellProjectEditorDetails.value = { sessionId, visibility: true, originPath, projectParentId, editProjectInFlight, startConversationOnCreate }
    },
    // Changes only `visibility`, in place. The `sessionId` must survive closing, or the next
    // opening would repeat an earlier number.
    closeShellProjectEditor() {
      shellProjectEditorDetails.value.visibility = false
    },
    showWorkspaceFormDialog(workspace?: unknown) {
      workspaceFormDialogDetails.value = { visibility: true, editWorkspaceInFlight: workspace }
    },
    hideWorkspaceFormDialog,
    /** Whether another page would open unseen, below a dialog or drawer. Surfaces that close for a page cover nothing. */
    isPageCovered: computed(() => coveringCount.value > navigableSurfaces.filter(({ value }) => value).length),
    // Writes through the same refs that are returned above, so whoever reads those flags sees them
    // fall. Dialogs and drawers outside the list keep their state.
    closeCommandPaletteNavigableSurfaces: () => navigableSurfaces.forEach(flag => flag.value = false),
  }
}
