import type { ToolRow, ToolsetRow } from '#ui/data/schema/schema.ts'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { DEFAULT_TOOLSET_OOTB_FOLDER_ID, DEFAULT_TOOLSET_ORPHANAGE_FOLDER_ID } from '#ui/data/folders.ts'
import { countToolsOfToolsets } from '#ui/data/tools/toolsets.ts'
import { useToolsStore } from '../../library/toolsStore.ts'

/** How the notes of a toolset begin that the program made for a single tool. */
export const AUTO_CREATED_NOTES = 'Auto-created for tool'

/** Whether the program made a toolset for a tool that has been deleted. Chats may still have chosen the toolset. */
export function hasLostItsTool({ id, notes, extras }: ToolsetRow, toolCounts: ReadonlyMap<string, number>): boolean {
  return !toolCounts.get(id) && (notes?.startsWith(AUTO_CREATED_NOTES) || extras?.type === 'ootb')
}

export function refillToolset({ id, name }: ToolsetRow, tool: ToolRow): Promise<Result<ToolsetRow>> {
  return useToolsStore().updateToolsetWithShebang(id, { toolset: { name }, selectedToolIds: [tool.id] }).then(filled => filled.map(({ toolset }) => toolset))
}

/** Chats choose toolsets, never single tools: each new tool gets one of its own, unless one has its name. Answers how many it made. */
export async function handleAutoCreateToolsetsForImportedTools(tools: readonly ToolRow[]): Promise<number> {
  const store = useToolsStore()
  await store.ensureToolsetDefaultFolders()
  const toolCounts = (await countToolsOfToolsets()).unwrap()
  const isBuiltIn = ({ extras }: ToolRow) => extras?.type === 'ootb'
  const missing: ToolRow[] = []
  for (const tool of tools) {
    const existing = await store.findToolsetByName(tool.name || tool.toolId)
    if (!existing) {
      missing.push(tool)
      continue
    }
    logInfo('Toolset already exists, skipping auto-creation:', existing.name)
    if (hasLostItsTool(existing, toolCounts))
      await Result.orThrow(refillToolset(existing, tool))
    if (isBuiltIn(tool) && existing.folderId !== DEFAULT_TOOLSET_OOTB_FOLDER_ID)
      await store.updateToolset(existing.id, { folderId: DEFAULT_TOOLSET_OOTB_FOLDER_ID })
  }
  let created = 0
  for (const tool of missing) {
    const name = tool.name || tool.toolId
    const saved = await store.saveToolsetWithShebang({
      toolset: {
        name,
        notes: `${AUTO_CREATED_NOTES}: ${name}`,
        folderId: isBuiltIn(tool) ? DEFAULT_TOOLSET_OOTB_FOLDER_ID : DEFAULT_TOOLSET_ORPHANAGE_FOLDER_ID,
      },
      selectedToolIds: [tool.id],
    })
    if (saved.isOk)
      created++
    else
      logError('Failed to auto-create toolset for tool:', tool.toolId, saved.error)
  }
  return created
}
