/*
 * Copies a stored toolset as a new row under a free name, working from a fresh read of its links
 * so that the copy takes over what is stored now. When the toolset is gone, it throws before
 * anything is written.
 */
import type { ToolsetRow } from '#ui/data/schema/schema.ts'
import { Result } from '#ui/core/result.ts'
import { allowedFeatures } from '#ui/data/tools/toolsets.ts'
import { makeUniqueName } from '#ui/data/tools/uniqueName.ts'
import { useToolsStore } from '../../library/toolsStore.ts'

/** With the same tools, parameters and allowed features, and no longer marked as built in. */
export function duplicateToolset(id: string): Promise<Result<ToolsetRow>> {
  return Result.from(async () => {
    const store = useToolsStore()
    const source = (await store.fetchToolsetByIdWithShebang(id)).unwrap()
    if (!source)
      throw new Error('The toolset no longer exists')
    // A link can be left without its tool. Such links go first, so that the IDs, parameters and
    // features below cover the same tools.
    const links = source.toolsToToolsets.filter(({ tool }) => tool)
    // Extras that are null become an empty object.
    const { type: _, src: __, ...extras } = source.extras ?? {}
    return (await store.saveToolsetWithShebang({
      toolset: {
        name: makeUniqueName(source.name, store.toolsets.map(({ name }) => name)),
        notes: source.notes,
        colorIcon: source.colorIcon,
        folderId: source.folderId,
        extras,
      },
      selectedToolIds: links.map(({ toolId }) => toolId),
      toolConfigsByToolId: Object.fromEntries(links.map(({ toolId, config }) => [toolId, config])),
      toolsToToolsetsExtrasByToolId: Object.fromEntries(links.map(({ toolId, extras }) => [toolId, { featuresAllowed: allowedFeatures(extras) }])),
    }))
      .unwrap()
  })
}
