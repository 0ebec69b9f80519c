/*
 * Gathers the open or closed state of the frame's dialogs, drawers and panels, with the data some
 * of them open with, and settles which knowledge stack mode is shown. The state sits in keyed
 * refs, so separate calls of useUiFlags read and change the same values. Openers replace a whole
 * details object, which carries visibility and payload together. The command palette gets a
 * uniform list of surfaces to close, and the mode goes from the settings or a detection into its
 * ref, guarded by a loaded flag.
 */
import type { Ref } from 'vue'
import { computed } from 'vue'
import { fetchSettingValueByKey } from '#ui/data/settings/settingRows.ts'
import { useKeyedState } from './keyedState.ts'
import { useOverlayStack } from './overlayStack.ts'
import { answerOf } from './room.ts'
import { SETTINGS_KEYS } from './settings/settingKeys.ts'
import { useSettingsStore } from './settings/settingsStore.ts'

export type KnowledgeStackUiMode = 'v1' | 'v2'

interface ProjectEditorDetails {
  originPath: string
  projectParentId?: string | null
  editProjectInFlight?: unknown
  startConversationOnCreate?: boolean
}

declare module './room.ts' {
  interface Answers {
    /** The mode that fits a workspace which has never chosen one. */
    detectKnowledgeStackUiMode: () => Promise<KnowledgeStackUiMode>
  }
}

/**
 * The key decides what is shared: two callers with the same key get the same flag, so one key must
 * not serve two different surfaces.
 */
const visible = (key: string) => useKeyedState(key, () => false)

/** Which dialogs, drawers and panels of the frame are open, and with what. */
export function useUiFlags() {
  const settings = useSettingsStore()
  const modelHubLanguageModelProviderDetails = useKeyedState('models-hub-language-models-provider-new-ui-visible', () => ({ visibility: false, editModelProviderInFlight: undefined as unknown }))
  const isKeyboardShortcutsHelpVisible = visible('keyboard-shortcuts-help-visible')
  const isLogViewerVisible = visible('log-viewer-visible')
  const isNotificationsVisible = visible('notifications-visible')
  const isInsightsDialogVisible = visible('insights-dialog-visible')
  const isCreateRootProjectVisible = visible('create-root-project-visible')
  const knowledgeStackUiMode = useKeyedState<KnowledgeStackUiMode>('knowledge-stack-ui-mode', () => 'v1')
  const knowledgeStackUiModeLoaded = visible('knowledge-stack-ui-mode-loaded')
  // The sessionId grows by one with each opening and survives closing, so a second opening with
  // the same project can still be told from the first.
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
  const liveContextEditDrawerDetails = useKeyedState('live-context-edit-drawer-details', () => ({ visibility: false, liveContextId: undefined as string | undefined }))

  // Drops the workspace together with the visibility, so a closed form holds no record to edit.
  function hideWorkspaceFormDialog() {
    workspaceFormDialogDetails.value = { visibility: false, editWorkspaceInFlight: undefined }
  }

  // Wraps a plain flag in the shape the palette works with. Closing writes to the shared ref, so
  // other users of that flag see it too.
  const surface = (id: string, isNavigable: boolean, flag: Ref<boolean>) =>
    ({ id, isNavigable, isVisible: computed(() => flag.value), close: () => { flag.value = false } })
  // A surface with isNavigable gives way when a page opens. The two forms and the shortcuts help
  // have it false, so going to a page leaves them open.
  const commandPaletteSurfaces = [
    surface('createRootProject', false, isCreateRootProjectVisible),
    surface('insightsDialog', true, isInsightsDialogVisible),
    surface('keyboardShortcutsHelp', false, isKeyboardShortcutsHelpVisible),
    surface('logViewer', true, isLogViewerVisible),
    surface('notifications', true, isNotificationsVisible),
    { id: 'workspaceFormDialog', isNavigable: false, isVisible: computed(() => workspaceFormDialogDetails.value.visibility), close: hideWorkspaceFormDialog },
  ]
  // The filter runs on fixed marks; whether a surface is visible is read later. isPageCovered
  // discounts the visible ones: with a coveringCount of 2 and just the log viewer open here, 2 > 1
  // means covered, while a count of 1 does not.
  const commandPaletteNavigableSurfaces = commandPaletteSurfaces.filter(({ isNavigable }) => isNavigable)
  const { coveringCount } = useOverlayStack()

  // Sets the ref and the loaded flag before the write, so the screen need not wait for the
  // database, and a load that starts during the write returns early instead of settling the mode
  // again.
  async function setKnowledgeStackUiMode(mode: KnowledgeStackUiMode): Promise<void> {
    knowledgeStackUiMode.value = mode
    knowledgeStackUiModeLoaded.value = true
    await settings.setSetting(SETTINGS_KEYS.KNOWLEDGE_STACK.UI_MODE, mode, false)
  }

  /** Settles the mode once: the stored one, else the one that fits what the workspace holds. */
  async function loadKnowledgeStackUiMode(): Promise<void> {
    if (knowledgeStackUiModeLoaded.value)
      return
    try {
      const stored = await fetchSettingValueByKey(SETTINGS_KEYS.KNOWLEDGE_STACK.UI_MODE)
      // A failed read and an empty setting take the same path: the detection is asked and its
      // answer is stored, so that later starts find it. When nothing answers, the mode is 'v2'. A
      // stored text other than 'v2' gives 'v1' and is not rewritten.
      if (stored.isOk && stored.value)
        knowledgeStackUiMode.value = stored.value === 'v2' ? 'v2' : 'v1'
      else
        await setKnowledgeStackUiMode(await answerOf('detectKnowledgeStackUiMode')?.() ?? 'v2')
    }
    catch {
      // A rejected detection arrives here before anything is written, so the setting stays unset
      // and a later start can ask again.
      knowledgeStackUiMode.value = 'v1'
    }
    // Also reached after a failure, so further calls keep 'v1' instead of trying again while this
    // state lasts.
    knowledgeStackUiModeLoaded.value = true
  }

  return {
    modelHubLanguageModelProviderDetails,
    isJinaManageApiKeysUIVisible: visible('jina-manage-api-keys-ui-visible'),
    isKeyboardShortcutsHelpVisible,
    isLogViewerVisible,
    isNotificationsVisible,
    isInsightsDialogVisible,
    isSidebarDrawerVisible: visible('sidebar-drawer-visible'),
    isEnvironmentVariableQuickSelectorVisible: visible('environment-variable-quick-selector-visible'),
    knowledgeStackUiMode,
    knowledgeStackUiModeLoaded,
    /** Raised to ask for the editing of the current conversation's title. */
    requestEditConversationTitleTick: useKeyedState('request-edit-conversation-title-tick', () => 0),
    isCreateRootProjectVisible,
    shellProjectEditorDetails,
    workspaceFormDialogDetails,
    modelSquadAssignmentDialogDetails,
    toolsetEditDrawerDetails,
    liveContextEditDrawerDetails,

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
      const sessionId = shellProjectEditorDetails.value.sessionId + 1
      shellProjectEditorDetails.value = { sessionId, visibility: true, originPath, projectParentId, editProjectInFlight, startConversationOnCreate }
    },
    closeShellProjectEditor() {
      // Changes the visibility alone. The path, parent and project stay, and so does the
      // sessionId, from which the next opening counts on.
      shellProjectEditorDetails.value.visibility = false
    },
    showWorkspaceFormDialog(workspace?: unknown) {
      workspaceFormDialogDetails.value = { visibility: true, editWorkspaceInFlight: workspace }
    },
    hideWorkspaceFormDialog,
    resetTransientDesktopUi() {
      isKeyboardShortcutsHelpVisible.value = false
    },
    loadKnowledgeStackUiMode,
    setKnowledgeStackUiMode,
    /** Another page would open below a dialog or drawer, and nobody would see it. Surfaces that give way to a page cover nothing. */
    isPageCovered: computed(() => coveringCount.value > commandPaletteNavigableSurfaces.filter(({ isVisible }) => isVisible.value).length),
    commandPaletteSurfaces,
    commandPaletteNavigableSurfaces,
    // Closes the forms as well, and the workspace form loses the workspace it was editing. Before
    // a change of page, the navigable variant is the one that leaves them open.
    closeCommandPaletteSurfaces: () => commandPaletteSurfaces.forEach(({ close }) => close()),
    closeCommandPaletteNavigableSurfaces: () => commandPaletteNavigableSurfaces.forEach(({ close }) => close()),
  }
}
