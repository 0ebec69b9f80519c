/*
 * Makes a copy of a tool that can be changed apart from its source. Everything needed is read
 * first; then one transaction writes the tool, the copied toolsets with their links, and last the
 * configs. This order matters, as links need the ids of the new tool and toolset, and configs need
 * those of the tool and the link. Configs are therefore gathered in `newConfigs` along the way and
 * inserted together.
 */
import type { ToolRow } from '../schema/schema.ts'
import { and, eq } from 'drizzle-orm'
import { logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { schemaToolConfigs as configs, DEFAULT_TOOLSET_ID_FOR_TOOL_CONFIGS, schemaToolsToToolsets as links, schemaTools as tools, schemaToolsets as toolsets } from '../schema/schema.ts'
import { isOfToolAlone } from './tools.ts'
import { fetchToolsetByIdsWithToolsToToolSets, fetchToolsets } from './toolsets.ts'
import { makeUniqueName } from './uniqueName.ts'

/** Removes what marks a built-in item: the copy is the user's own. */
const copyExtras = ({ type: _type, src: _src, ...own }: Record<string, unknown> = {}) => own

/** Copies the tool, what it uses, and each toolset it is in, with the copy in its place there. All or nothing. */
export function cloneTool({ toolId }: { toolId: string }): Promise<Result<ToolRow>> {
  return Result.from(async () => {
    logInfo('cloneTool...')
    const db = getWorkspaceDb()
    // All tools are read, not just the source, because the new name and `toolId` must differ from
    // every stored one.
    const all = await db.select().from(tools)
    const source = all.find(({ id }) => id === toolId)
    if (!source)
      throw new Error('Failed to find tool')
    const [ownConfigs, sourceLinks, allToolsets] = await Promise.all([
      db.select().from(configs).where(and(eq(configs.toolId, toolId), isOfToolAlone)),
      db.select().from(links).where(eq(links.toolId, toolId)),
      fetchToolsets().then(found => found.unwrap()),
    ])
    const toolsetsOfTool = (await fetchToolsetByIdsWithToolsToToolSets(sourceLinks.map(({ toolsetId }) => toolsetId))).unwrap()
    // Names of all toolsets, not only of those to be copied, since a copy must not clash with any.
    const names = new Set(allToolsets.map(({ name }) => name))

    return db.transaction(async (transaction) => {
      // The copy must not carry over the id and times of its source.
      const { id: _id, createdAt: _created, updatedAt: _updated, ...values } = source
      // With only 'a' and 'b' stored, copying 'a' gives the name 'a 2' and the `toolId` 'a-2'.
      const [copy] = await transaction.insert(tools).values({
        ...values,
        toolId: makeUniqueName(source.toolId, all.map(tool => tool.toolId), '-'),
        name: makeUniqueName(source.name, all.map(({ name }) => name)),
        extras: copyExtras(source.extras ?? undefined),
      }).returning()
      if (!copy)
        throw new Error('Failed to clone tool')
      // The copied configs get the default toolset id even where the source row had null or an
      // empty one; `isOfToolAlone` accepts all three.
      const newConfigs = ownConfigs.map(({ id: _, createdAt: __, ...config }) => ({
        ...config,
        toolId: copy.id,
        toolsToToolsetsId: DEFAULT_TOOLSET_ID_FOR_TOOL_CONFIGS,
      }))
      for (const { toolsToToolsets, name, priority, notes, colorIcon, folderId, extras } of toolsetsOfTool) {
        const uniqueName = makeUniqueName(name, names)
        // Later rounds of this loop must see the name, or two copies could get the same one.
        names.add(uniqueName)
        const [toolset] = await transaction
          .insert(toolsets)
          .values({ name: uniqueName, priority, notes, colorIcon, folderId, extras: copyExtras(extras ?? undefined) })
          .returning()
        if (!toolset)
          throw new Error('Failed to clone toolset for tool')
        for (const link of toolsToToolsets) {
          // Only the source is swapped for its copy; the other tools of the toolset are linked as
          // they are, not copied.
          const linkedId = link.toolId === toolId ? copy.id : link.toolId
          const [newLink] = await transaction
            .insert(links)
            .values({ toolId: linkedId, toolsetId: toolset.id, provider: link.provider, extras: link.extras })
            .returning()
          // A config in a toolset belongs to its link, so those of the other tools are copied too,
          // each pointing to the new link.
          if (link.config) {
            const { id: _, createdAt: __, ...config } = link.config
            newConfigs.push({ ...config, toolId: linkedId, toolsToToolsetsId: newLink!.id })
          }
        }
      }
      if (newConfigs.length)
        await transaction.insert(configs).values(newConfigs)
      return copy
    })
  })
}
