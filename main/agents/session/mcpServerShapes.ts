/** A tool server that the agent starts for a session. */
export interface AgentMcpServer { name: string, command: string, args: string[], env: Record<string, string> }

/** The forms in which agents have taken tool servers, the protocol's own first; none at all comes last. */
export function mcpServerShapes(servers: readonly AgentMcpServer[]): unknown[] {
  if (servers.length === 0)
    return [[]]
  const named = (extra: object) => Object.fromEntries(servers.map(({ name, ...config }) => [name, { ...extra, ...config }]))
  const listed = (extra: object) => servers.map(({ name, ...config }) => ({ name, ...extra, ...config }))
  const kinds = [{}, { type: 'stdio' }, { transport: 'stdio' }]
  return [
    servers.map(server => ({ ...server, env: Object.entries(server.env).map(([name, value]) => ({ name, value })) })),
    ...kinds.map(named),
    ...kinds.map(listed),
    [],
  ]
}
