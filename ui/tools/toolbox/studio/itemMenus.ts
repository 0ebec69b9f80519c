/*
 * Builds the action menu of a toolbox item and carries out the actions behind it. The section name
 * picks the store, drawer or export function, and rows are cast to match it, so section and item
 * have to belong together. Export and delete are also returned on their own because they take
 * several items. An export that needs a decision is parked in a ref for the caller; other outcomes
 * go to the user through the shell.
 */
import type { LiveContextRow, ToolRow } from '#ui/data/schema/schema.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import type { ToolboxItem, ToolboxSection } from '../toolboxSections.ts'
import type { ExportRequest, ExportTarget } from '../transfer/exportRequest.ts'
import type { ToolboxShell } from '../useToolboxShell.ts'
import { shallowRef } from 'vue'
import { useRouter } from 'vue-router'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useUiFlags } from '#ui/core/page/uiFlags.ts'
import { findTeamSharing } from '#ui/data/exchange/teamSharing.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { useStartFeatureChat } from '#ui/kit/studio/useStartFeatureChat.ts'
import { toolboxForm } from '../../library/editDrawers.ts'
import { useLiveContextsStore } from '../../library/liveContextsStore.ts'
import { useToolsStore } from '../../library/toolsStore.ts'
import { usePelloreStore } from '../../servers/pelloreStore.ts'
import { buildHttpServerConfig, isHttpTool } from '../../servers/serverConfig.ts'
import { useToolOAuthState } from '../tools/toolOAuthState.ts'
import { duplicateToolset } from '../toolsets/duplicateToolset.ts'
import { exportOfLiveContext, exportOfTools, exportOfToolsets, finishExport } from '../transfer/exportRequest.ts'
import { hasSecrets } from '../transfer/scrubbing.ts'

/** What can be done with an item, wherever it is shown. */
export function useItemMenus(shell: ToolboxShell) {
  // The router is injected from the component, so useItemMenus has to be called during setup.
  const router = useRouter()
  const tools = useToolsStore()
  const liveContexts = useLiveContextsStore()
  const store = usePelloreStore()
  const { authStateForTool } = useToolOAuthState()
  const { confirmDelete } = useConfirmDialogs()
  const { startFeatureChat } = useStartFeatureChat()
  const { openToolsetEditDrawer, openLiveContextEditDrawer } = useUiFlags()
  // Holds an export that waits for the user's decision. Nothing in this function clears it again.
  const exportRequest = shallowRef<ExportRequest>()

  const open = (section: ToolboxSection, id: string) => void router.push(`/toolbox/${section}/${id}`)
  const isOpen = (item: ToolboxItem) => router.currentRoute.value.params.item === item.id

  /** Opens the form over the current page. */
  function edit(section: ToolboxSection, item: ToolboxItem): void {
    if (section === 'tools')
      toolboxForm.value = { section, tool: item as ToolRow }
    else if (section === 'toolsets')
      openToolsetEditDrawer(item.id)
    else
      openLiveContextEditDrawer(item.id)
  }

  function editParameters(tool: ToolRow): void {
    // On the tool's own page the tab is switched through the query, with no new history entry;
    // elsewhere the form opens at the same tab.
    if (isOpen(tool))
      void router.replace({ query: { tab: 'parameters' } })
    else
      toolboxForm.value = { section: 'tools', tool, tab: 'parameters' }
  }

  async function clone(section: ToolboxSection, { id }: ToolboxItem): Promise<void> {
    const item = shell.wordInText(section, 1)
    const copied = section === 'tools'
      ? await tools.cloneTool({ toolId: id })
      : section === 'toolsets'
        ? await duplicateToolset(id)
        : await liveContexts.cloneLiveContext(id)
    copied.unwrap(() => void shell.succeed(t('toolbox.studio.cloned', { item })), error => void shell.fail(t('toolbox.studio.notCloned', { item }), error))
  }

  async function authorize(tool: ToolRow): Promise<void> {
    // Success means that the login has begun, not that it is finished, and the message says no
    // more than that.
    const begun = await store.authorizeMcpTool(buildHttpServerConfig(tool))
    begun.unwrap(
      () => void shell.succeed(t('toolbox.auth.started')),
      error => void shell.fail(error.message || t('toolbox.auth.startFailed'), error),
    )
  }

  async function requestOf(section: ToolboxSection, items: readonly ToolboxItem[], target: ExportTarget): Promise<ExportRequest> {
    if (section === 'tools')
      return exportOfTools(items as ToolRow[], target)
    // Of several live contexts just the first is exported.
    if (section === 'live-contexts')
      return exportOfLiveContext(items[0] as LiveContextRow, target)
    // Toolsets are read again by ID to have their tools with them. exportItems awaits this inside
    // its try, so what is thrown here ends in its error message.
    return exportOfToolsets((await tools.fetchToolsetByIdsWithToolsToToolSets(items.map(({ id }) => id))).unwrap(), target)
  }

  /** Asks the user only if there is something to decide. */
  async function exportItems(section: ToolboxSection, items: readonly ToolboxItem[], target: ExportTarget): Promise<void> {
    try {
      const request = await requestOf(section, items, target)
      // Compared with undefined, since false is also something to decide: with canIncludeTools
      // false the request is still parked, even without secrets.
      if (request.canIncludeTools !== undefined || hasSecrets(request.entries))
        exportRequest.value = request
      else
        await finishExport(request, target, request.entries, false)
    }
    catch (error) {
      shell.fail(t('toolbox.export.error'), error as Error)
    }
  }

  /** If a deleted item is open, its list is shown instead. */
  async function deleteItems(section: ToolboxSection, ids: string[]): Promise<boolean> {
    // Stays false when the user declines or the deletion fails. The return value relies on
    // confirmDelete settling after onConfirm has.
    let isDone = false
    const item = shell.wordInText(section, ids.length)
    // False for several IDs and undefined for one that is not listed; both lead to the message
    // with a count.
    const only = ids.length === 1 && shell.sections[section].items().find(({ id }) => id === ids[0])
    await confirmDelete({
      header: t('toolbox.studio.deleteHeader', { item }),
      message: only ? t('toolbox.studio.deleteOne', { name: only.name }) : t('toolbox.studio.deleteMany', { count: ids.length, item }),
      names: shell.sections[section].items().filter(({ id }) => ids.includes(id)).map(({ name }) => name),
      onConfirm: async () => {
        isDone = await shell.deleteItems(section, ids)
        // The open item is gone, so its address is replaced: the back button does not return to
        // it.
        if (isDone && ids.includes(String(router.currentRoute.value.params.item)))
          await router.replace(`/toolbox/${section}`)
      },
    })
    return isDone
  }

  // Entries that do not apply stay in the list with visible false. Without showNotes the notes
  // entry is hidden, even if there are notes.
  function menuOf(section: ToolboxSection, item: ToolboxItem, showNotes?: () => void): MenuItem[] {
    // Extras can hold anything, so the address is turned into text and used only if it begins with
    // http: or https:. A missing src becomes the text 'undefined' and fails the test, which hides
    // the entry.
    const source = section === 'tools' && /^https?:/.test(String(item.extras?.src)) ? String(item.extras?.src) : undefined
    return [
      { label: t('edit'), icon: 'tabler:edit', visible: !isOpen(item), command: () => edit(section, item) },
      {
        label: t('toolbox.studio.startChat'),
        icon: 'tabler:message-plus',
        visible: section !== 'tools',
        command: () => void startFeatureChat({ handoff: section === 'toolsets' ? { toolsetId: item.id } : { liveContextId: item.id } }),
      },
      { label: t('toolbox.studio.clone'), icon: 'tabler:copy-plus', command: () => void clone(section, item) },
      { label: t('toolbox.params.setDefaults'), icon: 'tabler:code-asterisk', visible: section === 'tools', command: () => editParameters(item as ToolRow) },
      {
        label: t('toolbox.auth.authorize'),
        icon: 'tabler:key',
        visible: isRunningAsApp && 'toolId' in item && isHttpTool(item.config) && authStateForTool(item) !== 'authorized',
        // The cast holds because the entry shows just for items with a toolId.
        command: () => void authorize(item as ToolRow),
      },
      {
        label: t('liveContexts.viewNotes'),
        icon: 'tabler:notes',
        visible: section === 'live-contexts' && Boolean(item.notes?.trim() && showNotes),
        command: showNotes,
      },
      {
        label: t('toolbox.tools.viewSource'),
        icon: 'tabler:external-link',
        visible: source !== undefined,
        // The opened page gets neither a reference to this window nor a referrer.
        command: () => void window.open(source, '_blank', 'noopener,noreferrer'),
      },
      { separator: true },
      {
        label: t('toolbox.export.action'),
        icon: 'tabler:file-export',
        items: [
          { label: t('copyToClipboard'), icon: 'tabler:copy', command: () => void exportItems(section, [item], 'clipboard') },
          { label: t('toolbox.export.download'), icon: 'tabler:download', command: () => void exportItems(section, [item], 'file') },
        ],
      },
      {
        label: t('toolbox.export.share'),
        icon: 'tabler:cloud-share',
        visible: findTeamSharing() !== undefined,
        command: () => void exportItems(section, [item], 'team'),
      },
      { separator: true },
      { label: t('deleteIt'), icon: 'tabler:trash', color: 'error', command: () => void deleteItems(section, [item.id]) },
    ]
  }

  return { menuOf, open, exportItems, deleteItems, exportRequest }
}

export type ItemMenus = ReturnType<typeof useItemMenus>
