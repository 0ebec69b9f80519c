/*
 * Offers the commands of the prompt tree and builds the menus that start them. Each command asks
 * the library store to do the work, then reports success or failure as a notification; deletions
 * ask for confirmation first. Opening prompts and editing folders is left to the callbacks of the
 * page. The imports from a file and from the clipboard meet in `importText`, and the file dialog
 * remembers between opening and choosing which folder was meant.
 */
import type { PromptsLibraryFolderRow, PromptsLibraryPromptRow } from '#ui/data/schema/schema.ts'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import type { PromptsLibraryNode } from '../../library/promptsLibraryStore.ts'
import { useFileDialog } from '@vueuse/core'
import { reasonOr } from '#ui/core/i18n/desktopErrors.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { copyOrTell } from '#ui/core/system/clipboard.ts'
import { downloadTextAsFile } from '#ui/core/system/downloads.ts'
import { folderName } from '#ui/core/texts/folderName.ts'
import { DEFAULT_ORPHANAGE_FOLDER_ID } from '#ui/data/folders.ts'
import { fetchResolvedPromptsLibraryPrompt } from '#ui/data/prompts/prompts.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { useVariableQuestion } from '#ui/kit/overlays/useVariableQuestion.ts'
import { importDefaultPrompts } from '../../library/defaultPrompts.ts'
import { usePromptsLibraryStore } from '../../library/promptsLibraryStore.ts'
import { usePromptStudioNotifications } from '../../notifications.ts'

interface PromptActionsOptions {
  openPrompt: (id: string) => unknown
  openNewPrompt: (folderId?: string) => unknown
  /** A folder to change, or the parent of a new one. */
  editFolder: (edited: { folder?: PromptsLibraryFolderRow, parentId?: string }) => unknown
  /** The page may have to close a prompt that was deleted. */
  onPromptsDeleted: (ids: string[]) => unknown
}

/** What the user can do with prompts and folders in the tree of the studio. */
export function usePromptActions({ openPrompt, openNewPrompt, editFolder, onPromptsDeleted }: PromptActionsOptions) {
  const library = usePromptsLibraryStore()
  const { showError, showSuccess, showInfo, cloneSuccess, cloneError } = usePromptStudioNotifications()
  const { confirmDelete } = useConfirmDialogs()
  const askAboutVariables = useVariableQuestion()
  // The count chooses between singular and plural, so one key serves both one prompt and many.
  const text = (key: string, count: number) => t(`promptStudio.tree.${key}`, {}, count)

  // The default question speaks of the prompts as such; the folder menu passes its own, for
  // emptying a folder.
  async function deletePrompts(
    ids: string[],
    question = { header: text('deletePrompts', ids.length), message: text('deletePromptsMessage', ids.length) },
  ): Promise<void> {
    await confirmDelete({
      ...question,
      names: ids.map(id => library.prompts.get(id)?.title),
      // Runs only after the user has agreed. `onPromptsDeleted` comes after the check for errors,
      // otherwise the page could close a prompt that still exists.
      async onConfirm() {
        if ((await library.deletePrompts(ids)).isErr)
          return showError(text('deleteError', ids.length))
        showSuccess(text('deleted', ids.length))
        onPromptsDeleted(ids)
      },
    })
  }

  async function deleteFolder(folder: PromptsLibraryFolderRow): Promise<void> {
    await confirmDelete({
      header: t('promptStudio.tree.deleteFolder'),
      message: t('promptStudio.tree.deleteFolderMessage', { name: folderName(folder) }),
      async onConfirm() {
        // The library tells which prompts went with the folder. Their ids are passed on, as the
        // open prompt may be among them.
        const deleted = await library.deleteFolder(folder.id)
        if (deleted.isErr)
          return showError(t('promptStudio.tree.deleteFolderError'))
        showSuccess(t('promptStudio.tree.folderDeleted'))
        onPromptsDeleted(deleted.value.promptIds)
      },
    })
  }

  /** One after the other; the first failure ends it, and what was moved stays moved. */
  async function movePrompts(ids: string[], folderId: string): Promise<void> {
    // Prompts that are already in the folder are neither moved nor counted: dropping three, one of
    // which lies there already, reports two. If none is left, nothing is shown.
    const moving = ids.filter(id => library.prompts.get(id)?.folderId !== folderId)
    // Awaited one by one, so that the loop can stop at the first error.
    for (const id of moving) {
      if ((await library.movePrompt(id, folderId)).isErr)
        return showError(text('moveError', moving.length))
    }
    if (moving.length)
      showSuccess(text('moved', moving.length))
  }

  async function moveFolders(ids: string[], parentId: string | null): Promise<void> {
    // Drops duplicates, the target itself, folders the library does not know and those already in
    // place. `?? null` makes a missing parent equal to the top level, which `parentId` expresses
    // as null.
    const moving = [...new Set(ids)].filter(id =>
      id !== parentId && library.folders.some(folder => folder.id === id && (folder.folderParentId ?? null) !== parentId),
    )
    for (const id of moving) {
      const moved = await library.moveFolder(id, parentId)
      // Shows the library's own message, which can say why this particular folder could not be
      // moved.
      if (moved.isErr)
        return showError(moved.error.message)
    }
    if (moving.length)
      showSuccess(text('foldersMoved', moving.length))
  }

  async function copyAsJson(ids: string[]): Promise<void> {
    // Success is announced only if the text was really copied; the helper's result decides.
    if (await copyOrTell(library.promptsAsJson(ids)))
      showSuccess(text('copiedAsJson', ids.length))
  }

  async function exportPrompts(ids: string[]): Promise<void> {
    // The content is complete before the download starts, so a failure leaves no half-written file
    // behind.
    const written = await library.promptsAsFile(ids)
    if (written.isErr)
      return showError(t('studio3.conversation.feedback.exportFailed'))
    downloadTextAsFile('json', written.value, 'application/json', 'prompts')
    showSuccess(t('personaStudio.files.exported', { fileName: 'prompts.json' }))
  }

  async function copyText(id: string): Promise<void> {
    // Fetches the resolved text instead of taking the row from the tree.
    const resolved = await fetchResolvedPromptsLibraryPrompt(id)
    if (resolved.isErr)
      return showError(t('promptStudio.tree.copyError'))
    if (await copyOrTell(resolved.value.text))
      showSuccess(t('promptStudio.tree.copied'))
  }

  async function clone(id: string): Promise<void> {
    // The copy is opened only once it exists, under the id that the library gave it.
    const cloned = await library.clonePrompt(id)
    if (cloned.isErr)
      return cloneError()
    cloneSuccess()
    openPrompt(cloned.value.id)
  }

  // Without a folder the text goes to the default folder, and without one of those to the fallback
  // folder. The default is evaluated at each call, so a change of the default folder takes effect
  // at once.
  async function importText(json: string, folderId = library.defaultFolderId ?? DEFAULT_ORPHANAGE_FOLDER_ID): Promise<void> {
    // `askAboutVariables` is handed over so that the library can put questions to the user during
    // the import.
    const imported = await library.importPromptsFromClipboard(folderId, json, askAboutVariables)
    if (imported.isErr)
      return showError(reasonOr(imported.error, t('promptStudio.tree.importError')))
    const { prompts, folder } = imported.value
    showInfo(t('promptStudio.tree.imported', { folder: folder ?? t('promptStudio.tree.folder') }, prompts.length))
  }

  // One dialog serves all menus. `reset` clears the earlier choice, so picking the same file again
  // still counts as a change.
  const files = useFileDialog({ accept: '.json,application/json', multiple: false, reset: true })
  // The change handler gets only the files, so the folder has to be remembered here.
  let chosenFor: string | undefined
  // A cancelled dialog brings no file and imports nothing.
  files.onChange(async chosen => chosen?.[0] && importText(await chosen[0].text(), chosenFor))
  function importFile(folderId?: string): void {
    // Must be set before the dialog opens, and also when it is undefined: otherwise an import from
    // the library menu would land in the folder chosen the time before.
    chosenFor = folderId
    files.open()
  }

  async function importFromClipboard(folderId?: string): Promise<void> {
    // The browser rejects the read when access is denied, which becomes undefined here. An empty
    // clipboard gives '' instead and goes on to the import, which judges it.
    const copied = await navigator.clipboard.readText().catch(() => undefined)
    if (copied === undefined)
      return showError(t('promptStudio.tree.clipboardError'))
    await importText(copied, folderId)
  }

  async function toggleDefaultFolder(id: string): Promise<void> {
    // Choosing the current default folder again passes null, which leaves no folder as the
    // default.
    if ((await library.setDefaultFolder(library.defaultFolderId === id ? null : id)).isErr)
      showError(t('promptStudio.tree.defaultFolderError'))
  }

  // `more` is spread last, so it can add a colour or a condition and also replace the label, icon
  // or command.
  const item = (key: string, icon: string, command: () => unknown, more: Partial<MenuItem> = {}): MenuItem => ({
    label: t(`promptStudio.tree.${key}`),
    icon,
    // `void` drops the promise of an async command, so the menu gets nothing back to wait for.
    command: () => void command(),
    ...more,
  })
  const newPrompt = (folderId?: string): MenuItem => item('newPrompt', 'tabler:plus', () => openNewPrompt(folderId))
  // Used with an id for a folder and without one for the whole library, where importText picks the
  // folder.
  const importItems = (folderId?: string): MenuItem[] => [
    item('importFile', 'tabler:file-import', () => importFile(folderId)),
    item('importClipboard', 'tabler:clipboard', () => importFromClipboard(folderId)),
  ]

  const promptMenu = ({ id }: PromptsLibraryPromptRow): MenuItem[] => [
    item('copyPrompt', 'tabler:clipboard-copy', () => copyText(id)),
    item('clone', 'tabler:copy', () => clone(id)),
    item('copyJson', 'tabler:json', () => copyAsJson([id])),
    item('export', 'tabler:share-2', () => exportPrompts([id])),
    { separator: true },
    item('delete', 'tabler:trash', () => deletePrompts([id]), { color: 'error' }),
  ]

  // Works out its items when called, so the star, the count and the list of prompts are those of
  // that moment.
  function folderMenu(folder: PromptsLibraryFolderRow): MenuItem[] {
    const { id, folderParentId } = folder
    const isDefault = library.defaultFolderId === id
    // Only prompts directly in this folder; those in its subfolders are not counted and not
    // deleted by "deleteItems". That item is disabled when the list is empty.
    const held = [...library.prompts.values()].filter(({ folderId }) => folderId === id).map(prompt => prompt.id)
    return [
      newPrompt(id),
      item('newFolder', 'tabler:folder-plus', () => editFolder({ parentId: id })),
      item(isDefault ? 'unsetDefault' : 'setDefault', isDefault ? 'tabler:star-filled' : 'tabler:star', () => toggleDefaultFolder(id)),
      item('editFolder', 'tabler:pencil', () => editFolder({ folder })),
      item('toTopLevel', 'tabler:folder-up', () => moveFolders([id], null), { visible: Boolean(folderParentId) }),
      ...importItems(id),
      { separator: true },
      item(
        'deleteItems',
        'tabler:trash',
        () => deletePrompts(held, { header: t('promptStudio.tree.deleteItems'), message: text('deleteItemsMessage', held.length) }),
        { color: 'error', disabled: held.length === 0 },
      ),
      { separator: true },
      item('deleteFolderItem', 'tabler:trash-x', () => deleteFolder(folder), { color: 'error' }),
    ]
  }

  return {
    deletePrompts,
    movePrompts,
    moveFolders,
    copyAsJson,
    exportPrompts,
    newPrompt,
    // The casts rely on `type` and `data` belonging together: a node of type 'folder' has to carry
    // a folder row, any other a prompt row.
    menuOf: ({ type, data }: Pick<PromptsLibraryNode, 'type' | 'data'>): MenuItem[] =>
      type === 'folder' ? folderMenu(data as PromptsLibraryFolderRow) : promptMenu(data as PromptsLibraryPromptRow),
    // An empty object names neither a folder to change nor a parent, which asks for a new folder
    // at the top level.
    libraryMenu: (): MenuItem[] => [
      item('newFolder', 'tabler:folder-plus', () => editFolder({})),
      ...importItems(),
      item('importDefaults', 'tabler:download', importDefaultPrompts),
    ],
  }
}

/**
 * Derived from the function, so components that receive the actions follow its changes without a
 * second list to maintain.
 */
export type PromptActions = ReturnType<typeof usePromptActions>
