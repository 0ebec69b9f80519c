/*
 * Gives tools, toolsets and live contexts one common interface, so that callers can work with a
 * section without knowing its store. Tools and toolsets share one store, live contexts have
 * another. Folders and items are read through functions, which fetch the store's present value on
 * every call. Loading and changes are forwarded to the stores, some directly, others turning
 * positional arguments into the object that the store takes.
 */
import type { Result } from '#ui/core/result.ts'
import type { LiveContextRow, ToolRow, ToolsetRow } from '#ui/data/schema/schema.ts'
import type { ToolboxFolderRow, ToolboxFolderValues } from '#ui/data/tools/toolboxFolders.ts'
import { builtInTools } from '#registries/tools.ts'
import { DEFAULT_LIVE_CONTEXT_OOTB_FOLDER_ID, DEFAULT_LIVE_CONTEXT_ORPHANAGE_FOLDER_ID, DEFAULT_TOOL_OOTB_FOLDER_ID, DEFAULT_TOOL_ORPHANAGE_FOLDER_ID, DEFAULT_TOOLSET_OOTB_FOLDER_ID, DEFAULT_TOOLSET_ORPHANAGE_FOLDER_ID } from '#ui/data/folders.ts'
import { useLiveContextsStore } from '../library/liveContextsStore.ts'
import { guessToolCategory, toolCategoryIcon } from '../library/toolCategories.ts'
import { useToolsStore } from '../library/toolsStore.ts'

/**
 * The section type is derived from this list, and the Record below then demands a library for each
 * name in it.
 */
export const TOOLBOX_SECTIONS = ['tools', 'toolsets', 'live-contexts'] as const
export type ToolboxSection = typeof TOOLBOX_SECTIONS[number]
export type ToolboxItem = ToolRow | ToolsetRow | LiveContextRow

/** What the kinds of things in the Toolbox have in common. */
export interface SectionLibrary {
  /** Message key, for one and many. */
  title: string
  icon: string
  builtInFolderId: string
  /** Takes what has no other folder. */
  miscFolderId: string
  folders: () => ToolboxFolderRow[]
  /**
   * The row type is the union of all sections; code that needs a particular row has to narrow or
   * cast it.
   */
  items: () => ToolboxItem[]
  iconOf: (item: ToolboxItem) => string
  load: () => Promise<void>
  saveFolder: (folder: ToolboxFolderValues) => Promise<Result<ToolboxFolderRow>>
  updateFolder: (id: string, folder: Partial<ToolboxFolderValues>) => Promise<Result<unknown>>
  deleteFolder: (folderId: string) => Promise<Result<unknown>>
  deleteItems: (ids: string[]) => Promise<Result<unknown>>
  moveItem: (id: string, folderId: string) => Promise<Result<unknown>>
}

export function useToolboxSections(): Record<ToolboxSection, SectionLibrary> {
  const tools = useToolsStore()
  const library = useLiveContextsStore()
  // Some store functions are handed over bare and run without the store as their this, so they
  // must not depend on it.
  return {
    'tools': {
      title: 'toolbox.tools.title',
      icon: 'tabler:tool',
      builtInFolderId: DEFAULT_TOOL_OOTB_FOLDER_ID,
      miscFolderId: DEFAULT_TOOL_ORPHANAGE_FOLDER_ID,
      folders: () => tools.toolFolders,
      items: () => tools.tools,
      iconOf: ({ colorIcon }) => colorIcon?.name ?? 'tabler:tool',
      load: tools.loadTools,
      saveFolder: tools.saveToolFolder,
      updateFolder: (id, folder) => tools.updateToolFolder({ id, folder }),
      deleteFolder: folderId => tools.deleteToolFolder({ folderId }),
      deleteItems: tools.deleteToolsByIds,
      moveItem: (toolId, folderId) => tools.moveToolToFolder({ toolId, folderId }),
    },
    'toolsets': {
      title: 'toolbox.toolsets.title',
      icon: 'tabler:tools',
      builtInFolderId: DEFAULT_TOOLSET_OOTB_FOLDER_ID,
      miscFolderId: DEFAULT_TOOLSET_ORPHANAGE_FOLDER_ID,
      folders: () => tools.toolsetFolders,
      items: () => tools.toolsets,
      iconOf({ name, colorIcon, folderId }) {
        // Looked up by name, but only in the built-in folder: a toolset elsewhere that has a
        // built-in tool's name does not get its icon. A toolset's own icon comes first, the plain
        // one last.
        const builtIn = folderId === DEFAULT_TOOLSET_OOTB_FOLDER_ID ? builtInTools.find(tool => tool.name === name) : undefined
        return colorIcon?.name ?? builtIn?.colorIcon.name ?? 'tabler:tools'
      },
      load: tools.loadToolsets,
      saveFolder: tools.saveToolsetFolder,
      updateFolder: (id, folder) => tools.updateToolsetFolder({ id, folder }),
      deleteFolder: folderId => tools.deleteToolsetFolder({ folderId }),
      deleteItems: tools.deleteToolsetsByIds,
      moveItem: (toolsetId, folderId) => tools.moveToolsetToFolder({ toolsetId, folderId }),
    },
    'live-contexts': {
      title: 'liveContexts.title',
      icon: 'tabler:broadcast',
      builtInFolderId: DEFAULT_LIVE_CONTEXT_OOTB_FOLDER_ID,
      miscFolderId: DEFAULT_LIVE_CONTEXT_ORPHANAGE_FOLDER_ID,
      folders: () => library.liveContextFolders,
      items: () => library.liveContexts,
      iconOf: ({ name, notes, colorIcon, extras }) => {
        const category = guessToolCategory({ name, notes, tags: tagsOf(extras) })
        // An item's own icon wins. Otherwise the guessed category decides, except that 'Tools'
        // gives the broadcast icon, which marks this section.
        return colorIcon?.name ?? (category === 'Tools' ? 'tabler:broadcast' : toolCategoryIcon(category))
      },
      load: library.loadLiveContexts,
      saveFolder: library.saveLiveContextFolder,
      updateFolder: (id, folder) => library.updateLiveContextFolder({ id, folder }),
      deleteFolder: folderId => library.deleteLiveContextFolder({ folderId }),
      deleteItems: library.deleteLiveContexts,
      moveItem: (liveContextId, folderId) => library.moveLiveContextToFolder({ liveContextId, folderId }),
    },
  }
}

export function tagsOf(extras: Record<string, unknown> | null): string[] {
  // Extras are loosely typed, so whatever is not a list of texts is dropped: null or the text 'a'
  // gives an empty list, ['a', 3] gives ['a'].
  return Array.isArray(extras?.tags) ? extras.tags.filter(tag => typeof tag === 'string') : []
}
