/*
 * Keeps tools, toolsets and the folders of both as four lists, and wraps the database functions
 * that change them. A write runs first, then the lists named beside it are read again, and only
 * then does the caller get the result. A screen that waits for a write can therefore use the lists
 * straight away. The loads are for the first showing; later changes come in through the reloads.
 */
import type { Result } from '#ui/core/result.ts'
import type { ToolboxFolderValues } from '#ui/data/tools/toolboxFolders.ts'
import type { NewTool, ToolParameters } from '#ui/data/tools/tools.ts'
import type { NewToolset, ToolsetInput } from '#ui/data/tools/toolsets.ts'
import { defineStore } from 'pinia'
import { importOOTBTools, importOOTBToolsets } from '#ui/data/tools/builtInTools.ts'
import { cloneTool } from '#ui/data/tools/cloneTool.ts'
import { toolFolders, toolsetFolders } from '#ui/data/tools/toolboxFolders.ts'
import { deleteTools, fetchToolConfig, fetchTools, insertTools, saveToolConfigs, updateTool } from '#ui/data/tools/tools.ts'
import { deleteToolsets, fetchToolsetByIdsWithToolsToToolSets, fetchToolsetByIdWithShebang, fetchToolsets, insertToolsetWithTools, updateToolset, updateToolsetWithTools } from '#ui/data/tools/toolsets.ts'
import { loadedList } from './loadedList.ts'

/** The user's tools and toolsets. Whatever writes here brings the lists up to date before it answers. */
export const useToolsStore = defineStore('toolsStore', () => {
  const toolFolderList = loadedList(toolFolders.fetch)
  const toolsetFolderList = loadedList(toolsetFolders.fetch)
  // Reading the folders first gives every item a folder that exists.
  const toolList = loadedList(async () => {
    // Reading the tools thus refreshes their folders too, so a write that names toolList need not
    // name toolFolderList.
    await toolFolderList.reload()
    return fetchTools()
  })
  const toolsetList = loadedList(async () => {
    await toolsetFolderList.reload()
    return fetchToolsets()
  })

  // The lists are read side by side, and only after a successful write. A reading that comes back
  // as an error is logged by the list and keeps the old rows, so the result still tells of the
  // write alone.
  async function thenReload<T>(written: Promise<Result<T>>, ...lists: { reload: () => Promise<void> }[]): Promise<Result<T>> {
    const result = await written
    if (result.isOk)
      await Promise.all(lists.map(list => list.reload()))
    return result
  }

  return {
    tools: toolList.rows,
    toolsets: toolsetList.rows,
    toolFolders: toolFolderList.rows,
    toolsetFolders: toolsetFolderList.rows,
    loadTools: toolList.load,
    loadToolsets: toolsetList.load,

    saveCustomTool: (tools: NewTool[]) => thenReload(insertTools(tools), toolList),
    updateTool: (id: string, changes: Partial<NewTool>) => thenReload(updateTool(id, changes), toolList),
    // The only write here that reads both tools and toolsets again.
    cloneTool: ({ toolId }: { toolId: string }) => thenReload(cloneTool({ toolId }), toolList, toolsetList),
    importOOTBTools: () => thenReload(importOOTBTools(), toolList),
    deleteToolsByIds: (ids: string[]) => thenReload(deleteTools(ids), toolList),
    moveToolToFolder: ({ toolId, folderId }: { toolId: string, folderId: string }) => thenReload(toolFolders.move([toolId], folderId), toolList),
    fetchToolConfig,
    // Goes straight to the database: none of the four lists is read again after it.
    setDefaultToolConfig: (toolId: string, parameters: ToolParameters) => saveToolConfigs(toolId, parameters),

    // Takes the toolset together with its tools, as updateToolsetWithShebang does. updateToolset
    // takes just some values of the toolset itself.
    saveToolsetWithShebang: (input: ToolsetInput) => thenReload(insertToolsetWithTools(input), toolsetList),
    updateToolsetWithShebang: (id: string, input: ToolsetInput) => thenReload(updateToolsetWithTools(id, input), toolsetList),
    updateToolset: (id: string, changes: Partial<NewToolset>) => thenReload(updateToolset(id, changes), toolsetList),
    importOOTBToolsets: () => thenReload(importOOTBToolsets(), toolsetList),
    deleteToolsetsByIds: (ids: string[]) => thenReload(deleteToolsets(ids), toolsetList),
    // The folder's move takes a list of ids, so the single id is wrapped.
    moveToolsetToFolder: ({ toolsetId, folderId }: { toolsetId: string, folderId: string }) =>
      thenReload(toolsetFolders.move([toolsetId], folderId), toolsetList),
    fetchToolsetByIdWithShebang,
    fetchToolsetByIdsWithToolsToToolSets,
    /** The name must be the same to the letter. */
    async findToolsetByName(name: string) {
      // Waits for the first reading, or for one that is under way. Without it, a search before the
      // list is loaded would find nothing. If a reading fails, the search goes by the rows already
      // there.
      await toolsetList.load()
      return toolsetList.rows.value.find(toolset => toolset.name === name)
    },

    // Touches folders alone, so the toolsets are not read again. The same holds for saving and
    // changing a folder.
    ensureToolsetDefaultFolders: () => thenReload(toolsetFolders.ensureDefaults(), toolsetFolderList),
    saveToolFolder: (folder: ToolboxFolderValues) => thenReload(toolFolders.save(folder), toolFolderList),
    saveToolsetFolder: (folder: ToolboxFolderValues) => thenReload(toolsetFolders.save(folder), toolsetFolderList),
    updateToolFolder: ({ id, folder }: { id: string, folder: Partial<ToolboxFolderValues> }) => thenReload(toolFolders.update(id, folder), toolFolderList),
    updateToolsetFolder: ({ id, folder }: { id: string, folder: Partial<ToolboxFolderValues> }) =>
      thenReload(toolsetFolders.update(id, folder), toolsetFolderList),
    /** The folder's content moves to "Misc". */
    deleteToolFolder: ({ folderId }: { folderId: string }) => thenReload(toolFolders.remove(folderId), toolList),
    // Names the toolsets, not the folders: their folder changes with the removal, and reading them
    // brings the folders along.
    deleteToolsetFolder: ({ folderId }: { folderId: string }) => thenReload(toolsetFolders.remove(folderId), toolsetList),
  }
})
