/*
 * Builds the plain objects that are exported as JSON for tools, toolsets and live contexts, and
 * the scrub entries that go with them. The entries are made first from the values of each item;
 * the same list, as the caller hands it back, then steers the scrubbing when the document is
 * built. Tools find their entry by position, toolset links by key, and a live context takes the
 * first one.
 */
import type { LiveContextRow, ToolRow } from '#ui/data/schema/schema.ts'
import type { ToolParameters } from '#ui/data/tools/tools.ts'
import type { ToolsetWithTools } from '#ui/data/tools/toolsets.ts'
import type { ScrubEntry, Secrets } from './scrubbing.ts'
import { allowedFeatures } from '#ui/data/tools/toolsets.ts'
import { entryOf, scrub } from './scrubbing.ts'

/** What tools use outside of toolsets, by their row ids. */
export type OwnParameters = ReadonlyMap<string, ToolParameters>

/**
 * Undefined when none of the three is set, so that JSON leaves the field out instead of writing an
 * empty object.
 */
function parametersDocument(parameters: ToolParameters | null | undefined, entry?: ScrubEntry) {
  const { env, args, customArgs } = parameters ? scrub(parameters, entry) : {}
  return env || args || customArgs ? { env, args, customArgs } : undefined
}

function toolDocument({ id, toolId, name, colorIcon, notes, config }: ToolRow, own: OwnParameters, entry?: ScrubEntry) {
  return { toolId, name, colorIcon, notes, config: scrub(config as Secrets, entry), parameters: parametersDocument(own.get(id), entry) }
}

const secretsOf = ({ id, config }: ToolRow, own: OwnParameters): Secrets[] => [config as Secrets, ...own.get(id) ? [own.get(id)!] : []]

export function toolScrubEntries(tools: readonly ToolRow[], own: OwnParameters): ScrubEntry[] {
  return tools.map(tool => entryOf(tool.toolId, tool.name || tool.toolId, secretsOf(tool, own)))
}

/**
 * The entries must be in the order of the tools, as toolScrubEntries returns them.
 */
export function toolsDocument(tools: readonly ToolRow[], own: OwnParameters, entries: readonly ScrubEntry[]) {
  return {
    vornToolsExport: true,
    tools: tools.map((tool, index) => toolDocument(tool, own, entries[index])),
  }
}

type Link = ToolsetWithTools['toolsToToolsets'][number]
/** A link may outlive its tool. */
const toolOf = (link: Link): ToolRow | undefined => link.tool ?? undefined
/**
 * The tool's public ID, or the row ID in the link when the tool is gone. Entries and documents
 * both use this key, or they would not find each other.
 */
const keyOf = (link: Link) => toolOf(link)?.toolId ?? link.toolId

/** One for each tool that the toolsets name. */
export function toolsetScrubEntries(toolsets: readonly ToolsetWithTools[], own: OwnParameters): ScrubEntry[] {
  const links = Map.groupBy(toolsets.flatMap(({ toolsToToolsets }) => toolsToToolsets), keyOf)
  return [...links].map(([key, ofTool]) => {
    const tool = ofTool.map(toolOf).find(Boolean)
    // The tool's own values leave with its definition, whatever the links say.
    const entry = entryOf(key, tool?.name || key, [...ofTool.flatMap(({ config }) => config ?? []), ...(tool ? secretsOf(tool, own) : [])])
    // A single missing tool keeps the tools of the whole export from being offered, since its
    // definition cannot be written.
    return tool ? entry : { ...entry, isMissing: true }
  })
}

export function toolsetsDocument(toolsets: readonly ToolsetWithTools[], own: OwnParameters, entries: readonly ScrubEntry[], hasTools: boolean) {
  if (toolsets.length === 0)
    return {}
  const entryFor = (link: Link) => entries.find(({ key }) => key === keyOf(link))
  const links = toolsets.flatMap(({ toolsToToolsets }) => toolsToToolsets)
  // Each tool is written once. Reversing twice lets the first link win, while the order follows
  // the last ones: links to A, B, A give B, A, with A's definition taken from its first link.
  const tools = hasTools
    ? [...new Map(links.toReversed().flatMap(link => toolOf(link) ? [[keyOf(link), toolDocument(link.tool, own, entryFor(link))]] : [])).values()].reverse()
    : []
  return {
    vornToolsetsExport: true,
    version: 2,
    toolsets: toolsets.map(({ name, notes, colorIcon, toolsToToolsets }) => ({
      name,
      notes,
      ...(colorIcon && { colorIcon }),
      tools: toolsToToolsets.map((link) => {
        const toolId = keyOf(link)
        // These are the link's own parameters; those that the tool uses outside of toolsets go
        // with its definition.
        const config = parametersDocument(link.config, entryFor(link))
        const featuresAllowed = allowedFeatures(link.extras)
        return { toolId, name: toolOf(link)?.name || toolId, ...(featuresAllowed.length > 0 && { featuresAllowed }), ...(config && { config }) }
      }),
    })),
    ...(tools.length > 0 && { tools }),
  }
}

export const liveContextScrubEntries = ({ id, name, payload }: LiveContextRow): ScrubEntry[] => [entryOf(id, name, [payload])]

/**
 * The row's ID and creation time stay behind.
 */
export function liveContextsDocument({ id: _, createdAt: __, ...row }: LiveContextRow, [entry]: readonly ScrubEntry[]) {
  return { vornLiveContextsExport: true, version: 1, liveContexts: [{ ...row, payload: scrub(row.payload as Secrets, entry) }] }
}
