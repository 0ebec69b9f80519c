import type { ToolConfigRow, ToolRow } from '#ui/data/schema/schema.ts'
import type { ToolParameters } from '#ui/data/tools/tools.ts'
import type { ToolsetWithTools } from '#ui/data/tools/toolsets.ts'
import type { NamedServerConfig } from '../servers/serverConfig.ts'
import { allowedFeatures } from '#ui/data/tools/toolsets.ts'
import { toServerConfig } from '../servers/serverConfig.ts'

/** A server that a request needs, and the toolset that asked for it first. */
export interface LinkedTool {
  /** Names the server within its session. The same tool with two accounts is two servers. */
  wireId: string
  tool: ToolRow
  toolset: Pick<ToolsetWithTools, 'id' | 'name'>
  serverConfig: NamedServerConfig
  /** Arguments that nobody has filled in. */
  missingKeys: string[]
  /** The names of the allowed functions; an empty list allows all. */
  allowed: string[]
}

const filledOnly = (values?: Record<string, string> | null) => Object.fromEntries(Object.entries(values ?? {}).filter(([, value]) => value !== ''))

/** What a toolset says of a tool counts; what it leaves open comes from the tool's own parameters. */
export function mergeParameters(own?: ToolParameters | null, ofLink?: ToolParameters | null): ToolParameters {
  return {
    args: { ...own?.args, ...filledOnly(ofLink?.args) },
    env: { ...own?.env, ...filledOnly(ofLink?.env) },
    customArgs: ofLink?.customArgs || own?.customArgs,
  }
}

/** Each server once, also when several toolsets hold its tool: then a function that one of them allows is allowed. */
export function linkedTools(toolsets: readonly ToolsetWithTools[], ownConfigs: ReadonlyMap<string, ToolConfigRow>): LinkedTool[] {
  const found = new Map<string, LinkedTool>()
  for (const toolset of toolsets) {
    for (const { tool, config, extras } of toolset.toolsToToolsets) {
      if (!tool)
        continue
      const { serverConfig, missingKeys } = toServerConfig(tool, mergeParameters(ownConfigs.get(tool.id), config))
      const key = JSON.stringify([tool.id, serverConfig])
      const allowed = allowedFeatures(extras)
      const known = found.get(key)
      if (known) {
        known.allowed = known.allowed.length && allowed.length ? [...new Set([...known.allowed, ...allowed])] : []
        continue
      }
      const wireId = `${tool.id}:${toolset.id}`
      found.set(key, { wireId, tool, toolset, serverConfig: { ...serverConfig, toolId: wireId }, missingKeys, allowed })
    }
  }
  return [...found.values()]
}
