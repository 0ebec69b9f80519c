import type { WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import type { ToolConfigRow, ToolRow, ToolsetRow, ToolToToolsetRow } from '../schema/schema.ts'
import type { ToolParameters } from './tools.ts'
import { count, eq, inArray } from 'drizzle-orm'
import { createInsertSchema, createUpdateSchema } from 'drizzle-zod'
import { logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { deleting } from '../deleting.ts'
import { mergeExtras } from '../mergeExtras.ts'
import { schemaToolConfigs as configs, schemaToolsToToolsets as links, schemaToolsets as toolsets } from '../schema/schema.ts'

export type NewToolset = typeof toolsets.$inferInsert
export type Transaction = Parameters<Parameters<WorkspaceDatabase['transaction']>[0]>[0]

/** What a toolset offers of a tool; older rows hold the bare list. */
export type LinkExtras = string[] | { featuresAllowed?: string[], [key: string]: unknown } | null

export interface ToolsetInput {
  toolset: NewToolset
  /** Row ids, in order. */
  selectedToolIds: string[]
  /** By the tool's row id: what it takes inside this toolset. */
  toolConfigsByToolId?: Record<string, ToolParameters | null | undefined>
  /** By the tool's row id: the functions that models may use; none or an empty list allow all. */
  toolsToToolsetsExtrasByToolId?: Record<string, LinkExtras | undefined>
}

export interface ToolsetLink extends ToolToToolsetRow { tool: ToolRow, config: ToolConfigRow | null }
export interface ToolsetWithTools extends ToolsetRow { toolsToToolsets: ToolsetLink[] }

const toolsetInsert = createInsertSchema(toolsets)
const toolsetUpdate = createUpdateSchema(toolsets)

/** The functions of a linked tool that its toolset offers; an empty list stands for all. */
export function allowedFeatures(extras: unknown): string[] {
  const list = Array.isArray(extras) ? extras : (extras as { featuresAllowed?: unknown } | null)?.featuresAllowed
  return Array.isArray(list) ? list.filter(name => typeof name === 'string') : []
}

export function fetchToolsets(): Promise<Result<ToolsetRow[]>> {
  return Result.from(() => getWorkspaceDb().select().from(toolsets).orderBy(toolsets.createdAt, toolsets.id))
}

/** In the order of the ids; unknown ones are left out. */
export function fetchToolsetByIdsWithToolsToToolSets(ids: readonly string[]): Promise<Result<ToolsetWithTools[]>> {
  return Result.from(async () => {
    if (ids.length === 0)
      return []
    const rows = await getWorkspaceDb().query.schemaToolsets.findMany({
      where: inArray(toolsets.id, [...ids]),
      with: { toolsToToolsets: { with: { tool: true, config: true } } },
    })
    return [...new Set(ids)].flatMap(id => rows.find(row => row.id === id) ?? [])
  })
}

/** The toolset with its tools and their parameters; nothing when it is gone. */
export async function fetchToolsetByIdWithShebang(id: string): Promise<Result<ToolsetWithTools | undefined>> {
  return (await fetchToolsetByIdsWithToolsToToolSets([id])).map(([toolset]) => toolset)
}

/** By the toolsets' ids. */
export function countToolsOfToolsets(): Promise<Result<Map<string, number>>> {
  return Result.from(async () =>
    new Map((await getWorkspaceDb().select({ id: links.toolsetId, count: count() }).from(links).groupBy(links.toolsetId)).map(row => [row.id, row.count])),
  )
}

/** Answers the parameters that it stored. */
export async function linkToolsToToolset(
  { selectedToolIds, toolConfigsByToolId = {}, toolsToToolsetsExtrasByToolId = {} }: Omit<ToolsetInput, 'toolset'>,
  toolsetId: string,
  transaction: Transaction,
): Promise<{ newToolConfigs: ToolConfigRow[] }> {
  const toolIds = [...new Set(selectedToolIds)]
  if (toolIds.length === 0)
    return { newToolConfigs: [] }
  const newLinks = await transaction.insert(links).values(toolIds.map((toolId) => {
    const extras = toolsToToolsetsExtrasByToolId[toolId]
    const isLimited = Array.isArray(extras) || Array.isArray(extras?.featuresAllowed)
    return { toolId, toolsetId, ...(isLimited && { extras: { featuresAllowed: allowedFeatures(extras) } }) }
  })).returning()
  const rows = newLinks.flatMap(({ id, toolId }) => {
    const parameters = toolConfigsByToolId[toolId]
    return parameters ? [{ args: parameters.args, env: parameters.env, customArgs: parameters.customArgs, toolId, toolsToToolsetsId: id }] : []
  })
  return { newToolConfigs: rows.length ? await transaction.insert(configs).values(rows).returning() : [] }
}

export function insertToolsetWithTools(input: ToolsetInput): Promise<Result<ToolsetRow>> {
  return Result.from(async () => {
    toolsetInsert.parse(input.toolset)
    return getWorkspaceDb().transaction(async (transaction) => {
      const [row] = await transaction.insert(toolsets).values(input.toolset).returning()
      if (!row)
        throw new Error('Failed to insert toolset')
      await linkToolsToToolset(input, row.id, transaction)
      return row
    })
  })
}

/** Replaces all links and their parameters: those of tools that stay must be given again. */
export function updateToolsetWithTools(id: string, input: ToolsetInput): Promise<Result<{ toolset: ToolsetRow }>> {
  return Result.from(async () => {
    toolsetUpdate.parse(input.toolset)
    return getWorkspaceDb().transaction(async (transaction) => {
      const [toolset] = await transaction.update(toolsets).set(input.toolset).where(eq(toolsets.id, id)).returning()
      if (!toolset)
        throw new Error('Failed to update toolset')
      const replaced = await transaction.delete(links).where(eq(links.toolsetId, id)).returning({ id: links.id })
      await transaction.delete(configs).where(inArray(configs.toolsToToolsetsId, replaced.map(link => link.id)))
      await linkToolsToToolset(input, id, transaction)
      return { toolset }
    })
  })
}

/** Keys of `extras` that are not given stay as they are. */
export function updateToolset(id: string, changes: Partial<NewToolset>): Promise<Result<ToolsetRow>> {
  return Result.from(async () => {
    logInfo('updateToolset...')
    toolsetUpdate.parse(changes)
    const [row] = await getWorkspaceDb()
      .update(toolsets)
      .set({ ...changes, ...(changes.extras && { extras: mergeExtras(toolsets.extras, changes.extras) }) })
      .where(eq(toolsets.id, id))
      .returning()
    if (!row)
      throw new Error('Failed to update toolset')
    return row
  })
}

/** The tools stay; their links and parameters in these toolsets are deleted. */
export function deleteToolsets(ids: string[]): Promise<Result<ToolsetRow[]>> {
  return Result.from(() => deleting('toolset', getWorkspaceDb().delete(toolsets).where(inArray(toolsets.id, ids)).returning()))
}
