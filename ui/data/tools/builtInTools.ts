/*
 * Copies the tools of the built-in registry into the open workspace and makes a toolset around
 * each. Both imports ensure their default folders, compare the registry with what is stored, and
 * insert only what is missing. The toolsets are made from stored tools, so `importOOTBTools` has
 * to run first for new tools to get one.
 */
import type { ToolRow, ToolsetRow } from '../schema/schema.ts'
import { inArray } from 'drizzle-orm'
import { builtInTools } from '#registries/tools.ts'
import { Result } from '#ui/core/result.ts'
import { compareNames } from '#ui/core/texts/compareNames.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { DEFAULT_TOOL_OOTB_FOLDER_ID, DEFAULT_TOOLSET_OOTB_FOLDER_ID } from '../folders.ts'
import { schemaTools as tools, schemaToolsets as toolsets } from '../schema/schema.ts'
import { toolFolders, toolsetFolders } from './toolboxFolders.ts'
import { insertTools } from './tools.ts'
import { linkToolsToToolset } from './toolsets.ts'

const byName = () => builtInTools.toSorted(compareNames)
/**
 * Matches by `toolId`, not by name, so a built-in tool that was renamed still counts as stored.
 */
const fetchStored = () => getWorkspaceDb().select().from(tools).where(inArray(tools.toolId, builtInTools.map(({ toolId }) => toolId)))

/** Those that are stored already are ignored. */
export function importOOTBTools(): Promise<Result<{ tools: ToolRow[], ignoredCount: number }>> {
  return Result.from(async () => {
    await Result.orThrow(toolFolders.ensureDefaults())
    const known = new Set((await fetchStored()).map(({ toolId }) => toolId))
    const missing = byName().filter(({ toolId }) => !known.has(toolId))
    // `src` is no column value here: it moves into `extras`, beside the type that marks the tool
    // as built-in.
    const inserted = (await insertTools(missing.map(({ src, ...tool }) => ({ ...tool, folderId: DEFAULT_TOOL_OOTB_FOLDER_ID, extras: { type: 'ootb', src } }))))
      .unwrap()
    // With 12 built-in tools of which 3 are stored, 9 are inserted and 3 are counted as ignored.
    return { tools: inserted, ignoredCount: builtInTools.length - inserted.length }
  })
}

/** One for each stored built-in tool, unless a toolset has its name. All or none are stored. */
export function importOOTBToolsets(): Promise<Result<{ toolsets: ToolsetRow[], ignoredCount: number }>> {
  return Result.from(async () => {
    await Result.orThrow(toolsetFolders.ensureDefaults())
    const stored = await fetchStored()
    const names = new Set((await getWorkspaceDb().select({ name: toolsets.name }).from(toolsets)).map(({ name }) => name))
    const planned = byName().flatMap(({ toolId }) => {
      const tool = stored.find(tool => tool.toolId === toolId)
      if (!tool?.name || names.has(tool.name))
        return []
      // Claiming the name at once keeps two stored tools of the same name from both getting a
      // toolset.
      names.add(tool.name)
      return tool
    })
    const inserted = await getWorkspaceDb().transaction(async (transaction) => {
      const rows: ToolsetRow[] = []
      for (const { id, name, notes, colorIcon } of planned) {
        const [row] = await transaction
          .insert(toolsets)
          .values({ name, notes, colorIcon, folderId: DEFAULT_TOOLSET_OOTB_FOLDER_ID, extras: { type: 'ootb' } })
          .returning()
        if (!row)
          throw new Error(`Failed to create default toolset: ${name}`)
        // The link is written through the same transaction, so a failure here also takes back the
        // toolsets made before it. `id` is the tool's row id, not its `toolId`.
        await linkToolsToToolset({ selectedToolIds: [id] }, row.id, transaction)
        rows.push(row)
      }
      return rows
    })
    return { toolsets: inserted, ignoredCount: builtInTools.length - inserted.length }
  })
}
