import type { LiveContextRow, ToolRow } from '#ui/data/schema/schema.ts'
import type { ToolsetWithTools } from '#ui/data/tools/toolsets.ts'
import type { ScrubEntry, Secrets } from './scrubbing.ts'
import { entryOf, scrub } from './scrubbing.ts'

const toolDocument = ({ toolId, name, colorIcon, notes, config }: ToolRow, entry?: ScrubEntry) => ({ toolId, name, colorIcon, notes, config: scrub(config as Secrets, entry) })

export const toolScrubEntries = (tools: readonly ToolRow[]): ScrubEntry[] => tools.map(({ toolId, name, config }) => entryOf(toolId, name || toolId, [config as Secrets]))

export const toolsDocument = (tools: readonly ToolRow[], entries: readonly ScrubEntry[]) => ({ vornToolsExport: true, tools: tools.map((tool, index) => toolDocument(tool, entries[index])) })

type Link = ToolsetWithTools['toolsToToolsets'][number]
/** A link may outlive its tool. */
const toolOf = (link: Link): ToolRow | undefined => link.tool ?? undefined
const keyOf = (link: Link) => toolOf(link)?.toolId ?? link.toolId

/** One for each tool that the toolsets name. */
export function toolsetScrubEntries(toolsets: readonly ToolsetWithTools[]): ScrubEntry[] {
  const links = Map.groupBy(toolsets.flatMap(({ toolsToToolsets }) => toolsToToolsets), keyOf)
  return [...links].map(([key, ofTool]) => {
    const tool = ofTool.map(toolOf).find(Boolean)
    // The tool's own values leave with its definition, whatever the links say.
    const entry = entryOf(key, tool?.name || key, [...ofTool.flatMap(({ config }) => config ?? []), ...(tool ? [tool.config as Secrets] : [])])
    return tool ? entry : { ...entry, isMissing: true, choices: [], customArgs: undefined }
  })
}

export function toolsetsDocument(toolsets: readonly ToolsetWithTools[], entries: readonly ScrubEntry[], hasTools: boolean) {
  if (toolsets.length === 0)
    return {}
  const entryFor = (link: Link) => entries.find(({ key }) => key === keyOf(link))
  const links = toolsets.flatMap(({ toolsToToolsets }) => toolsToToolsets)
  const tools = hasTools ? [...new Map(links.toReversed().flatMap(link => toolOf(link) ? [[keyOf(link), toolDocument(link.tool, entryFor(link))]] : [])).values()].reverse() : []
  return {
    vornToolsetsExport: true,
    version: 2,
    toolsets: toolsets.map(({ name, notes, toolsToToolsets }) => ({
      name,
      notes,
      tools: toolsToToolsets.map((link) => {
        const toolId = keyOf(link)
        const { env, args, customArgs } = link.config ? scrub(link.config, entryFor(link)) : {}
        return { toolId, name: toolOf(link)?.name || toolId, ...((env || args || customArgs) && { config: { env, args, customArgs } }) }
      }),
    })),
    ...(tools.length > 0 && { tools }),
  }
}

export const liveContextScrubEntries = ({ id, name, payload }: LiveContextRow): ScrubEntry[] => [entryOf(id, name, [payload])]

export function liveContextsDocument({ id: _, createdAt: __, ...row }: LiveContextRow, [entry]: readonly ScrubEntry[]) {
  return { vornLiveContextsExport: true, version: 1, liveContexts: [{ ...row, payload: scrub(row.payload as Secrets, entry) }] }
}
