import type { McpServerConfig } from '#shared/tools/mcpServerConfig.ts'
import type { LiveContextRow, ToolConfigRow, ToolRow } from '#ui/data/schema/schema.ts'
import type { ToolsetWithTools } from '#ui/data/tools/toolsets.ts'
import { copyRecord } from '#ui/core/json.ts'
import { SCRUBBED } from './importItems.ts'

/** Which values of one item stay behind; their names go along. */
export interface ScrubEntry {
  key: string
  name: string
  /** A toolset refers to it, but it exists no more. */
  isMissing?: boolean
  choices: ScrubChoice[]
  customArgs?: { preview: string, isScrubbed: boolean }
}
export type ScrubKind = 'env' | 'args' | 'headers' | 'auth'
export interface ScrubChoice { kind: ScrubKind, names: string[], chosen: string[] }

const ENVIRONMENT = ['api_key', 'api_secret', 'token', 'password', 'secret', 'key', 'credential', 'private', 'auth', 'session', 'bearer', 'oauth', 'client_id', 'client_secret', 'database_url', 'connection_string', 'mysql_pass']
const ARGUMENTS = ['password', 'token', 'secret', 'key', 'credential']
const HEADERS = ['authorization', 'api-key', 'x-api-key', 'x-api-token', 'bearer', 'token', 'secret', 'password', 'cookie', 'session', 'x-auth-token', 'x-access-token', 'private-key', 'client-secret', 'api-secret']
const PREVIEW_LENGTH = 50
const sensitive: Record<ScrubKind, string[]> = { env: ENVIRONMENT, args: ARGUMENTS, headers: HEADERS, auth: ['token', 'secret'] }
const soundsSecret = (text: string, fragments: string[]) => fragments.some(fragment => text.toLowerCase().includes(fragment))

type Texts = Record<string, string>
type Secrets = Partial<Pick<ToolConfigRow, 'env' | 'customArgs'>> & { args?: Texts | string[] | null, headers?: Texts | null, auth?: McpServerConfig['auth'] }

const namesIn = (values: unknown): string[] => values && typeof values === 'object' && !Array.isArray(values) ? Object.keys(values) : []
const AUTH_SECRETS = ['token', 'clientSecret'] as const

function entryOf(key: string, name: string, sources: Secrets[]): ScrubEntry {
  const names: Record<ScrubKind, string[]> = {
    env: sources.flatMap(({ env }) => namesIn(env)),
    args: sources.flatMap(({ args }) => namesIn(args)),
    headers: sources.flatMap(({ headers }) => namesIn(headers)),
    auth: sources.flatMap(({ auth }) => AUTH_SECRETS.filter(name => auth?.[name])),
  }
  const customArgs = sources.find(({ customArgs }) => customArgs)?.customArgs
  const preview = customArgs && (customArgs.length > PREVIEW_LENGTH ? `${customArgs.slice(0, PREVIEW_LENGTH)}...` : customArgs)
  return {
    key,
    name,
    choices: (Object.keys(names) as ScrubKind[]).filter(kind => names[kind].length > 0).map((kind) => {
      const unique = [...new Set(names[kind])]
      return { kind, names: unique, chosen: unique.filter(name => soundsSecret(name, sensitive[kind])) }
    }),
    ...(preview && { customArgs: { preview, isScrubbed: soundsSecret(preview, ARGUMENTS) } }),
  }
}

const blank = <T extends object>(values: T, names: string[]): T => Object.fromEntries(Object.entries(values).map(([name, value]) => [name, names.includes(name) ? '' : value])) as T

function scrub<T extends Secrets>(values: T, entry: ScrubEntry | undefined): T {
  const copy = copyRecord(values)
  for (const { kind, chosen } of entry?.choices ?? []) {
    if (namesIn(copy[kind]).length > 0)
      (copy[kind] as object) = blank(copy[kind] as object, chosen)
  }
  if (entry?.customArgs?.isScrubbed && copy.customArgs)
    copy.customArgs = SCRUBBED
  return copy
}

const toolDocument = ({ toolId, name, colorIcon, notes, config }: ToolRow, entry?: ScrubEntry) => ({ toolId, name, colorIcon, notes, config: scrub(config as Secrets, entry) })

export const hasSecrets = (entries: readonly ScrubEntry[]): boolean => entries.some(({ choices, customArgs }) => choices.length > 0 || customArgs !== undefined)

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

export const liveContextScrubEntries = ({ id, name, payload: { headers } }: LiveContextRow): ScrubEntry[] => [entryOf(id, name, [{ headers }])]

export function liveContextsDocument({ id: _, createdAt: __, ...row }: LiveContextRow, [entry]: readonly ScrubEntry[]) {
  return { vornLiveContextsExport: true, version: 1, liveContexts: [{ ...row, payload: scrub(row.payload as Secrets, entry) }] }
}
