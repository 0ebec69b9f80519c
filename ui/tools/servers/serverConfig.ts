import type { McpServerAuth, McpServerConfig } from '#shared/tools/mcpServerConfig.ts'
import type { ToolRow } from '#ui/data/schema/schema.ts'
import type { ToolParameters } from '#ui/data/tools/tools.ts'

export type ToolServer = Pick<ToolRow, 'toolId' | 'config'>
export type NamedServerConfig = McpServerConfig & { toolId: string }

export const isHttpTool = (config?: McpServerConfig | null): boolean => config?.transport === 'http' || config?.type === 'http'

/** Web pages show a token with the word "Bearer" before it, which is sent in any case. */
const withPlainToken = (auth: McpServerAuth): McpServerAuth => auth.token ? { ...auth, token: String(auth.token).trim().replace(/^Bearer\s+/i, '') } : auth

export function buildHttpServerConfig({ toolId, config: { url, headers, auth } }: ToolServer): NamedServerConfig {
  return {
    toolId,
    transport: 'http',
    url,
    headers,
    auth: auth && withPlainToken(auth),
  }
}

/** The name of the placeholder, if the whole argument is one, such as "{name}". What begins with `{"` is JSON. */
export const parseToolArgPlaceholder = (argument: string): string | undefined => /^\{((?!\s*")[^{}]+)\}$/.exec(argument)?.[1]?.trim() || undefined

/** References to environment variables look like placeholders but have their own values. */
const isPlaceholder = (argument: string) => /^\{(?!\s*")/.test(argument) && argument.endsWith('}') && !/^\{VORN_\w+\}$/.test(argument)

/** Puts the user's values into a command's arguments. Arguments without a value are left out and reported. */
export function combineToolArgs(
  values: Record<string, string> | null | undefined,
  args: readonly string[] | null | undefined,
  customArgs: string | null | undefined,
): { combinedArgs: string[], missingKeys: string[] } {
  const missingKeys: string[] = []
  const filled = (args ?? []).flatMap((argument) => {
    if (!isPlaceholder(argument))
      return argument
    const name = parseToolArgPlaceholder(argument)
    const value = name === undefined ? undefined : values?.[name]
    if (!value)
      missingKeys.push(name ?? argument)
    return value || []
  })
  const added = (customArgs ?? '').split(',').map(piece => piece.trim()).filter(Boolean)
  return { combinedArgs: [...filled, ...added], missingKeys }
}

/** How a tool's server is reached with the given parameters. */
export function toServerConfig(tool: ToolServer, parameters?: ToolParameters | null): { serverConfig: NamedServerConfig, missingKeys: string[] } {
  if (isHttpTool(tool.config))
    return { serverConfig: buildHttpServerConfig(tool), missingKeys: [] }
  // A damaged row must not cost a prompt its other tools; the server's start tells what is missing.
  const { command, args, env }: McpServerConfig = tool.config ?? {}
  const { combinedArgs, missingKeys } = combineToolArgs(parameters?.args, args, parameters?.customArgs)
  // An empty value was never filled in: it must not hide the one that the tool itself has.
  const ownEnv = Object.entries(parameters?.env ?? {}).filter(([name, value]) => value !== '' || !env?.[name])
  return { serverConfig: { toolId: tool.toolId, command, args: combinedArgs, env: { ...env, ...Object.fromEntries(ownEnv) } }, missingKeys }
}

const runtimesOf: Record<string, string[]> = {
  'npx': ['node', 'npx'],
  'docker': ['docker'],
  'docker-compose': ['docker-compose'],
  'bunx': ['bun', 'bunx'],
  'uv': ['python3', 'uv'],
  'uvx': ['python3', 'uvx'],
  'python3': ['python3'],
}

/** What must be installed for the tool to start, as far as it is known. */
export function requiredCommandsForToolConfig(config?: McpServerConfig | null): string[] {
  return isHttpTool(config) ? [] : runtimesOf[config?.command?.toLowerCase() ?? ''] ?? []
}
