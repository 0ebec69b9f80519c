import type { McpServerConfig } from '#shared/tools/mcpServerConfig.ts'
import type { ColorIcon } from '#ui/data/schema/selections.ts'
import { jsonrepair } from 'jsonrepair'
import { isRecord } from '#shared/isRecord.ts'
import { tryParseJson } from '#ui/core/json.ts'

/** A tool as JSON of this or another program describes it. */
export interface ToolImportEntry {
  toolId: string
  name?: string
  colorIcon?: ColorIcon
  notes?: string
  /** Missing when what the file has cannot be used. */
  config?: McpServerConfig
  /** The parameters that the tool uses outside of toolsets. */
  parameters?: Record<string, unknown>
  extractedToolId?: string
}

type Json = Record<string, unknown>
const textOf = (value: unknown): string | undefined => typeof value === 'string' && value ? value : undefined
export const readIcon = (value: unknown): ColorIcon | undefined => isRecord(value) && textOf(value.name) ? value as ColorIcon : undefined

/** Stands for a value that another editor asks the user for. */
const ASKED_FOR = /^\$\{input:([^{}"]+)\}$/

/** Some programs store lists as maps from "0" on. */
function readArguments(args: unknown): string[] | undefined {
  if (args === undefined || args === null)
    return []
  const isNumbered = isRecord(args) && Object.keys(args).every(key => /^\d+$/.test(key))
  const list = isNumbered ? Object.entries(args).sort(([a], [b]) => Number(a) - Number(b)).map(([, value]) => value) : args
  return Array.isArray(list) && list.every(item => typeof item === 'string') ? list.map(item => item.replace(ASKED_FOR, '{$1}')) : undefined
}

/** Programs differ in how they call the address of a server. */
function withUrl(server: Json): Json {
  const { serverUrl, httpUrl, ...others } = server
  const url = textOf(serverUrl) ?? textOf(httpUrl)
  return url && server.url === undefined ? { url, ...others } : server
}

function readServerConfig(server: unknown): McpServerConfig | undefined {
  if (!isRecord(server))
    return undefined
  const value = withUrl(server)
  if ((value.transport === 'http' || value.type === 'http') && textOf(value.url))
    return value
  // Some files write "streamable-http" for "http".
  if ([value.transport, value.type].some(kind => /^streamable[-_]?http$/i.test(String(kind))) && textOf(value.url)) {
    const { type: _, ...others } = value
    return { ...others, transport: 'http' }
  }
  // For HTTP servers, some programs write an address alone.
  if (typeof value.url === 'string' && URL.canParse(value.url) && [value.command, value.transport, value.type].every(other => other === undefined))
    return { ...value, transport: 'http' }
  const args = readArguments(value.args)
  if (!textOf(value.command) || !args || !(value.env === undefined || value.env === null || isRecord(value.env)))
    return undefined
  // Variables without a value are left out: they must not keep out the other servers of the file. Blank ones are asked for.
  const env = value.env && Object.fromEntries(Object.entries(value.env)
    .filter(([, text]) => text !== null && typeof text !== 'object')
    .map(([name, text]) => [name, ASKED_FOR.test(String(text)) ? '' : text])) as Record<string, string>
  return { ...value, ...(value.args !== undefined && { args }), ...(env && { env }) }
}

/** Programs differ in how they call their list of servers. */
const serversOf = ({ mcpServers, servers, mcp }: Json): Json | undefined => [mcpServers, servers, isRecord(mcp) && mcp.servers].find(isRecord)

function readMap(map: Json): ToolImportEntry[] {
  return Object.entries(map).map(([toolId, value]) => ({ toolId, config: readServerConfig(value), extractedToolId: toolId }))
}

function readExported(tools: unknown[]): ToolImportEntry[] {
  return tools.filter(isRecord).flatMap((tool) => {
    const toolId = textOf(tool.toolId)
    const icon = readIcon(tool.colorIcon)
    return toolId
      ? [{
          toolId,
          name: textOf(tool.name),
          colorIcon: icon,
          notes: textOf(tool.notes),
          config: readServerConfig(tool.config),
          ...(isRecord(tool.parameters) && { parameters: tool.parameters }),
          extractedToolId: toolId,
        }]
      : []
  })
}

/** All tools of an export, of another program's list of servers, or of a single configuration. */
export function extractAllTools(value: unknown): ToolImportEntry[] {
  if (!isRecord(value))
    return []
  if ((value.vornToolsExport === true || value.vornToolsetsExport === true) && Array.isArray(value.tools))
    return readExported(value.tools)
  const config = readServerConfig(value)
  if (config)
    return [{ toolId: `imported-tool-${Date.now()}`, config }]
  const servers = serversOf(value)
  if (servers)
    return readMap(servers)
  const entries = readMap(value)
  return entries.every(({ config }) => config) ? entries : []
}

/** The first configuration in a text or value. Any other object is returned as it is: the user may still be typing. */
export function normalizeConfig(input: unknown): { config: McpServerConfig, extractedToolId?: string } | undefined {
  const value = typeof input === 'string' ? tryParseJson(input) : input
  if (!isRecord(value))
    return undefined
  const config = readServerConfig(value)
  if (config)
    return { config }
  const servers = serversOf(value) ?? (Object.keys(value).length === 1 ? value : {})
  const [toolId, server] = Object.entries(servers)[0] ?? []
  const inner = readServerConfig(server)
  return inner ? { config: inner, extractedToolId: toolId } : { config: value }
}

/** Whether a server can be reached with this configuration. */
export function isUsableConfig({ transport, type, url, command, args }: McpServerConfig): boolean {
  if (transport === 'http' || type === 'http')
    return typeof url === 'string' && URL.canParse(url)
  return typeof command === 'string' && command.trim() !== '' && (args === undefined || readArguments(args) !== undefined)
}

/** Instructions have remarks in their JSON, and commas too many. Half a text stays an error, and so does "C:\Users\me", of which `jsonrepair` would make "C:Usersme". */
function mendPasted(text: string): unknown {
  if (!text.endsWith('}') || text.replace(/\\["\\/bfnrtu]/g, '').includes('\\'))
    return null
  try {
    return JSON.parse(jsonrepair(/^"[^"]*"\s*:/.test(text) ? `{${text}}` : text))
  }
  catch {
    return null
  }
}

/** Also reads a part that was cut out of a larger file: `"name": { … },`. Throws the error of the JSON parser. */
export function parsePasted(text: string): unknown {
  try {
    return JSON.parse(text)
  }
  catch (error) {
    const whole = text.trim().replace(/\s*,$/, '')
    const value = tryParseJson(`{${whole}}`) ?? mendPasted(whole)
    if (value === null)
      throw error
    return value
  }
}
