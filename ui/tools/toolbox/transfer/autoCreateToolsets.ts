import type { ToolRow } from '#ui/data/schema/schema.ts'
import { DEFAULT_TOOLSET_OOTB_FOLDER_ID, DEFAULT_TOOLSET_ORPHANAGE_FOLDER_ID } from '#ui/core/constants/folders.ts'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { useToolsStore } from '../../library/toolsStore.ts'

/** How the notes of a toolset begin that the program made for a single tool. */
export const AUTO_CREATED_NOTES = 'Auto-created for tool'

/** Chats choose toolsets, never single tools: each new tool gets one of its own, unless one has its name. Answers how many it made. */
export async function handleAutoCreateToolsetsForImportedTools(tools: readonly ToolRow[]): Promise<number> {
  const store = useToolsStore()
  await store.ensureToolsetDefaultFolders()
  const isBuiltIn = ({ extras }: ToolRow) => extras?.type === 'ootb'
  const missing: ToolRow[] = []
  for (const tool of tools) {
    const existing = await store.findToolsetByName(tool.name || tool.toolId)
    if (!existing)
      missing.push(tool)
    else if (isBuiltIn(tool) && existing.folderId !== DEFAULT_TOOLSET_OOTB_FOLDER_ID)
      await store.updateToolset(existing.id, { folderId: DEFAULT_TOOLSET_OOTB_FOLDER_ID })
    if (existing)
      logInfo('Toolset already exists, skipping auto-creation:', existing.name)
  }
  let created = 0
  for (const tool of missing) {
    const name = tool.name || tool.toolId
    const saved = await store.saveToolsetWithShebang({
      toolset: { name, notes: `${AUTO_CREATED_NOTES}: ${name}`, folderId: isBuiltIn(tool) ? DEFAULT_TOOLSET_OOTB_FOLDER_ID : DEFAULT_TOOLSET_ORPHANAGE_FOLDER_ID },
      selectedToolIds: [tool.id],
    })
    if (saved.isOk)
      created++
    else
      logError('Failed to auto-create toolset for tool:', tool.toolId, saved.error)
  }
  return created
}
