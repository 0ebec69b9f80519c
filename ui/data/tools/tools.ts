import type { ToolConfigRow, ToolRow } from '../schema/schema.ts'
import { and, desc, eq, inArray, isNull, or } from 'drizzle-orm'
import { createInsertSchema, createUpdateSchema } from 'drizzle-zod'
import { z } from 'zod'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { deleting } from '../deleting.ts'
import { mergeExtras } from '../mergeExtras.ts'
import { schemaToolConfigs as configs, DEFAULT_TOOLSET_ID_FOR_TOOL_CONFIGS, schemaTools as tools } from '../schema/schema.ts'

export type NewTool = typeof tools.$inferInsert
/** Values for the placeholders in a tool's arguments, further arguments, and its environment. */
export type ToolParameters = Partial<Pick<ToolConfigRow, 'args' | 'env' | 'customArgs' | 'provider'>>

/** Further fields pass, as other programs know some. */
const serverConfig = z.union([
  z.looseObject({ transport: z.literal('http'), url: z.string().min(1) }),
  z.looseObject({ type: z.literal('http'), url: z.string().min(1) }),
  z.looseObject({
    command: z.string().min(1),
    args: z.array(z.string()).optional(),
    env: z.record(z.string(), z.union([z.string(), z.number(), z.boolean()])).nullish(),
  }),
])
const toolInsert = createInsertSchema(tools, { config: serverConfig })
const toolUpdate = createUpdateSchema(tools, { config: serverConfig.optional() })
const configInsert = createInsertSchema(configs)

/** Outside of all toolsets. */
export const isOfToolAlone = or(
  isNull(configs.toolsToToolsetsId),
  eq(configs.toolsToToolsetsId, ''),
  eq(configs.toolsToToolsetsId, DEFAULT_TOOLSET_ID_FOR_TOOL_CONFIGS),
)

export const fetchTools = (): Promise<Result<ToolRow[]>> => Result.from(() => getWorkspaceDb().select().from(tools).orderBy(tools.createdAt, tools.id))

/** Names of icons by `toolId`, the name by which tool calls are stored. */
export function fetchToolIcons(toolIds: readonly string[]): Promise<Result<Map<string, string>>> {
  return Result.from(async () => {
    const rows = toolIds.length
      ? await getWorkspaceDb().select({ toolId: tools.toolId, colorIcon: tools.colorIcon }).from(tools).where(inArray(tools.toolId, [...toolIds]))
      : []
    return new Map(rows.flatMap(({ toolId, colorIcon }) => colorIcon?.name ? [[toolId, colorIcon.name]] : []))
  })
}

/** All or none are stored. */
export function insertTools(rows: NewTool[]): Promise<Result<ToolRow[]>> {
  return Result.from(async () => {
    toolInsert.array().parse(rows)
    return rows.length ? getWorkspaceDb().insert(tools).values(rows).returning() : []
  })
}

/** Keys of `extras` that are not given stay as they are. */
export function updateTool(id: string, changes: Partial<NewTool>): Promise<Result<ToolRow>> {
  return Result.from(async () => {
    logInfo('updateTool...')
    toolUpdate.parse(changes)
    const [row] = await getWorkspaceDb()
      .update(tools)
      .set({ ...changes, ...(changes.extras && { extras: mergeExtras(tools.extras, changes.extras) }) })
      .where(eq(tools.id, id))
      .returning()
    if (!row) {
      logError('Failed to find tool')
      throw new Error('Failed to find tool')
    }
    return row
  })
}

/** Also removes them from toolsets, with their parameters. */
export function deleteTools(ids: string[]): Promise<Result<ToolRow[]>> {
  return Result.from(() => deleting('tool', getWorkspaceDb().delete(tools).where(inArray(tools.id, ids)).returning()))
}

/** What the tool uses outside of toolsets; nothing when none was ever set. */
export function fetchToolConfig({ toolId }: { toolId: string }): Promise<Result<ToolConfigRow | undefined>> {
  return Result.from(async () =>
    (await getWorkspaceDb()
      .select()
      .from(configs)
      .where(and(eq(configs.toolId, toolId), isOfToolAlone))
      .orderBy(desc(configs.createdAt), desc(configs.id))
      .limit(1))[0],
  )
}

/** By the tools' row ids; a tool without any is missing. */
export function fetchToolConfigs(toolIds: readonly string[]): Promise<Result<Map<string, ToolConfigRow>>> {
  return Result.from(async () => {
    const rows = toolIds.length
      ? await getWorkspaceDb().select().from(configs).where(and(inArray(configs.toolId, [...toolIds]), isOfToolAlone)).orderBy(configs.createdAt, configs.id)
      : []
    return new Map(rows.map(row => [row.toolId, row]))
  })
}

/** Takes the place of what the tool used before outside of toolsets. */
export function saveToolConfigs(toolId: string, parameters: ToolParameters): Promise<Result<ToolConfigRow>> {
  return Result.from(async () => {
    logInfo('saveToolConfigs...')
    const values = { ...parameters, toolId, toolsToToolsetsId: DEFAULT_TOOLSET_ID_FOR_TOOL_CONFIGS }
    const checked = configInsert.safeParse(values)
    if (!checked.success) {
      logError('Failed to validate tool configs', checked.error)
      throw checked.error
    }
    const [, rows] = await getWorkspaceDb().batch([
      getWorkspaceDb().delete(configs).where(and(eq(configs.toolId, toolId), isOfToolAlone)),
      getWorkspaceDb().insert(configs).values(values).returning(),
    ])
    if (!rows[0])
      throw new Error('Failed to insert tool configs')
    return rows[0]
  })
}
