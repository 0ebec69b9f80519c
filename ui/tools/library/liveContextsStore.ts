/*
 * Keeps the live contexts and their folders as lists for the screens and offers the writes that
 * change them. Each write goes to the database first and, if it succeeds, the lists are read again
 * from there, so no row is patched by hand. Reading the live contexts always reads the folders
 * before them.
 */
import type { Result } from '#ui/core/result.ts'
import type { NewLiveContext } from '#ui/data/tools/liveContexts.ts'
import type { ToolboxFolderValues } from '#ui/data/tools/toolboxFolders.ts'
import { defineStore } from 'pinia'
import { deleteLiveContexts, fetchLiveContexts, insertLiveContexts, repoUpdateLiveContext } from '#ui/data/tools/liveContexts.ts'
import { liveContextFolders } from '#ui/data/tools/toolboxFolders.ts'
import { cloneLiveContext, importOOTBLiveContexts } from './copyLiveContexts.ts'
import { loadedList } from './loadedList.ts'

/** The user's live contexts. Whatever writes here brings the lists up to date before it answers. */
export const useLiveContextsStore = defineStore('liveContextsStore', () => {
  const folderList = loadedList(liveContextFolders.fetch)
  // Reloading this list therefore refreshes both, which is why most writes name no list.
  const list = loadedList(async () => {
    await folderList.reload()
    return fetchLiveContexts()
  })

  // A failed write reads nothing again, and its error goes back unchanged. The cast leaves only
  // reload in the type, so that the folder list can be passed as well, although its rows are of
  // another type.
  async function thenReload<T>(written: Promise<Result<T>>, { reload } = list as { reload: () => Promise<void> }): Promise<Result<T>> {
    const result = await written
    if (result.isOk)
      await reload()
    return result
  }

  return {
    liveContexts: list.rows,
    liveContextFolders: folderList.rows,
    loadLiveContexts: list.load,

    // The insert takes and returns lists; the caller gets the single row. This relies on one row
    // coming back for the one that went in.
    saveLiveContext: (liveContext: NewLiveContext) => thenReload(insertLiveContexts([liveContext]).then(saved => saved.map(([row]) => row!))),
    /** Saves several at once, as an import brings them: all or none. */
    saveLiveContexts: (liveContexts: NewLiveContext[]) => thenReload(insertLiveContexts(liveContexts)),
    updateLiveContext: (id: string, changes: Partial<NewLiveContext>) => thenReload(repoUpdateLiveContext(id, changes)),
    cloneLiveContext: (id: string) => thenReload(cloneLiveContext(id)),
    importOOTBLiveContexts: () => thenReload(importOOTBLiveContexts()),
    deleteLiveContexts: (ids: string[]) => thenReload(deleteLiveContexts(ids)),
    moveLiveContextToFolder: ({ liveContextId, folderId }: { liveContextId: string, folderId: string }) =>
      thenReload(liveContextFolders.move([liveContextId], folderId)),

    // A new or changed folder moves no live context, so reading the folders is enough. Removing a
    // folder does move its content and uses the full list.
    saveLiveContextFolder: (folder: ToolboxFolderValues) => thenReload(liveContextFolders.save(folder), folderList),
    updateLiveContextFolder: ({ id, folder }: { id: string, folder: Partial<ToolboxFolderValues> }) =>
      thenReload(liveContextFolders.update(id, folder), folderList),
    /** The folder's content moves to "Misc". */
    deleteLiveContextFolder: ({ folderId }: { folderId: string }) => thenReload(liveContextFolders.remove(folderId)),
  }
})
