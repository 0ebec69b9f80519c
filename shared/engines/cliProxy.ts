/** The coding services whose subscriptions the proxy can use, by the names that users know, in the order of all lists. */
export const CODING_SERVICES = {
  'claude': 'Claude Code',
  'openai': 'Codex',
  'gemini': 'Google Gemini',
  'qwen': 'Qwen Code',
  'iflow': 'iFlow',
  'github-copilot': 'GitHub Copilot',
  'kimi': 'Kimi',
  'antigravity': 'Antigravity',
}

export type CodingService = keyof typeof CODING_SERVICES

/** Further names in the proxy's credential files, and the makers to whom its list of models ascribes those of a service. */
const ALIASES = new Map<string, CodingService>([
  ['codex', 'openai'],
  ['google', 'gemini'],
  ['copilot', 'github-copilot'],
  ['github', 'github-copilot'],
  ['anthropic', 'claude'],
  ['moonshot', 'kimi'],
])

export function findCodingService(name: string): CodingService | undefined {
  const wanted = name.trim().toLowerCase()
  if (wanted.replace(/[^a-z0-9]/g, '').includes('antigravity'))
    return 'antigravity'
  const services = Object.keys(CODING_SERVICES) as CodingService[]
  return ALIASES.get(wanted) ?? services.find(service => service === wanted || CODING_SERVICES[service].toLowerCase() === wanted)
}

export interface ZivuCLIProxyConfig {
  port: number
  /** The folder with the credentials of all sign-ins. */
  authDir: string
  /** How often a request is repeated that a service has failed to answer. */
  retries: number
  /** Other devices may use the proxy, with its key. */
  enableNetworkAccess: boolean
  captureServiceLogs: boolean
  enableRemoteManagement: boolean
}

export const DEFAULT_ZIVU_CLI_PROXY_CONFIG: ZivuCLIProxyConfig = {
  port: 11464,
  authDir: '',
  retries: 3,
  enableNetworkAccess: false,
  captureServiceLogs: false,
  enableRemoteManagement: false,
}

export interface ZivuCLIProxyServiceInfo {
  isInstalled: boolean
  isRunning: boolean
  /** Prompts wait for the proxy meanwhile. */
  isStarting?: true
  serviceVersion: string | null
  /** The services that the installed version can sign in to. */
  supportedAuthServices: CodingService[]
  port: number
  authDir: string
  /** The proxy's address on this machine. */
  endpoint: string
  managementEndpoint: string | null
  /** The machine's address, when other devices may use the proxy. */
  deviceNetworkHost?: string
}

/** One account, without what its credential file holds. */
export interface ZivuCLIProxyAuthService {
  name: string
  providerKey: CodingService
  /** False when `authFile` is damaged. */
  authenticated: boolean
  authFile: string
}

/** What the user needs to go on with a sign-in. */
export interface ZivuCLIProxyDeviceCode {
  /** As the caller has named it. */
  serviceName: string
  /** Empty when opening the address is all. */
  deviceCode: string
  verificationUrl: string | null
}

export interface ZivuCLIProxySignInEnd {
  service: CodingService
  /** The sign-in was cancelled, expired or refused. One that another has replaced has not failed. */
  hasFailed: boolean
}
