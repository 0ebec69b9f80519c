/** How a tool server is reached: a program that is started here, or an address. */
export interface McpServerConfig {
  /** "http" for an address; anything else starts the program. */
  transport?: string
  /** The older name of `transport`. */
  type?: string
  command?: string
  args?: string[]
  env?: Record<string, string>
  url?: string
  headers?: Record<string, string>
  auth?: McpServerAuth
}

export interface McpServerAuth {
  type?: 'bearer' | 'oauth' | 'none'
  token?: string
  mode?: string
  clientId?: string
  clientSecret?: string
  scope?: string
  dcrTokenEndpointAuthMethod?: string
  redirectUrlOverride?: string
}
