/*
 * Keeps track of the open folder in each Toolbox section and carries out changes to folders and
 * items. The chosen folders and the folder form lie in keyed state, while the folders and items
 * themselves are reached through the functions of each section. A change awaits its result and
 * turns it into true or false, with a toast on the way where there is something to tell. Saving a
 * folder works on what the folder form holds, so that must be set first.
 */
import type { ToolboxFolderRow, ToolboxFolderValues } from '#ui/data/tools/toolboxFolders.ts'
import type { ToolboxSection } from './toolboxSections.ts'
import { computed } from 'vue'
import { reasonOr } from '#ui/core/i18n/desktopErrors.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useKeyedState } from '#ui/core/keyedState.ts'
import { logError } from '#ui/core/log/log.ts'
import { tellDone, tellError } from '#ui/core/notices/toast.ts'
import { TOOLBOX_SECTIONS, useToolboxSections } from './toolboxSections.ts'

const text = (name: string, values?: Record<string, unknown>, count?: number) => t(`toolbox.studio.${name}`, values, count)

/** The folders that are open, and what every section of the Toolbox can do with folders and items. Each outcome is said. */
export function useToolboxShell() {
  const sections = useToolboxSections()
  // Holds the bare choices, which may name a folder that no longer exists. A section without an
  // entry has had no choice made, which openFilledFolders relies on.
  const chosen = useKeyedState<Partial<Record<ToolboxSection, string>>>('toolbox-selected-folders', () => ({}))
  // Undefined means there is nothing to save. Without a folder the form creates a new one; with a
  // folder it changes that one.
  const folderForm = useKeyedState<{ section: ToolboxSection, folder?: ToolboxFolderRow } | undefined>('toolbox-folder-form', () => undefined)

  /** The open folder of each section, or "Misc" if that folder is gone. */
  const selectedFolderId = computed(() => Object.fromEntries(Object.entries(sections).map(([key, { folders, miscFolderId }]) => {
    // The stored choice is not cleared when its folder is missing, so it counts again as soon as
    // the folder is in the list.
    const id = chosen.value[key as ToolboxSection]
    return [key, folders().some(folder => folder.id === id) ? id : miscFolderId]
  })) as Record<ToolboxSection, string>)

  // Writes a new record that keeps the choices of the other sections.
  const selectFolder = (section: ToolboxSection, id: string) => void (chosen.value = { ...chosen.value, [section]: id })
  /** To be called once all is loaded: nobody begins with an empty "Misc" while another folder holds something. */
  function openFilledFolders(): void {
    for (const section of TOOLBOX_SECTIONS) {
      const { folders, items, miscFolderId } = sections[section]
      const isFilled = (id: string) => items().some(({ folderId }) => folderId === id)
      const filled = folders().find(({ id }) => isFilled(id))
      // Asks for the bare choice, because selectedFolderId has a value even when nobody chose.
      // With "Misc" empty, a first folder empty and a second holding 2 items, the second one
      // opens.
      if (!chosen.value[section] && !isFilled(miscFolderId) && filled)
        selectFolder(section, filled.id)
    }
  }
  const itemWord = (section: ToolboxSection, count: number) => t(sections[section].title, {}, count)
  /** Many languages write these words small within a sentence. */
  const wordInText = (section: ToolboxSection, count: number) => t(`toolbox.words.${section}`, {}, count)

  // Logs the detail with the error, but shows the reason found for the error, or the detail if
  // there is none. It returns false, as succeed returns true, so that callers can tell and return
  // in one step.
  const fail = (detail: string, error: Error) => {
    logError(detail, error)
    tellError(reasonOr(error, detail))
    return false
  }
  const succeed = (detail: string) => {
    tellDone(detail)
    return true
  }

  return {
    sections,
    selectedFolderId,
    selectFolder,
    openFilledFolders,
    itemWord,
    wordInText,
    folderForm,
    fail,
    succeed,

    async saveFolder(values: ToolboxFolderValues): Promise<boolean> {
      if (!folderForm.value)
        return false
      // Taken before anything is awaited, so closing or changing the form meanwhile does not
      // redirect the save.
      const { section, folder } = folderForm.value
      const failSaving = (error: Error) => fail(text('folderNotSaved'), error)
      if (folder)
        return (await sections[section].updateFolder(folder.id, values)).unwrap(() => succeed(text('folderUpdated')), failSaving)
      // Only a new folder is set to expanded and selected; an update leaves both as they are. Its
      // id is known only from the saved result.
      return (await sections[section].saveFolder({ ...values, isExpanded: true })).unwrap((saved) => {
        selectFolder(section, saved.id)
        return succeed(text('folderCreated'))
      }, failSaving)
    },
    deleteFolder: async (section: ToolboxSection, { id }: ToolboxFolderRow) =>
      (await sections[section].deleteFolder(id)).unwrap(() => succeed(text('folderDeleted')), error => fail(text('folderNotDeleted'), error)),
    async deleteItems(section: ToolboxSection, ids: string[]): Promise<boolean> {
      const item = wordInText(section, ids.length)
      // The number of ids is passed both as a value for the text and as the count that picks its
      // plural form.
      return (await sections[section].deleteItems(ids)).unwrap(
        () => succeed(text('deleted', { item, count: ids.length }, ids.length)),
        error => fail(text('notDeleted', { item }), error),
      )
    },
    async moveItems(section: ToolboxSection, ids: string[], folderId: string): Promise<boolean> {
      // The moves start together and none is undone. If the second of three fails, the other two
      // can still have moved, and the result is false with that one error. Of several errors, the
      // first in the order of the ids is told.
      const failed = (await Promise.all(ids.map(id => sections[section].moveItem(id, folderId)))).find(result => result.isErr)
      // A move that works shows no message, unlike deleting or saving. An empty list of ids counts
      // as success.
      return failed ? fail(text('notMoved', { item: wordInText(section, ids.length) }), failed.error) : true
    },
  }
}

export type ToolboxShell = ReturnType<typeof useToolboxShell>
